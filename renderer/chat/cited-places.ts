import type { Citation, HistoryPassage } from '../../common/answers/citations.ts'
import type { MeetingChatContext } from '../../common/meeting-chat.ts'
import { citedLines, LINE_CITATION } from '../answers/cited-lines.ts'
import { passageCitation } from '../answers/passage-preview.ts'

/**
 * Where the lines and passages are that an answer cites. Its numbers and keys soon mean others: passages are numbered
 * anew for each question, and lines when the meeting is transcribed again.
 */
export function citedPlaces(
  answer: string,
  { meetingId = '', title, date, speakers, utterances }: MeetingChatContext,
  passages: readonly HistoryPassage[],
): Citation[] {
  // every second part names lines
  const lines = answer
    .split(LINE_CITATION)
    .flatMap((part, i) => (i % 2 ? citedLines(part).map(({ line }) => line) : []))
  return [
    ...passages.filter(({ key }) => answer.includes(`[${key}]`)).map(passageCitation),
    ...[...new Set(lines)].flatMap(line => {
      const said = utterances[line - 1]
      if (!said) return []
      return {
        key: String(line),
        meetingId,
        meetingTitle: title,
        meetingDate: date,
        utteranceId: null,
        startSec: said.start,
        speakerLabel: speakers.find(({ id }) => id === said.speaker_id)?.label ?? null,
        quote: said.text,
      }
    }),
  ]
}
