import { formatElapsed } from '../../common/clock.ts'
import type { MeetingChatContext } from '../../common/meeting-chat.ts'
import { defaultSpeakerLabel } from '../../common/speakers/speaker-labels.ts'
import { shownName } from '../speakers/shown-name.ts'
import type { Translate } from '../texts/language.tsx'

const MAX_TITLE_CHARS = 140

export function clipped(text: string, limit: number): string {
  return text.length > limit ? `${text.slice(0, limit)}…` : text
}

/** The transcript as its citations need it. It is read once, and only when a citation is shown. */
export interface CitableLines {
  /** The number of the line at the cited moment: after another transcription that is a new one. */
  numberNow: (line: number, startSec: number | null | undefined) => number
  title: (line: number) => string
}

export function citableLines(getContext: () => MeetingChatContext, t: Translate): CitableLines {
  let context: MeetingChatContext | undefined
  const read = () => {
    context ??= getContext()
    return context
  }
  return {
    numberNow(line, startSec) {
      const { utterances } = read()
      if (typeof startSec !== 'number' || utterances[line - 1]?.start === startSec) return line
      const distances = utterances.map(({ start }) => Math.abs(start - startSec))
      return distances.indexOf(distances.reduce((least, each) => Math.min(least, each), Infinity)) + 1
    },
    title(line) {
      const { utterances, speakers } = read()
      const said = utterances[line - 1]
      if (!said) return t('citations.line', { n: line })
      const speaker = speakers.find(({ id }) => id === said.speaker_id)
      const label = speaker?.label || defaultSpeakerLabel(said.speaker_id)
      return `[${formatElapsed(said.start)}] ${shownName(label)}: ${clipped(said.text, MAX_TITLE_CHARS)}`
    },
  }
}
