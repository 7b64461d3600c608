/*
 * Gathers the action bullets from meeting notes and pairs each with the commitment that memory
 * drew from the same transcript line. Notes and speaker names are read per meeting in parallel,
 * then cut to a total; one query fetches the commitments of the meetings left. The pairing runs in
 * short time slices, so that a long list doesn't hold up the process.
 */
import { sortCommitments } from '../../../common/memory/commitment-order.ts'
import type { MeetingActionItem } from '../../../common/memory/notes.ts'
import type { MemoryItem } from '../../../common/memory/records.ts'
import { tokenize, tokenOverlap } from '../../../common/search/tokenize.ts'
import { withUserAsMe } from '../../../common/speakers/speaker-labels.ts'
import { distinctValues } from '../../../common/values.ts'
import { readMetadata } from '../../library/meeting-folder.ts'
import type { RecordingService } from '../../library/recording-service.ts'
import type { MemoryContext, ReadContext } from '../context/context.ts'
import { ID_LIST, idList } from '../db/id-list.ts'
import type { ItemRow } from '../db/row-types.ts'
import { timeSlices } from '../db/time-slices.ts'
import { lineIdOf } from '../indexing/segments.ts'
import { itemView } from '../rows/record-views.ts'

const MAX_MEETINGS = 60
const MAX_ITEMS = 200
const SLICE_MS = 10

/** What the notes of the newest meetings, or of one, say must be done. */
export async function collectMeetingActions(
  ctx: MemoryContext,
  library: Pick<RecordingService, 'getMeetingsList' | 'loadNotes'>,
  wantedId?: string,
): Promise<MeetingActionItem[]> {
  const all = await library.getMeetingsList()
  const meetings = wantedId ? all.filter(({ id }) => id === wantedId) : all.slice(0, MAX_MEETINGS)
  const language = ctx.lang()
  const actions = meetings.map(async ({ id: meetingId, title, date, folder_path }) => {
    const notes = await library.loadNotes(meetingId)
    if (!notes) return []
    // A rendering in the user's language is preferred; without one the notes stay in their primary
    // language.
    const sections = (language !== notes.primary_language && notes.renderings?.[language]) || notes.sections
    const bullets = sections
      .flatMap(section => section.bullets)
      .filter(({ kind, text }) => kind === 'action' && text.trim())
    const hasOwners = bullets.some(({ ownerId }) => typeof ownerId === 'number')
    // The metadata is read only if some bullet names its owner by number. If that fails, the
    // owner's written name still serves.
    const metadata = hasOwners ? await readMetadata(folder_path).catch(() => null) : null
    // away from its transcript "Speaker 1" says nothing
    const speakers = metadata && withUserAsMe(metadata.speakers ?? [], metadata)
    return bullets.map(({ id, text, owner, ownerId, cite }) => ({
      meetingId,
      meetingTitle: title,
      meetingDate: date,
      bulletId: id,
      text: text.trim(),
      owner: speakers?.find(speaker => speaker.id === ownerId)?.label || owner?.trim() || null,
      line: cite ? lineIdOf({}, cite - 1) : null,
    }))
  })
  // a meeting with damaged files is only left out
  const shown = (await Promise.all(actions.map(items => items.catch(() => [])))).flat().slice(0, MAX_ITEMS)
  const promises = promisesIn(ctx, distinctValues(shown.map(({ meetingId }) => meetingId)))
  const nextSlice = timeSlices(ctx.db, SLICE_MS)
  const items: MeetingActionItem[] = []
  for (const { line, ...action } of shown) {
    await nextSlice()
    // A bullet without a line looks up a key ending in "null" and finds nothing: in SQL, joining
    // text with a NULL utterance gives NULL, not that word.
    const rows = promises.get(`${action.meetingId} ${line}`) ?? []
    items.push({ ...action, item: promiseOf(ctx.readCtx(), rows, action.text) })
  }
  return items
}

/** By meeting and line. */
function promisesIn({ db }: MemoryContext, meetingIds: string[]): Map<string, ItemRow[]> {
  // DISTINCT is needed since several pieces of evidence may tie one item to one line. CROSS JOIN
  // makes SQLite start from the evidence of these meetings instead of walking through all items.
  const said = db.all<ItemRow & { place: string }>(
    `SELECT DISTINCT e.meeting_id || ' ' || e.utterance_id AS place, items.*
     FROM evidence e CROSS JOIN items ON items.id = e.target_id
     WHERE e.meeting_id IN ${ID_LIST} AND e.target_type = 'item' AND kind = 'commitment' AND status != 'pending'`,
    idList(meetingIds),
  )
  return Map.groupBy(said, ({ place }) => place)
}

/** Of several in one line, the one in the most similar words, and of equals the most pressing. */
function promiseOf({ db, names }: ReadContext, rows: ItemRow[], text: string): MemoryItem | null {
  const words = tokenize(text)
  const likeness = ({ statement }: MemoryItem) => tokenOverlap(words, tokenize(statement))
  const promises = rows.map(row => itemView(db, row, names))
  // The second sort is stable, so equally similar promises keep the order of the first. A line's
  // only promise is taken even if it shares no word with the bullet; without any, the result is
  // null.
  return sortCommitments(promises).sort((a, b) => likeness(b) - likeness(a))[0] ?? null
}
