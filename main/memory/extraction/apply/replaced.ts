/*
 * Searches the wording of a new item for signs that it took the place of another value or answered
 * an open question. askWhatEnded gathers the statement and quotes, has takesPlaceOf and
 * questionsAnsweredBy judge them, and hands the hits to proposeEnd. The result is questions in
 * run.changes; no item is altered here. Since the signs are phrases and shared words, wording
 * outside the lists leads to no question.
 */
import { isSingleValuedPredicate } from '../../../../common/memory/predicates.ts'
import { numbersIn } from '../../../../common/memory/same-value.ts'
import { stemTokens } from '../../../../common/search/full-text.ts'
import { tokenOverlap } from '../../../../common/search/tokenize.ts'
import type { ItemRow } from '../../db/row-types.ts'
import { ProposalTexts } from '../../review/proposal-texts.ts'
import { evidenceForTarget, evidenceViews, wasHeardAfter } from '../../rows/evidence.ts'
import { proposedItemOf } from '../../rows/record-views.ts'
import { newChange } from '../../rows/waiting-changes.ts'
import { clausesOf, phraseList } from '../../rules/phrase-list.ts'
import { promiseTerms } from '../../rules/promise-terms.ts'
import { wasEndAsked } from './call-off.ts'
import { isUnsettledId } from './resolve-mention.ts'
import type { ApplyRun } from './run.ts'

/**
 * Entries are pieces of regular expressions. A gap such as .{1,60} lets up to 60 characters stand
 * between two parts, so "not Blom any more" fits; its comma has no space after it, unlike those
 * between entries.
 */
const REPLACES = phraseList(
  `replac(e|es|ed|ing), instead of, rather than, no longer, not? .{1,60} any ?more, (is|are) out, and not, not .{1,60} but
  (switch|change|move)(s|d|ed|ing)? (away )?(from|to), drop(s|ped|ping)?, ersetz(t|en), statt, nicht mehr, löst .{1,60} ab
  remplace(nt)?, au lieu de, reemplaza, en lugar de, ya no`,
  'に代わ, に代え, に変更, に変え, に切り替, ではなく, をやめ',
)
const SETTLED = phraseList(
  `solved, settled, resolved, decided, sorted( out)?, answered, agreed, (is|are) clear, found out, geklärt, gelöst, entschieden
  réglée?s?, résolue?s?, resuelt[oa]s?, risolt[oa]`,
  '解決, 決ま, 決定, 決め, 分かりました, わかりました',
)
/**
 * One of these in the same clause cancels a hit in SETTLED, as in "not decided yet". The backslash
 * is doubled because the template string uses up one.
 */
const POSTPONED = phraseList(
  `not, never, nothing, nobody, still, yet, later, \\w+n['’]t, next (week|month|time|meeting), discuss, look (at|into), talk about
  nicht, nichts, noch, später, kein(e|en)?, pas, encore, jamais, aún no, todavía`,
  'まだ, 未定, 未決, 次回, 検討, ません, ない, 後で',
)

/**
 * Numbers are added as words of their own, so that a former price has to be named by its figure as
 * well.
 */
const wordsOf = (text: string) => [...stemTokens(text), ...numbersIn(text).map(String)]

/**
 * Asks whether a value, of which there may be several, took the place of another by its own words, or answers an open
 * question. Whichever was read first, both stay until the user agrees: "Blom delivers instead" says neither of whom nor
 * for how long.
 */
export function askWhatEnded(run: ApplyRun, item: ItemRow): void {
  const { db, lang, names } = run
  const { kind, subject_id: subjectId, predicate } = item
  // A question answers nothing, and a subject that is still a mere name is left out.
  if (kind === 'open_question' || subjectId.startsWith('name:')) return
  const name = names.name(subjectId)
  const texts = textsOf(run, item)
  if (!isSingleValuedPredicate(predicate)) {
    // Leaving out rows of the same observed_at also keeps the item from being compared with
    // itself.
    const others = db.all<ItemRow>(
      `SELECT * FROM items WHERE subject_id = ? AND predicate = ? AND status = 'active' AND observed_at <> ?`,
      subjectId,
      predicate,
      item.observed_at,
    )
    for (const other of others) {
      const isLater = other.observed_at > item.observed_at
      // The later row is the new value, whichever was read first, and its own texts must tell of
      // the change. If an item of March is read after one of April, the April row supplies them.
      const [former, value] = isLater ? [item, other] : [other, item]
      if (takesPlaceOf(former.object_text, objectOf(value), isLater ? textsOf(run, other) : texts))
        proposeEnd(
          run,
          former,
          value,
          ProposalTexts.replaced(name, predicate, objectOf(former), objectOf(value), lang),
        )
    }
  }
  for (const question of questionsAnsweredBy(run, item, texts))
    proposeEnd(run, question, item, ProposalTexts.answered(question.statement, lang))
}

const objectOf = (row: ItemRow) => row.object_text ?? row.statement

const textsOf = ({ db }: ApplyRun, { id, statement }: ItemRow) => [
  statement,
  ...evidenceForTarget(db, 'item', id).map(({ quote }) => quote),
]

/**
 * For the former "Meyer" and the value "Blom", "Blom instead of Meyer" is a hit, as one replacing
 * text holds all the former words. If the value were "Blom and Meyer", the former words would all
 * be kept and nothing ended. The length test is needed because every() is true for an empty list.
 */
function takesPlaceOf(former: string | null, value: string, texts: readonly string[]): boolean {
  const replacing = texts.filter(text => REPLACES.test(text))
  if (replacing.length === 0) return false
  const words = wordsOf(former ?? '')
  const kept = wordsOf(value)
  return (
    words.length > 0 &&
    !words.every(word => kept.includes(word)) &&
    replacing.some(text => words.every(word => wordsOf(text).includes(word)))
  )
}

/**
 * Works clause by clause, so that a "not yet" elsewhere in the sentence doesn't undo what was
 * settled.
 */
function questionsAnsweredBy({ db, names }: ApplyRun, answer: ItemRow, texts: readonly string[]): ItemRow[] {
  const settled = texts
    .flatMap(clausesOf)
    .filter(clause => SETTLED.test(clause) && !POSTPONED.test(clause))
    .map(clause => promiseTerms(clause, []))
  if (settled.length === 0) return []
  // The project goes before the subject; a question fits if it has that id in either place and is
  // older than the answer.
  const about = answer.context_project_id ?? answer.subject_id
  const questions = db.all<ItemRow>(
    `SELECT * FROM items WHERE kind = 'open_question' AND status = 'active' AND observed_at < ?
     AND ? IN (subject_id, context_project_id)`,
    answer.observed_at,
    about,
  )
  return questions.filter(row => {
    // The name is taken out of the question's terms, since an answer about Blom need not repeat
    // it. A question with no terms left matches nothing.
    const asked = promiseTerms(objectOf(row), [names.name(about)])
    return asked.length > 0 && settled.some(terms => tokenOverlap(asked, terms) === 1)
  })
}

function proposeEnd(run: ApplyRun, former: ItemRow, by: ItemRow, summary: string): void {
  const { db, lang } = run
  const evidence = evidenceViews(db, evidenceForTarget(db, 'item', by.id))
  // Stays silent if this end was asked about before, or if the former item was heard again after
  // the new one.
  if (wasEndAsked(run, former.id, evidence) || wasHeardAfter(db, former.id, by.observed_at)) return
  run.changes.push(
    newChange({
      action: 'supersede_item',
      summary,
      reason: ProposalTexts.fromMeeting(by.observed_at, lang),
      consequential: true,
      ambiguous: isUnsettledId(by.subject_id),
      item: proposedItemOf(by),
      targetItemId: former.id,
      evidence,
    }),
  )
}
