/*
 * Takes the items extracted from a meeting or note to their outcome: skipped, added as evidence to
 * a known row, or handed to `reconcileItem`. `applyItems` settles the subjects, drops what the
 * user rejected and pairs the rest with the earlier reading before `applyItem` checks each one.
 * Items held back as removed or deleted are collected in `run.notRead`. `keepFormerWords` depends
 * on that list, so it has to run after `applyItems`.
 */
import { normalizeNameKey } from '../../../../common/identity/name-key.ts'
import { itemDedupeKey } from '../../../../common/memory/keys.ts'
import type { EvidenceRef } from '../../../../common/memory/records.ts'
import { distinctValues } from '../../../../common/values.ts'
import type { ItemRow } from '../../db/row-types.ts'
import { addItemEvidence } from '../../rows/add-evidence.ts'
import { organisationCalled } from '../../rows/entities.ts'
import { getItemRow, restoreItemRow, updateItemRow } from '../../rows/items.ts'
import { EMPLOYMENT_PREDICATES, soundsLikePastJob } from '../../rules/employment-tense.ts'
import { partialDay, wordingOf } from '../../rules/same-promise.ts'
import { replaceSelfWord } from '../../rules/statements.ts'
import type { ExtractedItem } from '../reply/parse-reply.ts'
import { matchOpenCommitment, repeatCommitment } from './commitment-matching.ts'
import { type ReadItem, recogniseItems, storedFromLines, toldKey } from './earlier-reading.ts'
import {
  idsOverTime,
  isBlockedSubject,
  isHearsayAboutUser,
  matchesDeletedMemory,
  wasRejected,
  wasRemovedFromLine,
} from './gates.ts'
import { noteMentionedName, noteUnknownProject } from './new-names.ts'
import { reconcileItem } from './reconcile-item.ts'
import { type MentionResolution, projectIdByName, realId, resolveMention } from './resolve-mention.ts'
import { type ApplyRun, evidenceEntries, type Outcome, withFormerLines } from './run.ts'
import { knownItem } from './same-thing.ts'

/** An item whose subject is settled, before the gates. */
interface MentionedItem extends ReadItem {
  item: ExtractedItem
  subject: MentionResolution
  counterparty: MentionResolution | null
  /** What another meeting said of the same thing. */
  known: ItemRow | undefined
}

export function applyItems(run: ApplyRun, extracted: readonly ExtractedItem[]): Outcome[] {
  // Items whose subject can't be resolved drop out here without an outcome, so the result may be
  // shorter than the input.
  const mentioned = extracted.flatMap(item => mentionedItem(run, item) ?? [])
  // Rejected items leave before the pairing: each earlier row is given out once, and a rejected
  // item could take it from the one that it belongs to.
  const wanted = mentioned.filter(({ item, subjectIds }) => {
    const evidence = withFormerLines(run, evidenceEntries(run, item.evidence))
    return !dedupeKeys(item, subjectIds).some(key => wasRejected(run.db, key, evidence))
  })
  const recognised = recogniseItems(wanted, run.meeting?.earlier ?? [])
  return mentioned.map(each =>
    wanted.includes(each) ? applyItem(run, each, recognised.get(each)?.row) : 'skipped',
  )
}

function mentionedItem(run: ApplyRun, extracted: ExtractedItem): MentionedItem | null {
  const isCommitment = extracted.kind === 'commitment'
  // A promise belongs to its owner; the subject stands in when no owner is given.
  const written = (isCommitment && extracted.owner) || extracted.subject
  const subject = resolveMention(run, written, undefined, extracted.evidence)
  if (!subject) return null
  const item = interpret(extracted, subject.id, run.selfName)
  return {
    ...item,
    item,
    subject,
    known: knownItem(run, extracted, subject.id),
    subjectIds: idsOverTime(run, subject.id, written),
    counterparty: isCommitment ? resolveMention(run, item.counterparty) : null,
    dueDate: partialDay(item.due),
    names: [written, run.names.name(subject.id)],
    lines: item.evidence.map(({ utteranceId }) => utteranceId),
  }
}

/**
 * One key for each id that the subject had, so a rejection stored under a former id still matches.
 */
const dedupeKeys = ({ predicate, object, statement }: ExtractedItem, subjectIds: readonly string[]) =>
  subjectIds.map(id => itemDedupeKey(id, predicate, object ?? statement))

/** Takes one item through the gates; what passes is weighed against what is known. `earlier`: the same, as it was read before. */
function applyItem(
  run: ApplyRun,
  { item, subject, subjectIds, lines, counterparty, known }: MentionedItem,
  earlier: ItemRow | undefined,
): Outcome {
  const isCommitment = item.kind === 'commitment'
  const evidence = evidenceEntries(run, item.evidence)
  // A blocked counterparty is enough to skip a promise. Promises are exempt from the hearsay rule,
  // so one that others say the user made can pass. Nothing is added to `notRead` here, so these
  // items don't lead `keepFormerWords` to restore anything.
  if (
    [subject, counterparty].some(mention => mention && isBlockedSubject(run, mention.id)) ||
    (!isCommitment && isHearsayAboutUser(run, subject.id, evidence))
  ) {
    return 'skipped'
  }
  const value = item.object ?? item.statement
  // An item paired with an earlier row isn't tested against what was removed from its lines, but
  // deleted memories hold it back even then.
  if (
    matchesDeletedMemory(run, [item.statement, item.object], evidence) ||
    (!earlier && wasRemovedFromLine(run, { ...item, value }, subjectIds, withFormerLines(run, evidence)))
  ) {
    run.notRead.push({ subjectIds, lines })
    return 'skipped'
  }

  const contextProjectId = projectIdByName(run, item.project)
  if (item.project && !contextProjectId) noteUnknownProject(run, item.project, evidence)
  // Read afresh, since the row may be gone from the database by now. In that case the item goes on
  // as a proposal, with `earlier` passed along.
  const kept = earlier && getItemRow(run.db, earlier.id)
  if (kept) {
    // stated, confirmed or ended by the user, or known from other meetings too
    noteMentionedName(run, subject, evidence)
    // A retracted row stays as it is, and the item isn't stored anew beside it.
    if (kept.status === 'retracted') return 'skipped'
    addItemEvidence(run.db, kept, evidence)
    // Evidence is added in any case, but a sticky or ended row keeps its wording.
    if (!kept.sticky && kept.status === 'active') rewordItem(run, kept, item)
    run.result.touchedEntities.add(kept.subject_id)
    return 'corroborated'
  }
  // Runs before any proposal is built, so a repeated promise makes no second item. Notes skip this
  // step.
  if (run.meeting && isCommitment && addToOpenCommitment(run, item, subject, counterparty, evidence))
    return 'corroborated'
  noteMentionedName(run, subject, evidence)
  noteMentionedName(run, counterparty, evidence, true)

  // A subject known only by name gets a null `subjectId` and is carried by `subjectName`.
  const proposed = {
    kind: item.kind,
    epistemic: item.epistemic,
    subjectId: subject.id.startsWith('name:') ? null : subject.id,
    subjectName: subject.ambiguous?.name ?? subject.unknownName ?? undefined,
    subjectKind: run.kinds.get(normalizeNameKey(subject.unknownName ?? '')),
    predicate: item.predicate,
    statement: item.statement,
    objectText: item.object,
    contextProjectId,
    contextOrgId: item.employerId,
    validFrom: item.validFrom === 'now' ? null : item.validFrom,
    // a name that is only a name yet follows its contact
    ownerId: isCommitment ? subject.id : null,
    counterpartyId: counterparty?.id ?? null,
    dueDate: partialDay(item.due),
    confidence: item.confidence,
  }
  run.result.touchedEntities.add(subject.id)
  if (contextProjectId) run.result.touchedProjects.add(contextProjectId)
  const [dedupeKey = ''] = dedupeKeys(item, [subject.id])
  // A job that the quotes put in the past is marked uncertain.
  return reconcileItem(run, {
    earlier,
    subjectId: subject.id,
    known,
    proposed,
    dedupeKey,
    evidence,
    uncertain:
      EMPLOYMENT_PREDICATES.has(item.predicate) &&
      soundsLikePastJob(
        evidence.map(({ quote }) => quote),
        item.object,
      ),
  })
}

/** What was taken for something removed may be what else its line said: that stays as it was read before. */
export function keepFormerWords({ db, meeting, notRead }: ApplyRun): void {
  if (!meeting || notRead.length === 0) return
  const relations = storedFromLines(db, meeting.id, 'relation')
  for (const { row, lines, evidence } of meeting.earlier) {
    const isMeant = notRead.some(
      entry => entry.subjectIds.includes(row.subject_id) && entry.lines.some(line => lines.has(line)),
    )
    // Restores a row only if it shares a subject and a line with something held back, is gone from
    // the database, and isn't told by a relation from the same line. An employer now stored as a
    // `works_at` relation would otherwise be there twice.
    if (
      isMeant &&
      !getItemRow(db, row.id) &&
      ![...lines].some(line => relations.includes(toldKey(line, row.predicate)))
    )
      restoreItemRow(db, row, evidence)
  }
}

/** A speaker who has a name by now is no longer "Speaker 2" in the statement. */
function rewordItem({ db }: ApplyRun, row: ItemRow, { statement, object }: ExtractedItem): void {
  if (statement === row.statement) return
  // The key is made from the wording, so it has to change along with it.
  const dedupeKey = itemDedupeKey(row.subject_id, row.predicate, object ?? statement)
  updateItemRow(db, row.id, { statement, objectText: object, dedupeKey })
}

/** Corrects what models often get wrong: "self" as a name, a status for a person. */
function interpret(item: ExtractedItem, subjectId: string, selfName: string | null): ExtractedItem {
  // For a person, speaker or ambiguous name, kind "status" becomes "fact" and predicate "status"
  // becomes "update". Other subjects, such as projects, keep theirs.
  let { kind, predicate } = item
  const statement = replaceSelfWord(item.statement, selfName)
  if (/^(?:person|speaker|ambiguous):/.test(subjectId)) {
    if (kind === 'status') kind = 'fact'
    if (predicate === 'status') predicate = 'update'
  }
  return { ...item, kind, predicate, statement }
}

/** A promise that is repeated is evidence for the one that is open, not a new item. */
function addToOpenCommitment(
  run: ApplyRun,
  item: ExtractedItem,
  subject: MentionResolution,
  counterparty: MentionResolution | null,
  evidence: EvidenceRef[],
): boolean {
  const dueDate = partialDay(item.due)
  const { statement } = item
  const said = { statement, text: wordingOf(statement, item.object), dueDate, evidence }
  // a project that is new here is none of the known ones, but "Harbor" may be short for one
  const isNewProject =
    run.newProjects.has(normalizeNameKey(item.project ?? '')) && !organisationCalled(run.db, item.project!)
  const open = matchOpenCommitment(run, said, {
    mode: 'commitment',
    ownerId: subject.id,
    counterpartyId: realId(counterparty),
    calledId: counterparty?.id,
    contextProjectId: projectIdByName(run, item.project) ?? (isNewProject ? `project:${item.project}` : null),
    ignoredNames: distinctValues([item.counterparty, item.owner]),
  })
  if (!open) return false
  // The open promise keeps its own due date: if it says Friday and the repetition Monday, null is
  // passed. The new date only fills a gap.
  repeatCommitment(run, open, evidence, open.due_date ? null : dueDate)
  return true
}
