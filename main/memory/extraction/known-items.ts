import { SELF_ID } from '../../../common/identity/vault-store.ts'
import { stemTokens } from '../../../common/search/full-text.ts'
import { distinctValues } from '../../../common/values.ts'
import { idList } from '../db/id-list.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { ItemRow, MeetingRow } from '../db/row-types.ts'
import { dayOf, newestFirst } from '../db/times.ts'
import type { IndexUtterance } from '../indexing/segments.ts'
import { termFrequencies } from '../rows/common-terms.ts'
import { entityNames } from '../rows/entities.ts'
import { ITEM_NOT_EXCLUDED } from '../rows/evidence.ts'
import type { NameResolver } from '../rows/names.ts'

const MOST_COMMITMENTS = 30
const MOST_KNOWN = 40
const MOST_COMPARED = 3_000

interface Background {
  db: MemoryDb
  names: NameResolver
  meeting: MeetingRow
  lines: readonly IndexUtterance[]
  /** Who speaks in it. */
  people: readonly string[]
}

/**
 * What was still open between this meeting's people when it began, newest first. When it is read again, also what it
 * spoke of and was finished since.
 */
export async function earlierCommitments(background: Background): Promise<ItemRow[]> {
  const { db, meeting, people } = background
  const rows = db.all<ItemRow>(
    `SELECT * FROM items WHERE kind = 'commitment' AND observed_at < ?1 AND source_meeting_id IS NOT ?2
     AND (status = 'active' OR (status = 'completed' AND id IN (SELECT target_id FROM evidence WHERE meeting_id = ?2))
       OR superseded_by IN (SELECT id FROM items WHERE source_meeting_id = ?2))
     AND EXISTS (SELECT 1 FROM json_each(?3) WHERE value IN (owner_id, counterparty_id, subject_id))
     ORDER BY observed_at DESC LIMIT ${MOST_COMPARED}`,
    meeting.date,
    meeting.id,
    idList(people),
  )
  const likely = await likelySpokenOf(background, rows, MOST_COMMITMENTS)
  return likely.sort((a, b) => newestFirst(a.observed_at, b.observed_at))
}

/** What other meetings said, so that the model can tell a new value from another thing. */
export function knownItems(background: Background): Promise<ItemRow[]> {
  const { db, meeting } = background
  const rows = db.all<ItemRow>(
    `SELECT * FROM items WHERE kind NOT IN ('commitment', 'event') AND source_meeting_id IS NOT ?1
     AND ((status = 'active' AND COALESCE(valid_to, '9999') > ?2) OR superseded_by IN (SELECT id FROM items WHERE source_meeting_id = ?1))
     AND ${ITEM_NOT_EXCLUDED} ORDER BY observed_at DESC LIMIT ${MOST_COMPARED}`,
    meeting.id,
    dayOf(meeting.date),
  )
  return likelySpokenOf(background, rows, MOST_KNOWN)
}

/**
 * Those that the meeting most likely speaks of: about somebody else who is there or something that it names, and in
 * words that meetings seldom hold. An hour of talk has most of the others. Somebody who is there counts like a word
 * that was never heard before.
 */
async function likelySpokenOf(
  { db, names, meeting, lines, people }: Background,
  rows: readonly ItemRow[],
  most: number,
): Promise<ItemRow[]> {
  const said = new Set(stemTokens([meeting.title, ...lines.map(line => line.text)].join('\n')))
  const isSaid = (name: string) => stemTokens(name).every(word => said.has(word))
  const present = new Map(people.map(person => [person, person !== SELF_ID]))
  const isPresent = (entityId: string) => {
    const known = present.get(entityId)
    if (known !== undefined) return known
    const found = [names.name(entityId), ...entityNames(db, entityId)].some(isSaid)
    present.set(entityId, found)
    return found
  }
  const shared = rows.map(
    ({ predicate, statement }) =>
      new Set(stemTokens(`${predicate} ${statement}`).filter(word => said.has(word))),
  )
  const segments = db.scalar('SELECT COUNT(*) FROM segments')!
  const heard = await termFrequencies(
    db,
    'segments_vocab',
    segments,
    distinctValues(shared.flatMap(words => [...words])),
  )
  const rarity = (word?: string) => Math.log((segments + 1) / ((heard.get(word ?? '') ?? 0) + 1))
  const rank = ({ owner_id, counterparty_id, subject_id, context_project_id }: ItemRow, words: Set<string>) =>
    [...words].reduce((sum, word) => sum + rarity(word), 0) +
    (distinctValues([owner_id, counterparty_id, subject_id, context_project_id]).some(isPresent)
      ? rarity()
      : 0)
  return rows
    .map((row, i) => ({ row, rank: rank(row, shared[i]!) }))
    .sort((a, b) => b.rank - a.rank)
    .slice(0, most)
    .map(({ row }) => row)
}
