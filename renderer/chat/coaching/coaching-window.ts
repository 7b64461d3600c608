/*
 * Cuts a chat context down to its last lines and lists the questions asked shortly before them.
 * `coachingWindow` walks back from the newest line until a limit stops it. The number of kept
 * lines then tells `earlierQuestions` where its own walk back begins, so neither a listed question
 * nor its answer is also among the kept lines.
 */
import type { ContextLine, EarlierQuestion, MeetingChatContext } from '../../../common/meeting-chat.ts'

const COACHING_MAX_LINES = 16
const COACHING_MIN_LINES = 6
const COACHING_RECENT_SEC = 90
const COACHING_CHAR_BUDGET = 8000
const COACHING_MAX_QUESTIONS = 8
const COACHING_QUESTION_WINDOW_SEC = 900
const MAX_QUOTED_CHARS = 140
const MIN_QUESTION_CHARS = 8
const QUESTION_END_PATTERN = /[?？]$/

/** The last minute or two of a live meeting. With more, suggestions drift back to topics that are over. */
export function coachingWindow(context: MeetingChatContext): MeetingChatContext {
  const { utterances, duration_seconds } = context
  const kept: ContextLine[] = []
  let characters = 0
  for (const line of utterances.slice(-COACHING_MAX_LINES).reverse()) {
    characters += line.text.length
    // The newest line stays even when it alone is over the budget.
    if (kept.length > 0 && characters > COACHING_CHAR_BUDGET) break
    // Age counts only once six lines are kept: at 2000 seconds a line from 1900 is taken as the
    // fifth, but as the seventh it ends the walk.
    if (kept.length >= COACHING_MIN_LINES && line.start < duration_seconds - COACHING_RECENT_SEC) break
    kept.unshift(line)
  }
  const askedEarlier = earlierQuestions(utterances, utterances.length - kept.length, duration_seconds)
  return { ...context, utterances: kept, ...(kept.length > 0 && { askedEarlier }) }
}

/** The questions before line `end`, oldest first, so that none of them is suggested again. */
function earlierQuestions(lines: readonly ContextLine[], end: number, nowSec: number): EarlierQuestion[] {
  const questions: EarlierQuestion[] = []
  for (let i = end - 1; i >= 0 && questions.length < COACHING_MAX_QUESTIONS; i--) {
    const { speaker_id, start, text } = lines[i]!
    // Stopping instead of skipping relies on the lines being in order of time.
    if (nowSec - start > COACHING_QUESTION_WINDOW_SEC) break
    if (text.trim().length < MIN_QUESTION_CHARS || !QUESTION_END_PATTERN.test(text.trim())) continue
    // The first line by another speaker counts as the answer, whatever it says. If nobody else
    // spoke before the kept lines, the answer is null.
    const reply = lines.slice(i + 1, end).find(line => line.speaker_id !== speaker_id)
    questions.unshift({
      by: speaker_id,
      q: clipCoachingText(text),
      answer: reply ? { by: reply.speaker_id, text: clipCoachingText(reply.text) } : null,
    })
  }
  return questions
}

function clipCoachingText(text: string): string {
  const trimmed = text.trim()
  // The ellipsis counts towards the limit: 200 characters become 139 and the `…`.
  return trimmed.length > MAX_QUOTED_CHARS ? `${trimmed.slice(0, MAX_QUOTED_CHARS - 1)}…` : trimmed
}
