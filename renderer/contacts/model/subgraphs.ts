/*
 * Cuts smaller graphs out of a complete one: by search, type and time window, by distance from a
 * node, or around given meetings. Each way first decides which nodes stay and then goes through
 * `subgraph`, which drops edges that lost an end, narrows their meetings and has `finishGraph`
 * compute degrees and order anew. The given graph is not changed, though edge objects may be
 * shared with the result. The node list and the time-lapse frames are read straight from the
 * nodes.
 */
import { searchKey, searchText } from '../../../common/identity/name-key.ts'
import {
  adjacency,
  aroundMeetings,
  findGraphNode,
  finishGraph,
  type GraphEdge,
  type GraphNode,
  type GraphNodeType,
  inNodeOrder,
  linksMeeting,
  type VaultGraphModel,
} from './graph.ts'
import { append } from './multimap.ts'
import { sortBy } from './text-order.ts'
import { type ReferenceTime, referenceTime } from './vault-reading.ts'

interface GraphFilter {
  query?: string
  /** A type that is not named is shown. */
  nodeTypes?: Partial<Record<GraphNodeType, boolean>>
  /**
   * Just an explicit false hides unconnected nodes; left out, they stay.
   */
  showOrphans?: boolean
  /**
   * Null or left out means no time limit, and undated meetings are then shown too.
   */
  meetingTimeRangeMonths?: number | null
  now?: ReferenceTime
}

export type GraphNodeRow = Pick<
  GraphNode,
  'id' | 'sourceId' | 'type' | 'label' | 'meetingCount' | 'isSelf'
> & { connectionCount: number }

export interface GraphFrame {
  index: number
  meetingId: string
  timestamp: number
  date: string
  readonly revealedMeetingIds: string[]
}

export function filterVaultGraph(graph: VaultGraphModel, filter: GraphFilter = {}): VaultGraphModel {
  const { query = '', nodeTypes = {}, showOrphans, meetingTimeRangeMonths: months = null } = filter
  const end = referenceTime(filter.now)
  // The window ends at `now`, so with a limit set, later meetings are hidden along with undated
  // ones.
  const start = months === null ? null : monthsBefore(end, months)
  const isInRange = ({ timestamp }: GraphNode) =>
    start === null || (timestamp !== null && timestamp >= start && timestamp <= end)
  // Holds plain meeting ids, not node ids, because edges list their meetings that way.
  const inRange = new Set(
    graph.nodes.filter(node => node.type === 'meeting' && isInRange(node)).map(({ sourceId }) => sourceId),
  )

  const matches = matcher(query)
  // Without a time limit no set is passed, so edges keep meeting ids that have no node in the
  // graph.
  const kept = subgraph(
    graph,
    node => nodeTypes[node.type] !== false && (node.type !== 'meeting' || isInRange(node)) && matches(node),
    start === null ? undefined : inRange,
  )
  // Degrees were just computed for the kept part, so a node removed here has no edge and
  // `kept.edges` still joins existing nodes.
  const nodes = showOrphans === false ? kept.nodes.filter(({ degree }) => degree > 0) : kept.nodes

  // a person keeps their size while the search or a switch hides their meetings
  const meetingsOf = new Map<string, string[]>()
  // Reads the edges of the full graph, since those in `kept` have already lost the hidden
  // meetings.
  for (const { source, meetingIds } of graph.edges.filter(linksMeeting)) {
    for (const id of meetingIds) if (inRange.has(id)) append(meetingsOf, source, id)
  }
  return {
    nodes: nodes.map(node => {
      if (node.type !== 'person') return node
      // The set counts a meeting once even when the person both attended it and is mentioned in
      // it; no entry at all gives 0.
      const meetingCount = new Set(meetingsOf.get(node.id)).size
      return { ...node, meetingCount, sizeMetric: meetingCount }
    }),
    edges: kept.edges,
  }
}

/** Everything within `depth` steps of one node; empty when the id is unknown. */
export function egoSubgraph(graph: VaultGraphModel, id: string, depth: number): VaultGraphModel {
  const root = findGraphNode(graph, id)
  const neighbors = adjacency(graph.edges)
  let visited = new Set(root ? [root.id] : [])
  for (let step = 0; step < depth; step++) {
    // Each pass adds one ring of neighbours and keeps what was there. With `depth` 0 no pass runs
    // and the root stands alone.
    visited = new Set([...visited].flatMap(each => [each, ...(neighbors.get(each) ?? [])]))
  }
  return subgraph(graph, node => visited.has(node.id))
}

export function recentSubgraph(graph: VaultGraphModel, meetingIds: Iterable<string>): VaultGraphModel {
  // Read into a set because it is used twice below, and an iterator could be consumed only once.
  const meetings = new Set(meetingIds)
  const around = aroundMeetings(graph, meetings)
  return subgraph(graph, node => around.has(node.id), meetings)
}

export function graphNodeList({ nodes }: VaultGraphModel, query = ''): GraphNodeRow[] {
  return inNodeOrder(nodes.filter(matcher(query))).map(
    ({ id, sourceId, type, label, degree, meetingCount, isSelf }) => ({
      id,
      sourceId,
      type,
      label,
      connectionCount: degree,
      meetingCount,
      isSelf,
    }),
  )
}

/** One frame per dated meeting, oldest first; each reveals one meeting more. */
export function graphTimelineFrames({ nodes }: VaultGraphModel): GraphFrame[] {
  const dated = nodes.flatMap(({ sourceId, timestamp, date }) =>
    timestamp !== null && date ? { meetingId: sourceId, timestamp, date } : [],
  )
  const meetings = sortBy(
    dated,
    ({ timestamp }) => timestamp,
    ({ meetingId }) => meetingId,
  )
  // Copying a frame by spreading it runs the getter and stores that frame's full list.
  return meetings.map((meeting, index) => ({
    index,
    ...meeting,
    // on demand: all of them together would grow with the square of the meetings
    get revealedMeetingIds() {
      // Makes a new array on each read. Prepared in advance, 1,000 meetings would need 500,500 ids
      // in total.
      return meetings.slice(0, index + 1).map(({ meetingId }) => meetingId)
    },
  }))
}

/** The kept nodes and the edges between them, which keep only the given meetings. */
function subgraph(
  graph: VaultGraphModel,
  keep: (node: GraphNode) => boolean,
  meetings?: ReadonlySet<string>,
): VaultGraphModel {
  const nodes = graph.nodes.filter(keep)
  const ids = new Set(nodes.map(({ id }) => id))
  const edges = graph.edges.filter(({ source, target }) => ids.has(source) && ids.has(target))
  return finishGraph({
    nodes,
    edges: meetings ? edges.flatMap(edge => limitToMeetings(edge, meetings) ?? []) : edges,
  })
}

/**
 * Links to a meeting and relationships survive with an empty list, as their two ends are still
 * there. A `sharedMeeting` edge exists through its meetings alone: m1 and m2 with weight 2,
 * limited to m1, becomes weight 1, and with neither left the edge is dropped.
 */
function limitToMeetings(edge: GraphEdge, meetings: ReadonlySet<string>): GraphEdge | null {
  const meetingIds = edge.meetingIds.filter(id => meetings.has(id))
  if (edge.kind !== 'sharedMeeting') return { ...edge, meetingIds }
  return meetingIds.length > 0 ? { ...edge, meetingIds, weight: meetingIds.length } : null
}

function matcher(query: string): (node: GraphNode) => boolean {
  // Computed once for all nodes; a query that comes out empty matches everything.
  const wanted = searchKey(query)
  // an id begins with its kind, and keeps a name that was changed
  return ({ label, sourceId }) => !wanted || searchText(label ?? sourceId).includes(wanted)
}

/**
 * Works in UTC, so the time zone of the computer doesn't move the start. Fractions are cut,
 * negative counts become 0, and going back past January lands in the previous year.
 */
function monthsBefore(time: number, months: number): number {
  const date = new Date(time)
  return date.setUTCMonth(date.getUTCMonth() - Math.max(0, Math.trunc(months)))
}
