import type { NotesBullet } from '../../../common/meeting.ts'
import { sortCommitments } from '../../../common/memory/commitment-order.ts'
import type { MeetingActionItem } from '../../../common/memory/notes.ts'
import type { MemoryItem } from '../../../common/memory/records.ts'
import { tokenize, tokenOverlap } from '../../../common/search/tokenize.ts'
import { readMetadata } from '../../library/meeting-folder.ts'
import type { RecordingService } from '../../library/recording-service.ts'
import type { MemoryContext, ReadContext } from '../context/context.ts'
import { lineIdOf } from '../indexing/segments.ts'
import { queryItemViews } from '../views/item-lists.ts'

const MAX_MEETINGS = 60
const MAX_ITEMS = 200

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
    const sections = (language !== notes.primary_language && notes.renderings?.[language]) || notes.sections
    const bullets = sections
      .flatMap(section => section.bullets)
      .filter(({ kind, text }) => kind === 'action' && text.trim())
    const hasOwners = bullets.some(({ ownerId }) => typeof ownerId === 'number')
    const speakers = hasOwners ? (await readMetadata(folder_path).catch(() => null))?.speakers : null
    const read = ctx.readCtx()
    return bullets.map(bullet => ({
      meetingId,
      meetingTitle: title,
      meetingDate: date,
      bulletId: bullet.id,
      text: bullet.text.trim(),
      owner: speakers?.find(speaker => speaker.id === bullet.ownerId)?.label || bullet.owner?.trim() || null,
      item: promiseOf(read, meetingId, bullet),
    }))
  })
  // a meeting with damaged files is only left out
  return (await Promise.all(actions.map(items => items.catch(() => [])))).flat().slice(0, MAX_ITEMS)
}

/** Of several in one line, the one in the most similar words, and of equals the most pressing. */
function promiseOf(ctx: ReadContext, meetingId: string, { cite, text }: NotesBullet): MemoryItem | null {
  if (!cite) return null
  const promises = queryItemViews(
    ctx,
    `SELECT * FROM items WHERE kind = 'commitment' AND status != 'pending' AND id IN (
       SELECT target_id FROM evidence WHERE target_type = 'item' AND meeting_id = ? AND utterance_id = ?)`,
    meetingId,
    lineIdOf({}, cite - 1),
  )
  const words = tokenize(text)
  const likeness = ({ statement }: MemoryItem) => tokenOverlap(words, tokenize(statement))
  return sortCommitments(promises).sort((a, b) => likeness(b) - likeness(a))[0] ?? null
}
