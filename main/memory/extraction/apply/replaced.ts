import { isSingleValuedPredicate } from '../../../../common/memory/predicates.ts'
import { numbersIn } from '../../../../common/memory/same-value.ts'
import { stemTokens } from '../../../../common/search/full-text.ts'
import { tokenOverlap } from '../../../../common/search/tokenize.ts'
import type { ItemRow } from '../../db/row-types.ts'
import { dayOf } from '../../db/times.ts'
import { evidenceForTarget } from '../../rows/evidence.ts'
import { updateItemRow } from '../../rows/items.ts'
import { clausesOf, phraseList } from '../../rules/phrase-list.ts'
import { promiseTerms } from '../../rules/promise-terms.ts'
import type { ItemCandidate } from './reconcile-item.ts'
import { type ApplyRun, auditRun } from './run.ts'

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
const POSTPONED = phraseList(
  `not, never, nothing, nobody, still, yet, later, \\w+n['’]t, next (week|month|time|meeting), discuss, look (at|into), talk about
  nicht, nichts, noch, später, kein(e|en)?, pas, encore, jamais, aún no, todavía`,
  'まだ, 未定, 未決, 次回, 検討, ません, ない, 後で',
)

const wordsOf = (text: string) => [...stemTokens(text), ...numbersIn(text).map(String)]

const mayHaveSeveral = ({ proposed }: ItemCandidate) =>
  proposed.kind !== 'commitment' && !isSingleValuedPredicate(proposed.predicate)

/** Of a predicate that may have several values, the one that this one takes the place of, by its own words. */
export function replacedItem(run: ApplyRun, candidate: ItemCandidate): ItemRow | undefined {
  const { statement, objectText } = candidate.proposed
  const texts = [statement, ...candidate.evidence.map(({ quote }) => quote)]
  if (!mayHaveSeveral(candidate) || !texts.some(text => REPLACES.test(text))) return
  return otherValues(run, candidate, '<').find(row =>
    takesPlaceOf(row.object_text, objectText ?? statement, texts),
  )
}

/** The same when the older meeting is read last. */
export function replacedSince(run: ApplyRun, candidate: ItemCandidate): ItemRow | undefined {
  if (!mayHaveSeveral(candidate)) return
  return otherValues(run, candidate, '>').find(row => {
    const quotes = evidenceForTarget(run.db, 'item', row.id).map(({ quote }) => quote)
    return takesPlaceOf(candidate.proposed.objectText, row.object_text ?? row.statement, [
      row.statement,
      ...quotes,
    ])
  })
}

function otherValues({ db, observedAt }: ApplyRun, candidate: ItemCandidate, when: '<' | '>'): ItemRow[] {
  return db.all<ItemRow>(
    `SELECT * FROM items WHERE subject_id = ? AND predicate = ? AND status = 'active' AND observed_at ${when} ?`,
    candidate.subjectId,
    candidate.proposed.predicate,
    observedAt,
  )
}

function takesPlaceOf(former: string | null | undefined, value: string, texts: readonly string[]): boolean {
  const words = wordsOf(former ?? '')
  const kept = wordsOf(value)
  return (
    words.length > 0 &&
    !words.every(word => kept.includes(word)) &&
    texts.some(text => REPLACES.test(text) && words.every(word => wordsOf(text).includes(word)))
  )
}

/** An open question is answered when a later meeting says that what it asks about is settled. */
export function endAnswered(run: ApplyRun, answer: ItemRow): void {
  const { db, now, names } = run
  const quotes = evidenceForTarget(db, 'item', answer.id).map(({ quote }) => quote)
  const settled = [answer.statement, ...quotes]
    .flatMap(clausesOf)
    .filter(clause => SETTLED.test(clause) && !POSTPONED.test(clause))
    .map(clause => promiseTerms(clause, []))
  if (answer.kind === 'open_question' || settled.length === 0) return
  const about = answer.context_project_id ?? answer.subject_id
  const questions = db.all<ItemRow>(
    `SELECT * FROM items WHERE kind = 'open_question' AND status = 'active' AND NOT sticky AND observed_at < ?
     AND ? IN (subject_id, context_project_id)`,
    answer.observed_at,
    about,
  )
  for (const row of questions) {
    const asked = promiseTerms(row.object_text ?? row.statement, [names.name(about)])
    if (asked.length === 0 || !settled.some(terms => tokenOverlap(asked, terms) === 1)) continue
    const validTo = dayOf(answer.observed_at)
    updateItemRow(db, row.id, { status: 'superseded', validTo, supersededBy: answer.id }, now)
    auditRun(run, {
      op: 'retract_outdated',
      targetType: 'item',
      targetId: row.id,
      summary: row.statement,
      before: { status: row.status },
      undo: { kind: 'restore_item', payload: { row } },
    })
  }
}
