/*
 * Builds the tooltip of a cited transcript line from its time, the speaker's shown name and the
 * clipped text. The function that `lineTitles` returns keeps the context of its first call, so
 * lines added later are unknown to it.
 */
import { formatElapsed } from '../../common/clock.ts'
import type { MeetingChatContext } from '../../common/meeting-chat.ts'
import { defaultSpeakerLabel } from '../../common/speakers/speaker-labels.ts'
import { shownName } from '../speakers/shown-name.ts'
import type { Translate } from '../texts/language.tsx'

const MAX_TITLE_CHARS = 140

/**
 * The ellipsis comes on top of the limit: with 140, a text of 200 characters becomes 141 long.
 */
export function clipped(text: string, limit: number): string {
  return text.length > limit ? `${text.slice(0, limit)}…` : text
}

/** The tooltips of line citations. The transcript is read once, and only when a citation is shown. */
export function lineTitles(getContext: () => MeetingChatContext, t: Translate): (line: number) => string {
  let context: MeetingChatContext | undefined
  return n => {
    context ??= getContext()
    // Citations count from 1. A number outside the transcript gets the general title.
    const line = context.utterances[n - 1]
    if (!line) return t('citations.line', { n })
    const speaker = context.speakers.find(({ id }) => id === line.speaker_id)
    const label = speaker?.label || defaultSpeakerLabel(line.speaker_id)
    return `[${formatElapsed(line.start)}] ${shownName(label, t)}: ${clipped(line.text, MAX_TITLE_CHARS)}`
  }
}
