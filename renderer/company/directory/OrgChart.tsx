/*
 * Draws the reporting tree as a flat, virtualized list with folding. Each render walks the roots
 * into rows, using the ids the user has toggled, and a click on a toggle changes those ids, which
 * leads to a new walk. Node ids must be unique in the tree, as they serve as row keys and as fold
 * state.
 */
import { ChevronDown, ChevronRight } from 'lucide-react'
import { useState } from 'react'
import type { OrgChartEntry } from '../../../common/company/directory.ts'
import { IconButton } from '../../kit/IconButton.tsx'
import { VirtualList } from '../../kit/VirtualList.tsx'
import { useCompanyStore } from '../company-store.ts'
import { Facts, ListRow } from '../controls/Blocks.tsx'
import { toggled } from '../controls/Fields.tsx'
import { InitialsAvatar } from '../controls/Marks.tsx'
import { dotted, useCompanyTexts } from '../controls/texts.ts'
import styles from './directory.module.css'

/**
 * Depths 0 and 1 start open, so three levels are visible at first: 0, 1 and 2.
 */
const LEVELS_OPEN_AT_FIRST = 2

interface OrgChartRow {
  node: OrgChartEntry
  depth: number
  open: boolean
}

/** The unfolded part of the tree as one list, so that only the rows in sight are rendered. */
export function OrgChart({ roots }: { roots: OrgChartEntry[] }) {
  // Holds the nodes that differ from their starting state, not the open ones.
  const [toggledIds, setToggledIds] = useState<string[]>([])
  const rowsOf = (nodes: OrgChartEntry[], depth: number): OrgChartRow[] =>
    nodes.flatMap(node => {
      const startsOpen = depth < LEVELS_OPEN_AT_FIRST
      // A toggled id reverses the default: at depth 0 it folds the node, at depth 3 it unfolds it.
      const open = toggledIds.includes(node.id) ? !startsOpen : startsOpen
      return [{ node, depth, open }, ...(open ? rowsOf(node.children, depth + 1) : [])]
    })
  return (
    <VirtualList items={rowsOf(roots, 0)} itemKey={({ node }) => node.id} height={() => 54}>
      {row => <OrgChartNode {...row} onToggle={() => setToggledIds(toggled(toggledIds, row.node.id))} />}
    </VirtualList>
  )
}

function OrgChartNode({ node, depth, open, onToggle }: OrgChartRow & { onToggle: () => void }) {
  const { t, pick } = useCompanyTexts()
  const name = pick(node.name_ja, node.name_en)
  // Direct reports only: two reports with three each still give 2.
  const reports = node.children.length
  return (
    <div className={styles.node}>
      {Array.from({ length: depth }, (_, level) => (
        <span key={level} className={styles.indent} />
      ))}
      {reports > 0 ? (
        <IconButton
          icon={open ? ChevronDown : ChevronRight}
          label={t(open ? 'company.dir.collapse' : 'company.dir.expand')}
          onClick={onToggle}
        />
      ) : (
        <span className={styles.noToggle} />
      )}
      <ListRow
        lead={<InitialsAvatar name={name} size={28} accent={node.on_tavrine} />}
        title={
          <>
            {name}
            <Facts>{reports}</Facts>
          </>
        }
        onOpen={() => useCompanyStore.getState().openSubject('person', node.id)}
      >
        <Facts>{dotted(pick(node.title_ja, node.title_en), node.team_name)}</Facts>
      </ListRow>
    </div>
  )
}
