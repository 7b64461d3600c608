/*
 * Puts into words who a participant is and how the user knows them, in the language of the read
 * context. Relations and jobs are read from the database without those known only from excluded
 * meetings, and briefingTexts supplies the phrases. personIdentityLine covers the present, while
 * relationToUser covers the past as well and adds the moves between employers from
 * employerChanges.
 */
import { SELF_ID } from '../../../common/identity/vault-store.ts'
import { relationName } from '../../../common/memory/relation-names.ts'
import { isOver } from '../../../common/memory/validity.ts'
import type { ReadContext } from '../context/context.ts'
import type { RelationRow } from '../db/row-types.ts'
import { RELATION_NOT_EXCLUDED } from '../rows/evidence.ts'
import { currentJob } from '../rows/jobs.ts'
import { pendingEmployment } from '../rows/proposals.ts'
import { roleDisambiguator } from '../search/names/role-line.ts'
import { briefingTexts, monthLabel } from './briefing-texts.ts'

/** Who somebody is: where they work, and a newer employer that waits for review. */
export function personIdentityLine({ db, names, lang }: ReadContext, personId: string): string | null {
  const texts = briefingTexts[lang]
  const known = { skipExcluded: true }
  const { employment, role } = currentJob(db, personId, known)
  const pending = pendingEmployment(db, personId, known)
  const parts = [
    employment &&
      texts.employment(names.name(employment.to_id), role, monthLabel(employment.valid_from, lang)),
    pending &&
      texts.pending(
        texts.employment(
          names.name(pending.toId) || pending.toName || '',
          pending.role,
          monthLabel(pending.validFrom, lang),
        ),
      ),
  ]
  // Either part may be missing. With neither a job nor a pending employer the joined text is
  // empty, and the line falls back to whatever role sets this person apart, which may be null.
  return parts.filter(Boolean).join(texts.beforePending) || roleDisambiguator(db, personId, names)
}

/** How the user knows somebody, and how that and their employer changed over time. */
export function relationToUser(
  read: ReadContext,
  personId: string,
): { line: string | null; changes: string[] } {
  const { db, names, lang } = read
  const texts = briefingTexts[lang]
  // The relation may be stored in either direction, so both are matched. Those without a start
  // date are placed by when they were recorded.
  const relations = db.all<RelationRow>(
    `SELECT * FROM relations WHERE status <> 'pending' AND ((from_id = ?1 AND to_id = ?2) OR (from_id = ?2 AND to_id = ?1))
     AND ${RELATION_NOT_EXCLUDED} ORDER BY COALESCE(valid_from, created_at)`,
    personId,
    SELF_ID,
  )
  const pieces: string[] = []
  const changes: string[] = []
  for (const { label, type, status, context_id, valid_from, valid_to, to_id } of relations) {
    // Direction matters for reports_to: when it points at the user, this person is the user's
    // report and not their manager.
    const known = type === 'reports_to' && to_id === SELF_ID ? texts.directReport : texts.relations[type]
    const phrase = label || known || relationName(type, lang).toLowerCase()
    const period = { from: monthLabel(valid_from, lang), to: monthLabel(valid_to, lang) }
    // A relation can still be marked active after its end date has passed, so the date is checked
    // too.
    const hasEnded = status !== 'active' || isOver(valid_to)
    pieces.push(texts.relation(phrase, hasEnded, names.name(context_id), period))
    // One line for each relation: an end date wins over a start date, and a relation with neither
    // adds no change.
    if (period.to) changes.push(texts.until(phrase, period.to))
    else if (period.from) changes.push(texts.since(phrase, period.from))
  }
  return { line: pieces.join(' · ') || null, changes: [...changes, ...employerChanges(read, personId)] }
}

function employerChanges({ db, names, lang }: ReadContext, personId: string): string[] {
  const texts = briefingTexts[lang]
  // A job known only by its end is sorted by that date: one that ended in 2025-05 comes before one
  // that began in 2025-06.
  const jobs = db.all<RelationRow>(
    `SELECT * FROM relations WHERE from_id = ? AND type = 'works_at' AND status <> 'pending' AND ${RELATION_NOT_EXCLUDED}
     ORDER BY COALESCE(valid_from, valid_to, created_at)`,
    personId,
  )
  // A single employer is no change, and the identity line already covers a current one.
  if (jobs.length < 2) return []
  return jobs.map(({ to_id, valid_from, valid_to }) => {
    const place = texts.at(names.name(to_id))
    if (valid_to) return texts.until(place, monthLabel(valid_to, lang))
    return valid_from ? texts.since(place, monthLabel(valid_from, lang)) : texts.now(place)
  })
}
