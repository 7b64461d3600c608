/*
 * Draws the vault as an interactive graph, either inside a page or in a modal dialog, with
 * controls, a node list, a context menu and a panel of shared meetings. Data runs through a chain
 * of memos: store and meetings give the full graph, the filter and the optional root cut it down
 * to the scope, and the current time-lapse frame cuts the scope down to what is visible. The
 * picture and the node list get the same visible graph. Filter, display and force settings are
 * held here and changed by the controls.
 */
import { X } from 'lucide-react'
import { useDeferredValue, useMemo, useState } from 'react'
import type { VaultStore } from '../../../common/identity/vault-store.ts'
import type { MeetingIndexEntry } from '../../../common/meeting.ts'
import { Button } from '../../kit/Button.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import { MenuAt, MenuItem } from '../../kit/Menu.tsx'
import { ModalDialog } from '../../kit/ModalDialog.tsx'
import { TextLink } from '../../memory/display/Links.tsx'
import { MemorySection } from '../../memory/display/Sections.tsx'
import { useTranslate } from '../../texts/language.tsx'
import { buildVaultGraph } from '../model/build-graph.ts'
import { findGraphNode, type GraphNode, meetingNodeId } from '../model/graph.ts'
import { egoSubgraph, filterVaultGraph, graphTimelineFrames, recentSubgraph } from '../model/subgraphs.ts'
import type { Point } from './engine-data.ts'
import { GraphControls } from './GraphControls.tsx'
import { GraphNodeList } from './GraphNodeList.tsx'
import { GraphPicture } from './GraphPicture.tsx'
import { DEFAULT_DISPLAY, DEFAULT_FILTER, DEFAULT_FORCES } from './settings.ts'
import { useTimeLapse } from './time-lapse.ts'
import styles from './VaultGraph.module.css'

/**
 * One shared array as the default. A literal `[]` in the parameter list would be a new array at
 * every render, and the memo that depends on `meetings` would rebuild the whole graph each time.
 */
const NO_MEETINGS: MeetingIndexEntry[] = []

interface VaultGraphProps {
  store: VaultStore
  meetings?: MeetingIndexEntry[]
  /** Shows only what is one or two steps from this entity or meeting. */
  localRootId?: string
  /** Inside a page, which gives it a height, instead of over the whole window. */
  embedded?: boolean
  onSelect: (entityId: string) => void
  onSelectMeeting?: (meetingId: string) => void
  /**
   * Without this handler, or the one for merging, the matching menu item is not rendered at all.
   */
  onRenameEntity?: (entityId: string) => void
  onReviewMerge?: (personId: string) => void
  onClose?: () => void
}

/** People, organisations and meetings as an interactive picture. Load it lazily: its engine is large. */
export function VaultGraph({
  store,
  meetings = NO_MEETINGS,
  localRootId,
  embedded,
  onSelect,
  onSelectMeeting,
  onRenameEntity,
  onReviewMerge,
  onClose = () => {},
}: VaultGraphProps) {
  const t = useTranslate()
  const [typedFilter, setFilter] = useState(DEFAULT_FILTER)
  const [display, setDisplay] = useState(DEFAULT_DISPLAY)
  const [forces, setForces] = useState(DEFAULT_FORCES)
  const [listOpen, setListOpen] = useState(false)
  // Set from the node list and handed to the picture, so that pointing in the list can light up a
  // node there.
  const [highlightedId, setHighlightedId] = useState<string | null>(null)
  const [menu, setMenu] = useState<{ node: GraphNode; at: Point } | null>(null)
  // Null keeps the panel closed. These are ids from the meeting list, not node ids, so labels are
  // looked up through `meetingNodeId`.
  const [sharedIds, setSharedIds] = useState<string[] | null>(null)

  // The controls show `typedFilter` at once, while the graph is computed from this deferred copy,
  // so typing doesn't wait for a large graph.
  const filter = useDeferredValue(typedFilter)
  // Stays unfiltered, because the title and the shared meetings take their labels from it even
  // when the filter hides those nodes.
  const full = useMemo(() => buildVaultGraph(store, meetings), [store, meetings])
  const scope = useMemo(() => {
    const { query, people, organizations, meetings, showOrphans, months, depth } = filter
    // Tools have no switch of their own and follow the one for organisations.
    const nodeTypes = { person: people, org: organizations, tool: organizations, meeting: meetings }
    const filtered = filterVaultGraph(full, { query, nodeTypes, showOrphans, meetingTimeRangeMonths: months })
    // The filter comes first, so the steps from the root are counted in the filtered graph and
    // can't lead through a node that the filter took out.
    return localRootId ? egoSubgraph(filtered, localRootId, depth) : filtered
  }, [full, filter, localRootId])
  // Frames come from the scope, not from the visible graph, which itself depends on the current
  // frame.
  const timeLapse = useTimeLapse(useMemo(() => graphTimelineFrames(scope), [scope]))
  const { frame } = timeLapse
  // Without a frame this is the scope object itself, so the picture gets no new graph until
  // playback starts or the scope changes.
  const visible = useMemo(
    () => (frame ? recentSubgraph(scope, frame.revealedMeetingIds) : scope),
    [scope, frame],
  )

  // Looked up in the full graph, so the title keeps the name when the filter hides the root. A
  // root that is missing or has no label gives an empty name.
  const name = (localRootId && findGraphNode(full, localRootId)?.label) || ''
  const title = localRootId ? t('graph.localTitle', { name }) : t('graph.title')
  // Read from the deferred filter, so the message for an empty picture matches the graph on screen
  // and not what is still being typed.
  const isFiltered = filter.query !== '' || !filter.people || !filter.organizations || !filter.meetings
  // Handlers get `sourceId`, the id in the store or the meeting list, not the node's id in the
  // graph. Without `onSelectMeeting`, opening a meeting does nothing.
  const open = ({ type, sourceId }: Pick<GraphNode, 'type' | 'sourceId'>) =>
    (type === 'meeting' ? onSelectMeeting : onSelect)?.(sourceId)

  const content = (
    <>
      <div className={styles.stage}>
        <GraphPicture
          graph={visible}
          display={display}
          forces={forces}
          highlightedId={highlightedId}
          localRootId={localRootId}
          onOpenNode={open}
          onNodeMenu={(node, at) => setMenu({ node, at })}
          onSharedMeetings={setSharedIds}
        />
        {embedded && <h2 className={styles.title}>{title}</h2>}
        {visible.nodes.length === 0 && (
          <p className={styles.empty}>
            {t(isFiltered ? 'graph.noResults' : localRootId ? 'graph.emptyLocal' : 'graph.empty', { name })}
          </p>
        )}
        {sharedIds && (
          <MemorySection
            className={styles.shared}
            title={t(sharedIds.length === 1 ? 'graph.edgeMeetingOne' : 'graph.edgeMeetingMany', {
              count: sharedIds.length,
            })}
            action={<IconButton icon={X} label={t('dialog.closeLabel')} onClick={() => setSharedIds(null)} />}
          >
            {sharedIds.map(id => (
              <TextLink key={id} disabled={!onSelectMeeting} onClick={() => onSelectMeeting?.(id)}>
                {findGraphNode(full, meetingNodeId(id))?.label ?? id}
              </TextLink>
            ))}
          </MemorySection>
        )}
        {menu && (
          <MenuAt key={menu.node.id} at={menu.at} onClose={() => setMenu(null)}>
            <MenuItem onSelect={() => open(menu.node)}>{t('graph.openNode')}</MenuItem>
            {onRenameEntity && menu.node.type !== 'meeting' && (
              <MenuItem onSelect={() => onRenameEntity(menu.node.sourceId)}>{t('graph.renameNode')}</MenuItem>
            )}
            {onReviewMerge && menu.node.type === 'person' && (
              <MenuItem onSelect={() => onReviewMerge(menu.node.sourceId)}>{t('graph.mergeNode')}</MenuItem>
            )}
          </MenuAt>
        )}
      </div>
      <GraphControls
        isLocal={Boolean(localRootId)}
        filter={typedFilter}
        display={display}
        forces={forces}
        timeLapse={timeLapse}
        onFilter={setFilter}
        onDisplay={setDisplay}
        onForces={setForces}
      >
        <Button variant="secondary" size="sm" aria-expanded={listOpen} onClick={() => setListOpen(!listOpen)}>
          {t(listOpen ? 'graph.closeNodeList' : 'graph.openNodeList')}
        </Button>
        {listOpen && <GraphNodeList graph={visible} onOpen={open} onHighlight={setHighlightedId} />}
      </GraphControls>
    </>
  )
  // The page has no dialog to show the title, so the content carries its own heading here.
  // `onClose` matters only for the dialog below.
  if (embedded)
    return (
      <section aria-label={title} className={styles.graph}>
        {content}
      </section>
    )
  return (
    <ModalDialog
      open
      title={title}
      closeLabel={t('dialog.closeLabel')}
      onClose={onClose}
      panelClassName={styles.overlay}
      contentClassName={styles.graph}
    >
      {content}
    </ModalDialog>
  )
}
