/*
 * Picks the meetings that bear on a question, either by a local score or through a model that is
 * shown a numbered index and answers with numbers. The prompt and the parser depend on each other:
 * a number is a position in the list, so both need the same meetings in the same order.
 */
import { DAY_MS } from '../../common/clock.ts'
import { parseLlmList } from '../../common/language-model/model-json.ts'
import { distinctValues } from '../../common/values.ts'
import { newestFirst, type VaultMeetingSummary } from './meeting-summaries.ts'

const MEETING_INDEX_LIMIT = 200
/**
 * Also finds the month and day inside 2024-03-07, because a word boundary stands before "03" but
 * not inside the year.
 */
const DAY_PAIR = /\b(\d{1,2})[-/.](\d{1,2})\b/g

/** Ranks meetings by the question's words and dates, and a little by age. */
export function scoreMeetingRelevance(
  meetings: readonly VaultMeetingSummary[],
  question: string,
  limit = 5,
  now = Date.now(),
): VaultMeetingSummary[] {
  const words = distinctValues(question.toLowerCase().split(/[^\p{L}\p{N}]+/u)).filter(
    word => word.length > 2,
  )
  const days = question.match(DAY_PAIR)?.map(monthDayLabel) ?? []
  const score = ({ title, date, summary, speakers }: VaultMeetingSummary) => {
    const inTitle = title.toLowerCase()
    const inRest = [summary, ...speakers].join(' ').toLowerCase()
    // A word counts once for each meeting: 2 in the title, else 1 in the summary or speakers.
    // Parts of words match too, so "plan" is found in "planning".
    const forWords = words.reduce(
      (sum, word) => sum + (inTitle.includes(word) ? 2 : Number(inRest.includes(word))),
      0,
    )
    // A text without a date gives an empty label, which `days` never holds, so undated meetings
    // gain nothing here.
    const forDay = days.includes(monthDayLabel(date)) || days.includes(monthDayLabel(title)) ? 6 : 0
    const age = (now - Date.parse(date)) / DAY_MS
    // A meeting 60 days old gets 0.4 × 0.5 = 0.2, one of 120 days or more gets 0. An unreadable
    // date makes the age NaN, which `|| 0` turns into 0; NaN would upset the sorting.
    return forWords + forDay + 0.4 * (Math.max(0, 1 - age / 120) || 0)
  }
  // The later sort is stable, so meetings with equal scores stay newest first.
  return newestFirst(meetings)
    .map(meeting => ({ meeting, score: score(meeting) }))
    .sort((a, b) => b.score - a.score)
    .slice(0, limit)
    .map(({ meeting }) => meeting)
}

/** "3/7" for the first date in a text, or for its first pair of numbers; else empty. */
function monthDayLabel(text: string): string {
  const found = /\d{4}[-/.](\d{1,2})[-/.](\d{1,2})/.exec(text) ?? [...text.matchAll(DAY_PAIR)][0]
  return found ? `${Number(found[1])}/${Number(found[2])}` : ''
}

export function meetingSelectionPrompt(
  meetings: readonly VaultMeetingSummary[],
  question: string,
  limit: number,
): string {
  // Cut from the end, so the numbers shown remain valid positions in the full list.
  const index = meetings.slice(0, MEETING_INDEX_LIMIT).map(({ title, date, summary }, i) => {
    const about = summary ? `\n    ${summary.replace(/\s+/g, ' ').slice(0, 300)}` : ''
    return `[${i}] ${title || '(untitled)'} — ${date || 'n/a'}${about}`
  })
  return [
    "Select which meeting transcripts are needed to answer a question. Below is the index of ALL the user's meetings (id in brackets, title, date, summary).",
    index.join('\n') || '(no meetings)',
    `Question: ${question}`,
    `Return ONLY a JSON array of the bracketed numbers of the meetings most relevant to the question, most relevant first, at most ${limit}. Include a meeting that is named or clearly implied. Return [] when none is relevant. Example: [3, 0, 7]`,
  ].join('\n\n')
}

export function parseMeetingSelection<M>(reply: string, meetings: readonly M[], limit: number): M[] {
  // The reply [3, 0, 3] gives the meetings at 3 and 0 in the model's order; repeats go before the
  // cut, so they use up no place.
  return distinctValues(parseLlmList(reply).map(n => meetings[Number.parseInt(String(n), 10)])).slice(
    0,
    limit,
  )
}
