/*
 * Weighs one extracted relation against the stored ones of the same person and type, and writes
 * it, confirms an equal one or asks the user. weighRelation is the way in: reconcileRelation
 * chooses the action, and a confirmation is settled before the checks for relations that were
 * removed. What remains is stored by insertExtractedRelation or goes through askOnce, which joins
 * it to an equal question in run.changes or, for a meeting, among the stored changes. Names are
 * compared in normalised form, since a target may be known by name without having an id.
 */
import { nameWords, normalizeNameKey } from '../../../../common/identity/name-key.ts'
import { type ExistingRelation, reconcileRelation } from '../../../../common/identity/reconcile.ts'
import { relationKey } from '../../../../common/memory/keys.ts'
import type { ProposalChange, ProposedRelation } from '../../../../common/memory/proposals.ts'
import type { EvidenceRef, RelationStatus, RelationType } from '../../../../common/memory/records.ts'
import { isOver } from '../../../../common/memory/validity.ts'
import type { MemoryDb } from '../../db/memory-db.ts'
import type { RelationRow } from '../../db/row-types.ts'
import { gapsFilled } from '../../review/accept-relations.ts'
import { ProposalTexts } from '../../review/proposal-texts.ts'
import { addRelationEvidence } from '../../rows/add-evidence.ts'
import { entityNames } from '../../rows/entities.ts'
import { quotedId } from '../../rows/proposals.ts'
import {
  areOnOtherProjects,
  currentEmployment,
  getRelationRow,
  insertRelation,
  updateRelationRow,
} from '../../rows/relations.ts'
import { hasTombstone } from '../../rows/tombstones.ts'
import { editWaitingChanges, mergeEvidence, newChange } from '../../rows/waiting-changes.ts'
import { containsName, isLatinText } from '../../rules/name-in-text.ts'
import { idsOverTime, wasRemovedFromLine } from './gates.ts'
import type { RelationToWeigh } from './relations.ts'
import { type ApplyRun, auditRun, type Outcome, provenance, sourceLine } from './run.ts'

/** Writes the relation, adds its evidence to an equal one, or proposes it. */
export function weighRelation(
  run: ApplyRun,
  candidate: RelationToWeigh,
  written: { from: string; to: string },
): Outcome {
  const { db, observedAt, lang } = run
  const { toId, proposed, ambiguous, uncertain, evidence } = candidate
  const { fromId, type, validFrom, validTo } = proposed
  // Relations on other projects are taken out beforehand, so they are neither confirmed nor ended
  // by this one.
  const decision = reconcileRelation(
    { fromId, toId, type, validFrom, validTo, observedAt },
    existingRelations(db, fromId, type).filter(known => !areOnOtherProjects(known, proposed)),
  )
  if (decision.action === 'corroborate') {
    // models repeat the employer that the prompt told them about
    if (type === 'works_at' && !quotesNameSubject(run, toId, written.to, evidence)) return 'skipped'
    // The start comes from the decision and not from the told validFrom, so reconcileRelation
    // settles whether a gap may be filled.
    corroborate(run, getRelationRow(db, decision.targetId)!, candidate, decision.fillValidFrom)
    return 'corroborated'
  }
  const [fromIds, toIds] = [idsOverTime(run, fromId, written.from), idsOverTime(run, toId, written.to)]
  // Every id of one end is paired with every id of the other: two ids for the person and three for
  // the target give six keys. A single tombstone among them is enough to skip the relation.
  const keys = fromIds.flatMap(from => toIds.map(to => relationKey(from, type, to)))
  if (keys.some(key => hasTombstone(db, 'relation', key))) return 'skipped'
  const named = { kind: 'relation', predicate: type }
  // Here the two ends are tested separately, so a removal that concerns either one stops the
  // relation.
  if ([fromIds, toIds].some(ids => wasRemovedFromLine(run, named, ids, evidence))) return 'skipped'

  const [from, to] = [run.names.name(fromId), run.names.name(toId)]
  const summary = ProposalTexts.createRelation(from, type, null, to, lang)
  const propose = (text: string, reason: string) =>
    askOnce(run, {
      action: 'create_relation',
      summary: text,
      reason,
      ambiguous,
      relation: proposed,
      evidence,
    })
  if (decision.action === 'propose_end') {
    // An end is put to the user even when autoApply is on, and so is the relation that follows it.
    proposeEnd(run, getRelationRow(db, decision.targetId)!, decision.validTo, candidate)
    if (decision.alsoCreate) propose(summary, ProposalTexts.reasonConsequential(lang))
  } else if (decision.action === 'insert_history') {
    // The end date is the one from the decision, which may differ from the proposed one.
    const id = insertExtractedRelation(run, candidate, 'ended', decision.validTo)
    auditRun(run, { op: 'create_relation_history', targetType: 'relation', targetId: id, summary })
  } else if (decision.action === 'insert' && run.meeting && run.autoApply && !ambiguous && !uncertain) {
    const id = insertExtractedRelation(run, candidate, decision.status, validTo)
    auditRun(run, {
      op: 'create_relation',
      targetType: 'relation',
      targetId: id,
      summary,
      undo: { kind: 'delete_relation', payload: { id } },
    })
  } else {
    // Takes in what may not be written at once: anything from a note, without autoApply, with an
    // ambiguous end or with doubtful quotes. A relation that has an end is worded as a past one.
    propose(
      validTo ? ProposalTexts.createPastRelation(from, type, null, to, validTo, lang) : summary,
      sourceLine(run),
    )
  }
}

function existingRelations(db: MemoryDb, fromId: string, type: RelationType) {
  // The observedAt of a relation is the latest date among the meetings that gave evidence for it:
  // 10 January and 2 March give 2 March. The inner join leaves out evidence without a meeting.
  return db.all<ExistingRelation & { type: RelationType; contextId: string | null }>(
    `SELECT id, from_id AS fromId, to_id AS toId, type, context_id AS contextId, status, valid_from AS validFrom, valid_to AS validTo,
       (SELECT COALESCE(MAX(m.date), '') FROM evidence e JOIN meetings m ON m.id = e.meeting_id
        WHERE e.target_type = 'relation' AND e.target_id = r.id) AS observedAt
     FROM relations r WHERE from_id = ? AND type = ? AND status <> 'pending'`,
    fromId,
    type,
  )
}

/**
 * Tells whether a quote itself names the target, by the written name, the current one or another
 * stored for it. One matching quote is enough.
 */
function quotesNameSubject(
  { db, names }: ApplyRun,
  toId: string,
  written: string,
  evidence: EvidenceRef[],
): boolean {
  const known = [written, names.name(toId), ...entityNames(db, toId)]
  // People often shorten a name to its first word, but a short word would match by chance: "Blom
  // Logistics" also counts as "Blom" with four letters, while "Die Werkstatt" gains nothing from
  // "Die".
  const firstWords = known.map(name => nameWords(name)[0]!).filter(word => word.length >= 4)
  // A form in another script needs two characters, because a single one may occur in unrelated
  // words.
  const forms = [...known.map(normalizeNameKey), ...firstWords].filter(
    form => isLatinText(form) || form.length >= 2,
  )
  return evidence.some(({ quote }) => forms.some(form => containsName(normalizeNameKey(quote), form)))
}

function corroborate(
  { db }: ApplyRun,
  known: RelationRow,
  { proposed, evidence }: RelationToWeigh,
  validFrom: string | null,
): void {
  // Stands before the check for sticky, so that a relation the user has fixed still gains the
  // quotes while its fields stay as they are.
  addRelationEvidence(db, known.id, evidence)
  if (known.sticky) return
  // the role in the current job is an item
  const role = currentEmployment(db, known.from_id)?.id === known.id ? null : proposed.role
  // Role and validFrom come after the spread on purpose and replace the told values.
  updateRelationRow(db, known.id, gapsFilled(known, { ...proposed, role, validFrom }))
}

function proposeEnd(
  run: ApplyRun,
  ending: RelationRow,
  validTo: string,
  { proposed, ambiguous, evidence }: RelationToWeigh,
): void {
  const { id, from_id: fromId, to_id: toId, type, label } = ending
  const [from, to] = [run.names.name(fromId), run.names.name(toId)]
  // The change describes the stored relation, not the told one: ids and type come from the ending
  // row, and toName and role are cleared. Otherwise the name or role of a new employer would
  // appear in the question about the old one.
  askOnce(run, {
    action: 'end_relation',
    summary: ProposalTexts.endRelation(from, type, label, to, validTo, run.lang),
    reason: ProposalTexts.reasonConsequential(run.lang),
    ambiguous,
    relation: { ...proposed, fromId, toId, toName: undefined, role: undefined, type, validTo },
    targetRelationId: id,
    evidence,
  })
}

/**
 * Makes relation and evidence required, as askOnce reads both without a check.
 */
type RelationChange = Parameters<typeof newChange>[0] & {
  relation: ProposedRelation
  evidence: EvidenceRef[]
}

/** One question about a relation, however often it is told: the one that waits already takes what this one adds. */
function askOnce(run: ApplyRun, asked: RelationChange): void {
  const { relation } = asked
  // Compares by name, so a question that holds just a toName can meet a later one that has the id.
  const target = ({ toId, toName }: ProposedRelation) => normalizeNameKey(toName ?? run.names.name(toId))
  let waits = false
  // Returns a waiting change as it is, or united with the new one. As a side effect it sets waits,
  // which is why the check of waits has to come after both passes below.
  const unite = (waiting: ProposalChange): ProposalChange => {
    const known = waiting.relation
    // Two ends with different dates are the same question, but an end and a relation without one
    // are not.
    const isSame =
      waiting.action === asked.action &&
      known?.fromId === relation.fromId &&
      known.type === relation.type &&
      target(known) === target(relation) &&
      Boolean(known.validTo) === Boolean(relation.validTo) &&
      !areOnOtherProjects(known, relation)
    if (!isSame) return waiting
    waits = true
    // Dates are compared as text. The told role takes the place of the waiting one if no waiting
    // quote is dated after this run; otherwise it just fills a gap.
    const isLater = waiting.evidence.every(({ meetingDate }) => (meetingDate ?? '') <= run.observedAt)
    // the first end that was told, and the last role
    const { summary, relation: end } =
      (known.validTo ?? '') <= (relation.validTo ?? '') ? { ...waiting, relation: known } : asked
    // If an end of 31 March waits and 28 February is told, the asked change supplies both the date
    // and the summary, so the two agree. The start stays as it was unless it was missing, and the
    // quotes of both are kept.
    return {
      ...waiting,
      summary,
      relation: {
        ...known,
        validTo: end.validTo,
        validFrom: known.validFrom ?? relation.validFrom,
        // an end that names no project is that of all
        contextId:
          relation.validTo && !(known.contextId && relation.contextId)
            ? null
            : (known.contextId ?? relation.contextId),
        role: (isLater && relation.role) || known.role || relation.role,
      },
      evidence: mergeEvidence(waiting.evidence, asked.evidence),
    }
  }
  run.changes = run.changes.map(unite)
  // Stored questions are edited just for a meeting; a note unites with the changes of its own run
  // alone.
  if (run.meeting) editWaitingChanges(run.db, quotedId(relation.fromId), unite)
  if (!waits) run.changes.push(newChange({ ...asked, consequential: true }))
}

function insertExtractedRelation(
  run: ApplyRun,
  { toId, proposed, evidence }: RelationToWeigh,
  status: RelationStatus,
  validTo: string | null | undefined,
): string {
  // The candidate's toId overrides the proposed one, which applyRelation sets to null for a target
  // known by name. An 'ended' relation whose end still lies ahead is stored as active, with its
  // validTo.
  const { id } = insertRelation(run.db, {
    ...proposed,
    ...provenance(run),
    // the role in a current job is an item
    role: proposed.type === 'works_at' && status === 'active' ? null : proposed.role,
    toId,
    status: status === 'ended' && !isOver(validTo) ? 'active' : status,
    validTo,
    confidence: 0.75,
  })
  addRelationEvidence(run.db, id, evidence)
  run.result.appliedRelations.push(id)
  return id
}
