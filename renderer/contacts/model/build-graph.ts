/*
 * Turns the identity store and the meeting list into a graph of entities and meetings. It first
 * settles which nodes exist, then adds edges only between those: relationships and mentions from
 * the store, attendance and shared meetings from who was present. Edges are collected under
 * canonical ids, so data recorded before a merge lands on the merged entity. `finishGraph` and
 * `graphGroups` then complete the result, the latter with the ids of recent meetings.
 */
import { DAY_MS } from '../../../common/clock.ts'
import { SELF_ID, type VaultEntity, type VaultStore } from '../../../common/identity/vault-store.ts'
import type { MeetingIndexEntry } from '../../../common/meeting.ts'
import {
  addGraphEdge,
  finishGraph,
  type GraphEdge,
  type GraphNode,
  graphEdge,
  graphGroups,
  meetingNodeId,
  type VaultGraphModel,
} from './graph.ts'
import { append } from './multimap.ts'
import { distinctSorted, sortBy } from './text-order.ts'
import {
  canonicalEntities,
  entityLookup,
  formerIds,
  orderMeetings,
  parseVaultDate,
  type ReferenceTime,
  referenceTime,
  withoutExcludedMeetings,
} from './vault-reading.ts'

interface BuildOptions {
  /** Adds a placeholder node for each meeting that the store names but the list lacks. */
  includeMissingMeetingFallbacks?: boolean
  recentMeetingDays?: number
  now?: ReferenceTime
}

/** The identity store and the meetings as one graph. People appear only when something connects them. */
export function buildVaultGraph(
  store: VaultStore,
  meetings: readonly MeetingIndexEntry[],
  { includeMissingMeetingFallbacks = false, recentMeetingDays = 90, now }: BuildOptions = {},
): VaultGraphModel {
  // Needed apart from the filtered list, because placeholders are made from ids in the store,
  // which may still name an excluded meeting.
  const excluded = new Set(store.excludedMeetingIds)
  const meetingNodes = new Map(
    orderMeetings(withoutExcludedMeetings(store, meetings)).map(row => [row.id, meetingNode(row.id, row)]),
  )
  // what was learned about people is uncertain, but employment is what makes an organisation more than a name
  const relationships = Object.values(store.relationships).filter(
    ({ source, type }) => source !== 'meeting' || type === 'works_at',
  )
  const facts = Object.values(store.facts)
  // Holds the ids as the relationships state them, perhaps from before a merge. That is why the
  // filter below also looks for each person's former ids.
  const related = new Set(relationships.flatMap(({ fromId, toId }) => [fromId, toId]))
  const isLinkable = (id: string) =>
    includeMissingMeetingFallbacks ? !excluded.has(id) : meetingNodes.has(id)

  // Other kinds of entity always stay. A person needs a linkable meeting or a kept relationship,
  // unless it is the user; a fact alone is not enough.
  const entities = canonicalEntities(store).filter(
    entity =>
      entity.kind !== 'person' ||
      entity.id === SELF_ID ||
      entity.attendedMeetingIds?.some(isLinkable) ||
      [entity.id, ...formerIds(entity)].some(id => related.has(id)),
  )
  const people = entities.filter(({ kind }) => kind === 'person')
  if (includeMissingMeetingFallbacks) {
    const named = [
      ...people.flatMap(person => person.attendedMeetingIds ?? []),
      ...facts.flatMap(fact => fact.sourceMeetingId ?? []),
    ]
    // Has to run before the edges are made, since both mentions and attendance look up their
    // meeting in this map.
    for (const id of named) if (isLinkable(id) && !meetingNodes.has(id)) meetingNodes.set(id, meetingNode(id))
  }

  // Built from the kept entities, so an id that belongs to a dropped person resolves to nothing
  // and its edges are skipped.
  const lookup = entityLookup(entities)
  const resolveGraphEntity = (id: string) => lookup.get(id)?.id
  const stated = new Map<string, GraphEdge>()
  for (const { fromId, toId, type } of relationships) {
    const [source, target] = [resolveGraphEntity(fromId), resolveGraphEntity(toId)]
    // After a merge both ends can be the same entity, which would make a loop.
    if (source && target && source !== target)
      addGraphEdge(stated, { kind: 'relationship', source, target, relationType: type })
  }
  for (const { subjectId, sourceMeetingId } of facts) {
    // A fact without a source meeting, or from one that has no node, adds no edge.
    const meeting = sourceMeetingId && meetingNodes.get(sourceMeetingId)
    const source = meeting && resolveGraphEntity(subjectId)
    if (meeting && source)
      addGraphEdge(stated, { kind: 'mentioned', source, target: meeting.id, meetingIds: [meeting.sourceId] })
  }

  const end = referenceTime(now)
  // A negative number of days counts as 0.
  const start = end - Math.max(0, recentMeetingDays) * DAY_MS
  // Meetings without a usable date, and those after the reference time, don't count as recent.
  const recent = [...meetingNodes.values()].filter(
    ({ timestamp }) => timestamp !== null && timestamp >= start && timestamp <= end,
  )
  const graph = finishGraph({
    nodes: [...entities.map(entityNode), ...meetingNodes.values()],
    edges: [...stated.values(), ...attendanceEdges(people, meetingNodes)],
  })
  return graphGroups(
    graph,
    recent.map(({ sourceId }) => sourceId),
  )
}

/** `people` come in id order. Pairs are found through each meeting's attendees, not by trying all of them. */
function attendanceEdges(people: VaultEntity[], meetings: ReadonlyMap<string, GraphNode>): GraphEdge[] {
  // Meeting id to the positions of its attendees in `people`. They are appended in order, so each
  // list is ascending.
  const attendees = new Map<string, number[]>()
  people.forEach((person, index) => {
    // The set drops repeated ids, which would otherwise give a person two attendance edges to one
    // meeting.
    for (const id of new Set(person.attendedMeetingIds)) append(attendees, id, index)
  })
  const idOf = (index: number) => (people[index] as VaultEntity).id
  const edges: GraphEdge[] = []
  const pairs = new Map<number, GraphEdge>()
  // The fixed order makes the meeting ids of each pair come out sorted, whatever order the map
  // has.
  for (const meeting of sortBy(meetings.values(), ({ sourceId }) => sourceId)) {
    const present = attendees.get(meeting.sourceId) ?? []
    for (const first of present) {
      edges.push(graphEdge('attended', idOf(first), meeting.id, [meeting.sourceId]))
      for (const second of present) {
        // Takes each pair once, with the lower position first, and never a person with themselves.
        if (second <= first) continue
        // One number per pair: with 5 people, positions 1 and 3 give 8. It is unique because
        // `second` is less than the number of people.
        const pair = first * people.length + second
        const edge = pairs.get(pair)
        // `push` returns the new length, so the weight is the number of meetings the two share.
        if (edge) edge.weight = edge.meetingIds.push(meeting.sourceId)
        else pairs.set(pair, graphEdge('sharedMeeting', idOf(first), idOf(second), [meeting.sourceId]))
      }
    }
  }
  return edges.concat([...pairs.values()])
}

function entityNode(entity: VaultEntity): GraphNode {
  const node = graphNode(entity.id, entity.id, entity.kind, entity.name)
  node.isSelf = entity.id === SELF_ID
  if (entity.mergedFrom) node.mergedFromIds = distinctSorted(formerIds(entity))
  return node
}

function meetingNode(id: string, row?: MeetingIndexEntry): GraphNode {
  // A title of nothing but spaces becomes empty here and then a null label in `graphNode`.
  const node = graphNode(meetingNodeId(id), id, 'meeting', row?.title.trim())
  node.date = row?.date ?? null
  node.timestamp = parseVaultDate(row?.date)
  // Without a row the meeting is known from the store alone, so its title and dates are missing
  // too.
  node.isFallback = !row
  return node
}

function graphNode(id: string, sourceId: string, type: GraphNode['type'], label?: string): GraphNode {
  return {
    id,
    sourceId,
    type,
    label: label || null,
    date: null,
    timestamp: null,
    isSelf: false,
    isFallback: false,
    mergedFromIds: [],
    meetingCount: 0,
    degree: 0,
    sizeMetric: 0,
    groups: { organizationIds: [], recentMeeting: false },
  }
}
