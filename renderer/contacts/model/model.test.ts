/*
 * Tests the graph, its subgraphs, the contact rows and the person insights against one small
 * vault. The store, the meetings and the graph are built once when the module loads, and the tests
 * only read them, so they can run in any order. The fixtures hold the awkward cases on purpose: a
 * merged person, a repeated meeting row, an impossible date, an excluded meeting and an attended
 * meeting with no row. A change to a fixture therefore shifts the expected values of several
 * tests.
 */
import { expect, test } from 'vitest'
import { DAY_MS } from '../../../common/clock.ts'
import { emptyVaultStore, type VaultEntity, type VaultStore } from '../../../common/identity/vault-store.ts'
import type { MeetingIndexEntry } from '../../../common/meeting.ts'
import { buildVaultGraph } from './build-graph.ts'
import { contactRows, recentVaultItems } from './contact-rows.ts'
import type { VaultGraphModel } from './graph.ts'
import { personInsights } from './insights.ts'
import {
  egoSubgraph,
  filterVaultGraph,
  graphNodeList,
  graphTimelineFrames,
  recentSubgraph,
} from './subgraphs.ts'
import { compareText } from './text-order.ts'

/**
 * Months count from 0, so this is 15 June 2026. A fixed time keeps ages and scores the same on
 * every run.
 */
const now = Date.UTC(2026, 5, 15)
const daysAgo = (days: number) => new Date(now - days * DAY_MS).toISOString()
const meeting = (id: string, date: string, participants: string[] = []) =>
  ({ id, title: id, date, participants }) as MeetingIndexEntry
/**
 * Kind and name come from the id: `person:ann` gives kind "person" and name "ann". Fields in
 * `more` override the defaults.
 */
const entity = (id: string, more: Partial<VaultEntity> = {}) =>
  ({
    id,
    kind: id.split(':')[0],
    name: id.split(':')[1],
    aliases: [],
    attributes: {},
    meetingIds: [],
    updatedAt: daysAgo(9),
    ...more,
  }) as VaultEntity
const byId = <Row extends { id: string }>(...rows: Row[]) =>
  Object.fromEntries(rows.map(row => [row.id, row]))
/**
 * Spread into relationships and facts. Where a record needs another source, `source` has to follow
 * the spread to win.
 */
const stated = { source: 'manual', updatedAt: daysAgo(1) }

/**
 * m2 appears twice to check that one row per id survives, and 30 February must be read as undated.
 * The names in m3 vary in case and spacing to test the matching by name.
 */
const meetings = [
  meeting('m1', daysAgo(360)),
  meeting('m2', daysAgo(180)),
  meeting('m2', daysAgo(180)),
  meeting('m3', daysAgo(0), [' ANN ', 'Me', 'ben']),
  meeting('feb', '2026-02-30'),
  meeting('out', daysAgo(2)),
]
/**
 * `person:old` still has its own entry although ann lists it as merged, so readers have to leave
 * it out themselves. Ben is named in m3 but marked as not attending it. The id "gone" has no row
 * in the meeting list.
 */
const store: VaultStore = {
  ...emptyVaultStore(),
  excludedMeetingIds: ['out'],
  entities: byId(
    entity('person:self'),
    entity('person:ann', {
      attendedMeetingIds: ['m2', 'm1', 'out', 'gone'],
      mergedFrom: [{ id: 'person:old', name: 'old', at: '' }],
    }),
    entity('person:ann-2', { attendedMeetingIds: ['m3'], updatedAt: daysAgo(1) }),
    entity('person:ben', { attendedMeetingIds: ['m1', 'm2'], notAttendedMeetingIds: ['m3'] }),
    entity('person:old', { attendedMeetingIds: ['m1'] }),
    entity('person:stranger'),
    entity('org:acme'),
    entity('tool:saw'),
  ),
  relationships: byId(
    { id: 'r1', fromId: 'person:old', toId: 'org:acme', type: 'works_at', ...stated, source: 'meeting' },
    { id: 'r2', fromId: 'person:ann', toId: 'org:acme', type: 'works_at', ...stated },
    { id: 'r3', fromId: 'person:old', toId: 'person:ann', type: 'knows', ...stated },
    { id: 'r4', fromId: 'person:stranger', toId: 'person:ann', type: 'knows', ...stated, source: 'meeting' },
  ),
  facts: byId({
    id: 'f',
    subjectId: 'person:old',
    predicate: 'likes',
    object: 'tea',
    sourceMeetingId: 'm3',
    confidence: 1,
    ...stated,
  }),
}
const graph = buildVaultGraph(store, meetings, { now })
/**
 * The part after the last colon, so `person:ann` prints as "ann" while a plain meeting id stays
 * whole.
 */
const ids = ({ nodes }: VaultGraphModel) => nodes.map(({ sourceId }) => sourceId.split(':').at(-1)).join(' ')
const node = ({ nodes }: VaultGraphModel, id: string) => nodes.find(each => each.id === id)

test('the graph follows merges and leaves out excluded meetings and unconnected people', () => {
  expect(ids(graph)).toBe('ann ann-2 ben self acme saw feb m1 m2 m3')
  // r1 starts at the former id and r2 at ann, so they fall on one edge of weight 2. With the
  // merge, r3 would join ann to herself, and no such edge is expected.
  expect(
    graph.edges
      .filter(({ kind }) => kind !== 'attended')
      .map(({ id, weight, meetingIds }) => [id, weight, meetingIds]),
  ).toEqual([
    ['mentioned|person:ann|meeting:m3|', 1, ['m3']],
    ['relationship|person:ann|org:acme|works_at', 2, []],
    ['sharedMeeting|person:ann|person:ben|', 2, ['m1', 'm2']],
  ])
  // `finishGraph` sorts by numbers calculated from ranks; this checks that the result equals the
  // text order of the ids.
  const edgeIds = graph.edges.map(({ id }) => id)
  expect(edgeIds).toEqual(edgeIds.toSorted(compareText))
  // Ann's five neighbours are m1, m2, m3, acme and ben. Three of them are meetings, and that
  // number is her size.
  expect(node(graph, 'person:ann')).toMatchObject({ degree: 5, meetingCount: 3, sizeMetric: 3 })
  // Acme has no meeting of its own: it counts as recent through ann, who is linked to m3.
  expect(node(graph, 'org:acme')?.groups).toEqual({ organizationIds: ['org:acme'], recentMeeting: true })
  expect(node(graph, 'meeting:m1')?.groups).toEqual({ organizationIds: ['org:acme'], recentMeeting: false })
  expect(
    node(buildVaultGraph(store, meetings, { includeMissingMeetingFallbacks: true }), 'meeting:gone'),
  ).toMatchObject({ isFallback: true, degree: 1 })
})

test('filters hide nodes, and a person is sized by the meetings in the window', () => {
  // The window runs from 15 May to 15 June, so m3 alone is inside. Ben's links all rest on m1 and
  // m2, which leaves him an orphan, and he is dropped.
  const lastMonth = filterVaultGraph(graph, { meetingTimeRangeMonths: 1, showOrphans: false, now })
  expect(ids(lastMonth)).toBe('ann ann-2 acme m3')
  expect(node(lastMonth, 'person:ann')?.sizeMetric).toBe(1)
  // Full-width letters and a leading space must still find ben. With his neighbours hidden his
  // degree is 0, yet his size still counts m1 and m2.
  expect(filterVaultGraph(graph, { query: ' ＢＥＮ' }).nodes).toMatchObject([
    { id: 'person:ben', degree: 0, sizeMetric: 2 },
  ])
  // Ids begin with "person", but labels are what is searched when there is one.
  expect(filterVaultGraph(graph, { query: 'person' }).nodes).toEqual([])
  expect(ids(filterVaultGraph(graph, { nodeTypes: { meeting: false, person: false } }))).toBe('acme saw')
  expect(graphNodeList(graph, 'acm')).toMatchObject([{ id: 'org:acme', connectionCount: 1 }])
})

test('neighbourhoods and time-lapse frames', () => {
  // Depth 0 gives the root alone, found here by its former id. At depth 1 ann-2 is still absent,
  // being two steps away through m3.
  expect([0, 1].map(depth => ids(egoSubgraph(graph, 'person:old', depth)))).toEqual([
    'ann',
    'ann ben acme m1 m2 m3',
  ])
  expect(ids(egoSubgraph(graph, 'nobody', 2))).toBe('')
  // The undated meeting gets no frame.
  expect(graphTimelineFrames(graph).map(frame => frame.revealedMeetingIds.join())).toEqual([
    'm1',
    'm1,m2',
    'm1,m2,m3',
  ])
  // Edges of kind `sharedMeeting` sort last, so the last edge is the one between ann and ben. Its
  // weight falls from 2 to 1 because only m1 is left of their two meetings.
  const first = recentSubgraph(graph, ['m1'])
  expect([ids(first), first.edges.at(-1)?.weight]).toEqual(['ann ben acme m1', 1])
})

test('of two contacts with one name, a meeting belongs to the one who attended it', () => {
  const sams = [
    entity('person:sam', { name: 'Sam Cole', attendedMeetingIds: ['known'] }),
    entity('person:sam-2', { name: 'Sam Cole' }),
  ]
  const vault = { ...store, entities: Object.fromEntries(sams.map(sam => [sam.id, sam])) }
  const both = ['known', 'unclear'].map(id => meeting(id, daysAgo(1), ['Sam Cole']))
  // Both are named in both meetings. The first Sam is known to have attended "known", so the
  // second keeps just "unclear".
  expect(contactRows(vault, both, { sort: 'name' }).map(row => row.meetingCount)).toEqual([2, 1])
  expect(personInsights(vault, 'person:sam-2', both, { now })?.timeline.map(row => row.meeting.id)).toEqual([
    'unclear',
  ])
})

test('a former id gives the insights of the survivor', () => {
  // Ann's meetings are 0, 180 and 360 days old and add 1 + 0.5 + 0.25 = 1.75, above the 1.5 for
  // warm and below the 4 for strong. The stranger isn't related, since r4 was learned from a
  // meeting and not stated.
  expect(
    personInsights(store, 'person:old', meetings, { now, summariesByMeetingId: { m3: ' Tea. ' } }),
  ).toMatchObject({
    entity: { id: 'person:ann' },
    firstMet: { meeting: { id: 'm1' } },
    lastMet: { meeting: { id: 'm3' }, summary: 'Tea.' },
    connectionStrength: { score: 1.75, level: 'warm' },
    facts: [{ sourceMeeting: { id: 'm3' } }],
    relatedPeople: [{ entity: { id: 'person:ben' }, sharedMeetingCount: 2 }],
  })
  expect(personInsights(store, 'nobody', meetings)).toBeNull()
})

test('contacts come by last meeting, then by name', () => {
  // Ann, ann-2 and self share m3 as their last meeting, so the name decides among them. Ben comes
  // later because his mark for m3 leaves m2 as his latest.
  expect(contactRows(store, meetings).map(row => `${row.entity.name} ${row.meetingCount}`)).toEqual([
    'ann 3',
    'ann-2 1',
    'self 1',
    'ben 2',
    'acme 0',
    'stranger 0',
  ])
  // The limit of 9 exceeds the meetings there are, so the list shows that the undated and the
  // excluded one are left out.
  expect(recentVaultItems(store, meetings, { meetingLimit: 9, peopleLimit: 1 })).toMatchObject({
    meetings: [{ id: 'm3' }, { id: 'm2' }, { id: 'm1' }],
    people: [{ id: 'person:ann-2' }],
  })
})
