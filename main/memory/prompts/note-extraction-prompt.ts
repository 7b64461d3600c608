/*
 * Builds the prompt that turns a note written by the user into the same kind of structured memory
 * as a meeting, sharing the reply template with it. The rules are constant; the user message adds
 * the day, the known names and the note as a single source line u1.
 */
import { comingDays, weekdayOf } from '../../../common/clock.ts'
import { dataBlock, dataGuardSentence } from '../../ai/data-block.ts'
import { replyTemplateLines } from './extraction-template.ts'

interface NotePromptInput {
  ownerName: string | null
  entityName: string | null
  entityId: string | null
  /**
   * The first 120 are offered, so the caller's order decides which names the model can recognise.
   */
  knownEntities: ReadonlyArray<{ id: string; name: string; kind: string }>
  noteText: string
  today: string
}

/**
 * Evidence always has u = 1, which matches the u1 put before the note below. The two must change
 * together.
 */
const SYSTEM = [
  'The user wrote a note to their personal business memory. Turn it into structured memory. The user is the author and is always "self".',
  dataGuardSentence,
  'The note is a statement the user chose to make: capture everything it clearly states, and nothing it does not state.',
  'A line that begins with "[ ]" is a task that is still to be done. One with "[x]" is done: it belongs to the completions and is no commitment.',
  'Relations: former roles and former client relationships get valid_to, with "now" when the note says it ended but gives no date. A current employer is works_at with no valid_to.',
  'Use the known names below when the note refers to someone already known. Never invent people or dates.',
  'Every item and relation needs an evidence entry with u = 1 and a VERBATIM quote of the words of the note that it comes from, at most 200 characters.',
  ...replyTemplateLines,
].join('\n')

export function buildNoteExtractionPrompt(input: NotePromptInput): { system: string; user: string } {
  const { ownerName, entityName, entityId } = input
  const known = input.knownEntities.slice(0, 120).map(({ id, name, kind }) => `- ${name} (${kind}; ${id})`)
  // Entries may be null or empty here, because falsy ones are filtered out before joining.
  const user = [
    `TODAY: ${input.today}`,
    `WEEKDAY: ${weekdayOf(input.today)}`,
    `COMING DAYS: ${comingDays(input.today)}`,
    ownerName && `THE USER: ${ownerName}`,
    entityName
      ? `THE NOTE IS ABOUT: ${entityName}${entityId ? ` (${entityId})` : ''}. Pronouns like he, she, they refer to this person.`
      : 'The note may mention several people.',
    'KNOWN PEOPLE, ORGANIZATIONS AND PROJECTS:',
    known.join('\n') || '(none)',
    'NOTE (line u1):',
    dataBlock('note', entityId ?? 'free', `u1 ${input.noteText.slice(0, 6_000)}`),
    'Extract now.',
  ]
  // Drops the user line when no name is set. It would also drop an empty string meant as a blank
  // line.
  return { system: SYSTEM, user: user.filter(Boolean).join('\n') }
}
