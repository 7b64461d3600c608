/*
 * Builds the prompt texts that tell the meeting chat's model when to ask for a lookup, and a list
 * of earlier meetings by title. The common rules get one closing line, chosen by whether passages
 * are included. The marker is inserted from the module that also recognizes it in answers, so a
 * change of its spelling has to suit the pattern there.
 */
import { localDay } from '../clock.ts'
import { lookupMarker } from './lookup-marker.ts'

/** The part of the meeting chat's prompt that says when to ask for a lookup in earlier meetings. */
export const whereTheAnswerIsRules = [
  'WHERE THE ANSWER IS',
  "Decide first whether the answer is in THIS meeting's transcript, in the user's EARLIER meetings, or needs BOTH (now compared with before).",
  '- THIS meeting (what happens or was said in this call, what to say next, a summary of it): answer as usual.',
  `- EARLIER or BOTH, when this transcript lacks the full answer: write in a sentence or two what this meeting holds, say that you are looking into their past meetings, and end with a line containing only ${lookupMarker}. The app then reads their meetings in the background and adds the answer.`,
  '- A fact, figure, person or plan that this transcript does not cover is looked up in their meetings before any general knowledge. Never reply only that this meeting does not mention it, never say that an earlier meeting does not exist, and never ask for a transcript.',
  '- Never write the marker when this transcript answers the question in full.',
].join('\n')

/**
 * It says "above", so the [H#] passages have to come before it in the prompt.
 */
export const whereTheAnswerIsWithPassages = `${whereTheAnswerIsRules}\n- The [H#] passages above are short excerpts. Answer from them when they hold the full answer; when they stop short of what was asked, say what they hold and end with the ${lookupMarker} line.`

export const whereTheAnswerIsNoPassages = `${whereTheAnswerIsRules}\n- No passages from earlier meetings are included for this question.`

interface EarlierMeeting {
  title: string
  date: string
  people: readonly string[]
}

/**
 * The heading promises "newest first", but nothing is sorted here: the caller has to pass that
 * order. Without meetings there is no heading either.
 */
export function earlierMeetingsBlock(meetings: readonly EarlierMeeting[]): string {
  if (meetings.length === 0) return ''
  return [
    "THE USER'S EARLIER MEETINGS (newest first; only their titles are here, not what was said in them):",
    ...meetings.map(({ title, date, people }) => {
      // Of six people the first four are named, and nothing hints at the others.
      const company = people.length > 0 ? ` · with ${people.slice(0, 4).join(', ')}` : ''
      return `- ${localDay(date)} · ${title}${company}`
    }),
  ].join('\n')
}
