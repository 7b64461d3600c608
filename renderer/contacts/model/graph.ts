import type { VaultEntityKind } from '../../../common/identity/vault-store.ts'
import { append } from './multimap.ts'
import { compareText, distinctSorted, sortBy } from './text-order.ts'

export type GraphNodeType = VaultEntityKind | 'meeting'

export interface GraphNode {
  id: string
  /** The entity id, or the plain meeting id. */
  sourceId: string
  type: GraphNodeType
  label: string | null
  date: string | null
  timestamp: number | null
  isSelf: boolean
  /** Stands for a meeting that is missing from the meeting list. */
  isFallback: boolean
  mergedFromIds: string[]
  meetingCount: number
  degree: number
  sizeMetric: number
  groups: { organizationIds: string[]; recentMeeting: boolean }
}

/** "attended" and "mentioned" run from an entity to a meeting; "sharedMeeting" joins two people. */
export interface GraphEdge {
  id: string
  kind: 'attended' | 'mentioned' | 'relationship' | 'sharedMeeting'
  source: string
  target: string
  relationType: string | null
  directed: boolean
  weight: number
  meetingIds: string[]
}

export interface VaultGraphModel {
  nodes: GraphNode[]
  edges: GraphEdge[]
}

type NewGraphEdge = Pick<GraphEdge, 'kind' | 'source' | 'target'> & Partial<GraphEdge>

const TYPE_RANK: Record<GraphNodeType, number> = { person: 0, org: 1, tool: 2, project: 3, meeting: 4 }
const KIND_RANK: Record<GraphEdge['kind'], number> = {
  attended: 0,
  mentioned: 1,
  relationship: 2,
  sharedMeeting: 3,
}

export function meetingNodeId(meetingId: string): string {
  return `meeting:${meetingId}`
}

function graphEdgeKey({ kind, source, target, relationType }: NewGraphEdge): string {
  return `${kind}|${source}|${target}|${relationType ?? ''}`
}

export function graphEdge(
  kind: GraphEdge['kind'],
  source: string,
  target: string,
  meetingIds: string[],
  weight = 1,
  relationType: string | null = null,
): GraphEdge {
  const id = graphEdgeKey({ kind, source, target, relationType })
  return { id, kind, source, target, relationType, directed: kind === 'relationship', weight, meetingIds }
}

/** An edge with the same key gains the weight and the meetings of the new one. */
export function addGraphEdge(edges: Map<string, GraphEdge>, edge: NewGraphEdge): void {
  const { kind, source, target, relationType, weight = 1, meetingIds = [] } = edge
  const added = graphEdge(kind, source, target, distinctSorted(meetingIds), weight, relationType)
  const known = edges.get(added.id)
  if (!known) return void edges.set(added.id, added)
  known.weight += weight
  if (meetingIds.some(id => !known.meetingIds.includes(id)))
    known.meetingIds = distinctSorted([...known.meetingIds, ...meetingIds])
}

export function linksMeeting({ kind }: GraphEdge): boolean {
  return kind === 'attended' || kind === 'mentioned'
}

/** The node that an entity id, a former id or a meeting id stands for. */
export function findGraphNode({ nodes }: VaultGraphModel, id: string): GraphNode | undefined {
  return nodes.find(node => node.id === id || node.sourceId === id || node.mergedFromIds.includes(id))
}

/** The other end of each edge of each node; a neighbour repeats when several edges lead to it. */
export function adjacency(edges: readonly GraphEdge[]): Map<string, string[]> {
  const neighbors = new Map<string, string[]>()
  for (const { source, target } of edges) {
    append(neighbors, source, target)
    append(neighbors, target, source)
  }
  return neighbors
}

/** Gives each node its organisations, and says whether a recent meeting touches it. */
export function graphGroups(
  { nodes, edges }: VaultGraphModel,
  recentMeetingIds: Iterable<string>,
): VaultGraphModel {
  const types = new Map(nodes.map(({ id, type }) => [id, type]))
  const relationships = edges.filter(
    ({ kind, source, target }) => kind === 'relationship' && types.has(source) && types.has(target),
  )
  const meetingLinks = edges.filter(linksMeeting)

  const organizations = new Map(nodes.filter(({ type }) => type === 'org').map(({ id }) => [id, [id]]))
  for (const [id, others] of adjacency(relationships)) {
    if (types.get(id) === 'meeting') continue
    for (const other of others) if (types.get(other) === 'org') append(organizations, id, other)
  }
  for (const { source, target } of meetingLinks) {
    for (const id of organizations.get(source) ?? []) append(organizations, target, id)
  }

  const recent = aroundMeetings({ nodes, edges }, new Set(recentMeetingIds))
  return {
    nodes: nodes.map(node => ({
      ...node,
      groups: {
        organizationIds: distinctSorted(organizations.get(node.id) ?? []),
        recentMeeting: recent.has(node.id),
      },
    })),
    edges,
  }
}

/** The node ids of these meetings, of the entities linked to them, and of what is one relationship further. */
export function aroundMeetings(
  { nodes, edges }: VaultGraphModel,
  meetingIds: ReadonlySet<string>,
): Set<string> {
  const meetings = new Set(
    nodes.filter(({ type, sourceId }) => type === 'meeting' && meetingIds.has(sourceId)).map(({ id }) => id),
  )
  const linked = new Set(
    edges.filter(edge => linksMeeting(edge) && meetings.has(edge.target)).map(({ source }) => source),
  )
  const around = new Set([...meetings, ...linked])
  for (const { kind, source, target } of edges) {
    if (kind === 'relationship' && (linked.has(source) || linked.has(target))) around.add(source).add(target)
  }
  return around
}

/** By type, then by label. */
export function inNodeOrder(nodes: readonly GraphNode[]): GraphNode[] {
  return sortBy(
    nodes,
    ({ type }) => TYPE_RANK[type],
    ({ label, sourceId }) => label ?? sourceId,
    ({ id }) => id,
  )
}

/** Puts nodes and edges in order and computes the metrics. Every edge must join two of the nodes. */
export function finishGraph({ nodes, edges }: VaultGraphModel): VaultGraphModel {
  // The order of the edges' ids, without comparing tens of thousands of long texts.
  const rank = new Map(sortBy(nodes, ({ id }) => `${id}|`).map(({ id }, i) => [id, i]))
  const degrees = new Uint32Array(nodes.length)
  const meetingCounts = new Uint32Array(nodes.length)
  const joined = new Set<number>()
  const positions = new Float64Array(edges.length)
  for (const [i, edge] of edges.entries()) {
    const from = rank.get(edge.source) as number
    const to = rank.get(edge.target) as number
    positions[i] = (KIND_RANK[edge.kind] * nodes.length + from) * nodes.length + to
    const pair = Math.min(from, to) * nodes.length + Math.max(from, to)
    // several edges may join the same two
    if (joined.has(pair)) continue
    joined.add(pair)
    degrees[from]!++
    degrees[to]!++
    if (linksMeeting(edge)) meetingCounts[from]!++
  }
  const relation = (i: number) => edges[i]?.relationType ?? ''
  const order = edges
    .map((_, i) => i)
    .sort((a, b) => positions[a]! - positions[b]! || compareText(relation(a), relation(b)))
  return {
    nodes: inNodeOrder(nodes).map(node => {
      const at = rank.get(node.id) as number
      const [degree, meetingCount] = [degrees[at] as number, meetingCounts[at] as number]
      return { ...node, degree, meetingCount, sizeMetric: node.type === 'person' ? meetingCount : degree }
    }),
    edges: order.map(i => edges[i] as GraphEdge),
  }
}
