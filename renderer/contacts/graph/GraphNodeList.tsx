/*
 * Offers the graph's nodes as a searchable list that works from the keyboard. The search text and
 * the graph give the rows, and useActiveOption tracks which of them is active and opens the chosen
 * one. The active row's id goes out through onHighlight while the field has focus, so the picture
 * can follow. Rows are drawn through VirtualList, which is told to keep the active one mounted.
 */
import { useEffect, useMemo, useState } from 'react'
import { scrollIntoView, useActiveOption } from '../../kit/behaviour/active-option.ts'
import layout from '../../kit/layout.module.css'
import { TextField } from '../../kit/TextField.tsx'
import { VirtualList } from '../../kit/VirtualList.tsx'
import { MutedNote } from '../../memory/display/Sections.tsx'
import { useTranslate } from '../../texts/language.tsx'
import { kindTexts } from '../EntityAvatar.tsx'
import type { VaultGraphModel } from '../model/graph.ts'
import { type GraphNodeRow, graphNodeList } from '../model/subgraphs.ts'
import styles from './VaultGraph.module.css'

/** The graph for the keyboard and for screen readers. */
export function GraphNodeList({
  graph,
  onOpen,
  onHighlight,
}: {
  graph: VaultGraphModel
  onOpen: (row: GraphNodeRow) => void
  /** The picture shows the row that the keyboard is on. */
  onHighlight: (id: string | null) => void
}) {
  const t = useTranslate()
  const [search, setSearch] = useState('')
  const rows = useMemo(() => graphNodeList(graph, search), [graph, search])
  // Works with positions, not ids, so a position means something just for the current rows.
  const { active, reset, listId, fieldProps, onKeyDown, optionProps } = useActiveOption(
    rows.length,
    position => onOpen(rows[position] as GraphNodeRow),
  )
  // Starts as true because the field takes the focus on mount.
  const [inUse, setInUse] = useState(true)
  // Null when the field has lost focus or when no row matches.
  const highlightedId = (inUse && rows[active]?.id) || null
  // The cleanup takes the highlight away when the list closes. It also runs before each new
  // highlight and whenever onHighlight changes, so callers should pass a stable function.
  useEffect(() => {
    onHighlight(highlightedId)
    return () => onHighlight(null)
  }, [highlightedId, onHighlight])
  const typeText = ({ type }: GraphNodeRow) =>
    t(type === 'meeting' ? 'graph.nodeTypeMeeting' : kindTexts[type])
  return (
    <div ref={scrollIntoView} className={layout.list}>
      <TextField
        {...fieldProps}
        autoFocus
        label={t('graph.nodeListSearch')}
        onFocus={() => setInUse(true)}
        onBlur={() => setInUse(false)}
        value={search}
        onChange={text => {
          setSearch(text)
          // The old position would point at a different node in the new rows.
          reset()
        }}
      />
      <MutedNote>
        {rows.length > 0 ? t('graph.nodeListCount', { count: rows.length }) : t('graph.nodeListEmpty')}
      </MutedNote>
      <div
        id={listId}
        role="listbox"
        tabIndex={-1}
        aria-label={t('graph.title')}
        className={styles.nodeList}
        onKeyDown={onKeyDown}
      >
        <VirtualList items={rows} itemKey={({ id }) => id} height={28} keepMounted={(_, i) => i === active}>
          {(row, i) => (
            // biome-ignore lint/a11y/useAriaPropsSupportedByRole: its role comes with the option's properties
            <div
              {...optionProps(i)}
              className={`${layout.oneLine} ${styles.node}`}
              aria-label={t('graph.nodeAriaLabel', {
                name: row.label ?? row.sourceId,
                type: typeText(row),
                count: row.connectionCount,
              })}
            >
              <bdi>{row.label ?? row.sourceId}</bdi>
            </div>
          )}
        </VirtualList>
      </div>
    </div>
  )
}
