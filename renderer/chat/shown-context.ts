import type { MeetingChatContext } from '../../common/meeting-chat.ts'
import { shownName } from '../speakers/shown-name.ts'

/** With the names that the screen shows, by which an answer is to call people. */
export function withShownNames(context: MeetingChatContext): MeetingChatContext {
  const speakers = context.speakers.map(speaker => ({ ...speaker, label: shownName(speaker.label) }))
  return { ...context, speakers }
}
