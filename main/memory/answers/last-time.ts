/** The meetings with somebody, and what was said in the last one. */
import { namesAny } from '../../../common/identity/name-in-text.ts'
import type { Passage, QueryEntity, SearchRequest, SearchResult } from '../../../common/memory/search.ts'
import { inTurn } from '../../../common/search/rank-fusion.ts'
import { distinctValues } from '../../../common/values.ts'
import type { MemoryContext } from '../context/context.ts'
import { ID_LIST, idList } from '../db/id-list.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { EvidenceRow } from '../db/row-types.ts'
import { newestFirst } from '../db/times.ts'
import { getMeetingRow } from '../rows/meetings.ts'
import { passageFromSegment, segmentAt } from '../search/passages/segment-rows.ts'
import { isSure } from '../search/passages/weigh.ts'
import { intentItemKinds } from '../search/question/intents.ts'
import { isPerson } from './answer-scope.ts'
import { isSaidIn, linesAround } from './item-sources.ts'
import { includedMeetings } from './opened-meetings.ts'
import type { NamedPeople } from './period-meetings.ts'

const MOST_PASSAGES = 4

/** By meeting, how many of these people attended. Each is given by all ids that a name may mean. */
function attendance(db: MemoryDb, people: ReadonlyArray<readonly string[]>): Map<string, number> {
  const attended = people.flatMap(ids =>
    db.column(
      `SELECT DISTINCT meeting_id FROM meeting_entities WHERE role = 'attendee' AND entity_id IN ${ID_LIST}`,
      idList(ids),
    ),
  )
  return new Map([...Map.groupBy(attended, id => id)].map(([id, { length }]) => [id, length]))
}

export function namedPeople(db: MemoryDb, question: string, entities: readonly QueryEntity[]): NamedPeople {
  const people = entities.filter(({ name, ids }) => ids.some(isPerson) && namesAny(question, [name]))
  const all = [
    ...attendance(
      db,
      people.map(({ ids }) => ids),
    ),
  ].filter(([, count]) => count === people.length)
  return {
    names: people.map(({ name }) => name),
    met: people.length > 0 ? new Set(all.map(([id]) => id)) : null,
  }
}

/** Of the last meeting with all of these people and of the last one with most: somebody may have been away. */
export async function lastTimePassages(
  ctx: MemoryContext,
  people: ReadonlyArray<readonly string[]>,
  request: SearchRequest,
  search: (request: SearchRequest) => Promise<SearchResult>,
): Promise<Passage[]> {
  const met = attendance(ctx.db, people)
  const meetings = (await includedMeetings(ctx))
    .filter(({ id }) => met.has(id) && id !== request.excludeMeetingId)
    .sort((a, b) => newestFirst(a.date, b.date))
  const lastWith = (count: number) => meetings.find(({ id }) => met.get(id)! >= count)?.id
  const last = distinctValues([lastWith(people.length), lastWith((people.length + 1) / 2) ?? lastWith(1)])
  const passages = last.map(async id => {
    const { passages, intent } = await search({ ...request, meetingIds: [id], timeRange: null, limit: 60 })
    const sure = passages.filter(isSure)
    const noted = notedIn(ctx.db, id, intentItemKinds(intent))
    // a question without a topic is about the whole meeting, of which a long one has more passages
    const isWhole = sure.length === passages.length
    return [...noted.filter(said => isWhole || sure.some(passage => isSaidIn(said, passage))), ...sure]
  })
  return inTurn(await Promise.all(passages)).slice(0, MOST_PASSAGES)
}

/** The lines that tell what was decided, or whatever else is asked for. */
function notedIn(db: MemoryDb, meetingId: string, kinds: readonly string[]): Passage[] {
  const moments = db.all<EvidenceRow>(
    `SELECT e.* FROM evidence e JOIN items i ON i.id = target_id
     WHERE target_type = 'item' AND meeting_id = ? AND kind IN ${ID_LIST}
     GROUP BY start_sec ORDER BY kind <> 'decision', start_sec`,
    meetingId,
    idList(kinds.length > 0 ? kinds : intentItemKinds('summary')),
  )
  return moments.flatMap(({ start_sec: startSec, utterance_id }) => {
    const segment = startSec !== null && segmentAt(db, meetingId, startSec)
    if (!segment) return []
    const passage = passageFromSegment(db, segment, getMeetingRow(db, meetingId), '', 0, ['item'])
    return {
      ...passage,
      startSec,
      utteranceId: utterance_id ?? '',
      text: linesAround(segment.text, startSec, 0),
    }
  })
}
