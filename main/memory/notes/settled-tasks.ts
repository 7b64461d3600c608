import type { MeetingActionItem } from '../../../common/memory/notes.ts'
import { deliveryScore, jaccardScore, promiseTerms, sharesStrongTerm } from '../rules/promise-terms.ts'
import { haveSameMarks } from '../rules/same-promise.ts'

/** Who and until when, which other tasks may share. */
const FIELD = /^(?:Owner|Due):/
/** "Book the hotel for the trip to Lisbon" differs from the flight in one word of four. */
const SAME_TASK = 0.8

/**
 * Which tasks of a meeting's summary are settled by now, as its notes show them. The two were written in different words
 * and may name different tasks: one and an action belong together when no other is as similar to either.
 */
export function settledTasks(tasks: readonly string[], actions: readonly MeetingActionItem[]): string[] {
  const wordingOf = (text: string, owner: string | null) => ({
    text,
    terms: promiseTerms(text, [owner ?? '']),
  })
  type Wording = ReturnType<typeof wordingOf>
  const likeness = (a: Wording, b: Wording) => {
    const isSame =
      deliveryScore(a.terms, b.terms) >= SAME_TASK &&
      sharesStrongTerm(a.terms, b.terms) &&
      haveSameMarks(a, b)
    return isSame ? jaccardScore(a.terms, b.terms) : 0
  }
  const scores = tasks.map(task => {
    const parts = task.split(' — ').filter(part => !FIELD.test(part))
    return actions.map(({ text, owner, item }) => {
      const own = wordingOf(parts.join(' '), owner)
      return Math.max(...[text, item?.statement ?? ''].map(each => likeness(own, wordingOf(each, owner))))
    })
  })
  const isSettled = ({ item }: MeetingActionItem) =>
    ['done', 'cancelled'].includes(item?.commitmentState ?? 'open')
  return tasks.filter((_, task) => {
    const best = Math.max(0, ...scores[task]!)
    const same = actions.filter((_, action) => scores[task]![action] === best)
    const isOnlyOne = scores.every(
      (others, other) =>
        other === task || others.every((score, a) => score < best || scores[task]![a] !== best),
    )
    return best > 0 && isOnlyOne && same.every(isSettled)
  })
}
