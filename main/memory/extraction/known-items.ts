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
import { getItemRow } from '../rows/items.ts'
import type { NameResolver } from '../rows/names.ts'
import { waitingChanges } from '../rows/waiting-changes.ts'

const MOST_COMMITMENTS = 30
const MOST_KNOWN = 40
const MOST_COMPARED = 3_000
const MOST_PLACES = 100

/** What is compared of thousands of items, before the few that are shown are read. */
const COMPARED = 'id, owner_id, counterparty_id, subject_id, context_project_id, predicate, statement'
type ComparedItem = Pick<
  ItemRow,
  'id' | 'owner_id' | 'counterparty_id' | 'subject_id' | 'context_project_id' | 'predicate' | 'statement'
> & {
  /** Of a promise, until it is due; without a date, since it was made. */
  days?: number
}

interface Background {
  db: MemoryDb
  names: NameResolver
  meeting: MeetingRow
  lines: readonly IndexUtterance[]
  /** Who speaks in it. */
  people: readonly string[]
}

/** What the model is shown of the time before a meeting. */
export async function knownBefore(
  background: Background,
): Promise<{ commitments: ItemRow[]; known: ItemRow[] }> {
  const mostLikely = likelySpokenOf(background)
  const delivered = new Set(
    waitingChanges(background.db, '"complete_item"')
      // one that is read again speaks of what it reported itself
      .filter(({ evidence }) => !evidence.some(({ meetingId }) => meetingId === background.meeting.id))
      .flatMap(({ action, targetItemId }) => (action === 'complete_item' && targetItemId) || []),
  )
  const earlier = openCommitments(background)
  const open = earlier.filter(({ id }) => !delivered.has(id))
  const reported = earlier.filter(({ id }) => delivered.has(id))
  const waiting = await mostLikely(open, MOST_COMMITMENTS)
  // what waits for the user to mark it done is seldom spoken of again
  const commitments = [...waiting, ...(await mostLikely(reported, MOST_COMMITMENTS - waiting.length))]
  return {
    commitments: commitments.sort((a, b) => newestFirst(a.observed_at, b.observed_at)),
    known: await mostLikely(knownItems(background), MOST_KNOWN),
  }
}

/**
 * What was still open between this meeting's people when it began. When it is read again, also what it spoke of and
 * was finished since.
 */
function openCommitments({ db, meeting, people }: Background): ComparedItem[] {
  return db.all<ComparedItem>(
    `SELECT ${COMPARED},
       COALESCE(JULIANDAY(SUBSTR(due_date || '-28', 1, 10)), JULIANDAY(observed_at)) - JULIANDAY(?1) AS days
     FROM items WHERE kind = 'commitment' AND observed_at < ?1 AND source_meeting_id IS NOT ?2
     AND (status = 'active' OR (status = 'completed' AND id IN (SELECT target_id FROM evidence WHERE meeting_id = ?2))
       OR superseded_by IN (SELECT id FROM items WHERE source_meeting_id = ?2))
     AND EXISTS (SELECT 1 FROM json_each(?3) WHERE value IN (owner_id, counterparty_id, subject_id))
     ORDER BY observed_at DESC LIMIT ${MOST_COMPARED}`,
    meeting.date,
    meeting.id,
    idList(people),
  )
}

/** What other meetings said, so that the model can tell a new value from another thing. */
function knownItems({ db, meeting }: Background): ComparedItem[] {
  return db.all<ComparedItem>(
    `SELECT ${COMPARED} FROM items WHERE kind NOT IN ('commitment', 'event') AND source_meeting_id IS NOT ?1
     AND ((status = 'active' AND COALESCE(valid_to, '9999') > ?2) OR superseded_by IN (SELECT id FROM items WHERE source_meeting_id = ?1))
     AND ${ITEM_NOT_EXCLUDED} ORDER BY observed_at DESC LIMIT ${MOST_COMPARED}`,
    meeting.id,
    dayOf(meeting.date),
  )
}

/**
 * Chooses what a meeting most likely speaks of: first what is about somebody who is there or something that it names, in a
 * sixth of the places whatever shares most words with two of its lines. The rarer a word is in meetings, the more it
 * tells: an hour of talk has most others somewhere. The day of a promise counts beside them.
 */
function likelySpokenOf({ db, names, meeting, lines, people }: Background) {
  /** By word, where two lines begin that hold it. */
  const places = new Map<string, Set<number>>()
  for (const [line, text] of [meeting.title, ...lines.map(({ text }) => text)].entries()) {
    for (const word of stemTokens(text)) {
      const found = places.get(word) ?? new Set()
      places.set(word, found)
      found.add(line - 1).add(line)
    }
  }
  const isSaid = (name: string) => stemTokens(name).every(word => places.has(word))
  const present = new Map(people.map(person => [person, person !== SELF_ID]))
  const isPresent = (entityId: string | null) => {
    if (!entityId) return false
    const known = present.get(entityId)
    if (known !== undefined) return known
    const found = [names.name(entityId), ...entityNames(db, entityId)].some(isSaid)
    present.set(entityId, found)
    return found
  }
  /** Without what is said all the time. */
  const sharedWords = ({ owner_id, counterparty_id, predicate, statement }: ComparedItem) => {
    const words = [names.name(owner_id), names.name(counterparty_id), predicate, statement].join(' ')
    return distinctValues(stemTokens(words)).filter(
      word => (places.get(word)?.size ?? Infinity) <= MOST_PLACES,
    )
  }
  const segments = db.scalar('SELECT COUNT(*) FROM segments')!
  const rarity = (heardIn = 0) => Math.log((segments + 1) / (heardIn + 1))
  /** Most promises are kept around their day, and what is late may be told at any time. */
  const timeTells = ({ days }: ComparedItem) =>
    days === undefined ? 0 : (1.5 * rarity()) / (1 + Math.max(days, -days / 3) / 7)

  return async (rows: readonly ComparedItem[], most: number): Promise<ItemRow[]> => {
    const shared = rows.map(sharedWords)
    const heard = await termFrequencies(db, 'segments_vocab', segments, distinctValues(shared.flat()))
    const told = (words: string[]) => {
      const inLines = new Map([[0, 0]])
      for (const word of words) {
        const weight = rarity(heard.get(word))
        for (const at of places.get(word)!) inLines.set(at, (inLines.get(at) ?? 0) + weight)
      }
      return Math.max(...inLines.values())
    }
    const byWords = rows
      .map((row, i) => ({ row, told: told(shared[i]!) + timeTells(row) }))
      .sort((a, b) => b.told - a.told)
      .map(({ row }) => row)
    const aboutPresent = byWords.filter(({ owner_id, counterparty_id, subject_id, context_project_id }) =>
      [owner_id, counterparty_id, subject_id, context_project_id].some(isPresent),
    )
    const chosen = distinctValues([...aboutPresent.slice(0, (most * 5) / 6), ...byWords]).slice(0, most)
    return chosen.flatMap(({ id }) => getItemRow(db, id) ?? [])
  }
}
