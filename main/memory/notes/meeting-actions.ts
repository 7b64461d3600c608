import type { MeetingActionItem } from '../../../common/memory/notes.ts'
import { readMetadata } from '../../library/meeting-folder.ts'
import type { RecordingService } from '../../library/recording-service.ts'

const MAX_MEETINGS = 60
const MAX_ITEMS = 200

/** What the notes of the newest meetings say must be done. */
export async function collectMeetingActions(
  library: Pick<RecordingService, 'getMeetingsList' | 'loadNotes'>,
  language: string,
): Promise<MeetingActionItem[]> {
  const meetings = (await library.getMeetingsList()).slice(0, MAX_MEETINGS)
  const actions = meetings.map(async ({ id: meetingId, title, date, folder_path }) => {
    const notes = await library.loadNotes(meetingId)
    if (!notes) return []
    const sections = (language !== notes.primary_language && notes.renderings?.[language]) || notes.sections
    const bullets = sections
      .flatMap(section => section.bullets)
      .filter(({ kind, text }) => kind === 'action' && text.trim())
    const hasOwners = bullets.some(({ ownerId }) => typeof ownerId === 'number')
    const speakers = hasOwners ? (await readMetadata(folder_path).catch(() => null))?.speakers : null
    return bullets.map(({ id, text, ownerId, owner }) => ({
      meetingId,
      meetingTitle: title,
      meetingDate: date,
      bulletId: id,
      text: text.trim(),
      owner: speakers?.find(speaker => speaker.id === ownerId)?.label || owner?.trim() || null,
    }))
  })
  // a meeting with damaged files is only left out
  return (await Promise.all(actions.map(items => items.catch(() => [])))).flat().slice(0, MAX_ITEMS)
}
