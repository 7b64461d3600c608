import { itemDedupeKey } from '../../../../common/memory/keys.ts'
import type { EvidenceRef } from '../../../../common/memory/records.ts'
import { distinctValues } from '../../../../common/values.ts'
import { addItemEvidence } from '../../rows/add-evidence.ts'
import { updateItemRow } from '../../rows/items.ts'
import type { ExtractedItem } from '../reply/reply.ts'
import { classifyEmploymentTense, EMPLOYMENT_PREDICATES } from '../rules/employment-tense.ts'
import { isStatusPhrase, NOT_RECEIVED_PATTERN, replaceSelfWord } from '../rules/statements.ts'
import { matchOpenCommitment } from './commitment-matching.ts'
import {
  idsOverTime,
  isBlockedSubject,
  isHearsayAboutUser,
  matchesDeletedMemory,
  wasCorrected,
  wasRejected,
} from './gates.ts'
import { noteMentionedName, noteUnknownProject } from './new-names.ts'
import { reconcileItem } from './reconcile-item.ts'
import {
  isUnsettledId,
  type MentionResolution,
  projectIdByName,
  realId,
  resolveMention,
} from './resolve-mention.ts'
import { type ApplyRun, evidenceEntries, type Outcome } from './run.ts'

/** Takes one extracted item through the gates; what passes is weighed against what is known. */
export function applyItem(run: ApplyRun, extracted: ExtractedItem): Outcome {
  const isCommitment = extracted.kind === 'commitment'
  const written = (isCommitment && extracted.owner) || extracted.subject
  const subject = resolveMention(run, written)
  if (!subject) return
  const item = interpret(extracted, subject.id, run.selfName)
  const counterparty = isCommitment ? resolveMention(run, item.counterparty) : null
  const evidence = evidenceEntries(run, item.evidence)
  if (
    [subject, counterparty].some(mention => mention && isBlockedSubject(run, mention.id)) ||
    matchesDeletedMemory(run, [item.statement, item.object], evidence) ||
    (!isCommitment && isHearsayAboutUser(run, subject.id, evidence))
  ) {
    return 'skipped'
  }

  const contextProjectId = projectIdByName(run, item.project)
  if (item.project && !contextProjectId) noteUnknownProject(run, item.project, evidence)
  if (run.meeting && addToOpenCommitment(run, item, subject, counterparty, evidence)) return 'corroborated'
  noteMentionedName(run, subject, evidence)
  noteMentionedName(run, counterparty, evidence, true)

  const keyFor = (id: string) => itemDedupeKey(id, item.predicate, item.object ?? item.statement)
  const keys = idsOverTime(run, subject.id, written).map(keyFor)
  if (keys.some(key => wasRejected(run.db, key, evidence) || wasCorrected(run.db, key, evidence)))
    return 'skipped'
  const proposed = {
    kind: item.kind,
    epistemic: item.epistemic,
    subjectId: subject.id.startsWith('name:') ? null : subject.id,
    subjectName: subject.ambiguous ? run.names.name(subject.id) : (subject.unknownName ?? undefined),
    predicate: item.predicate,
    statement: item.statement,
    objectText: item.object,
    contextProjectId,
    validFrom: item.validFrom === 'now' ? null : item.validFrom,
    ownerId: isCommitment && !isUnsettledId(subject.id) ? subject.id : null,
    counterpartyId: realId(counterparty),
    dueDate: dueDateOf(item),
    confidence: item.confidence,
  }
  run.result.touchedEntities.add(subject.id)
  if (contextProjectId) run.result.touchedProjects.add(contextProjectId)
  return reconcileItem(run, { subjectId: subject.id, proposed, dedupeKey: keyFor(subject.id), evidence })
}

/** Corrects what models often get wrong: "self" as a name, a status for a person, a past job as the current one. */
function interpret(item: ExtractedItem, subjectId: string, selfName: string | null): ExtractedItem {
  let { kind, predicate } = item
  const statement = replaceSelfWord(item.statement, selfName)
  if (/^(?:person|speaker|ambiguous):/.test(subjectId) || !isStatusPhrase(item.object ?? statement)) {
    if (kind === 'status') kind = 'fact'
    if (predicate === 'status') predicate = 'update'
  }
  if (EMPLOYMENT_PREDICATES.has(predicate)) {
    const spoken = classifyEmploymentTense(
      item.evidence.map(({ quote }) => quote),
      item.object,
    )
    const tense = spoken === 'unknown' ? classifyEmploymentTense([statement], item.object) : spoken
    if (tense === 'past') predicate = `former_${predicate}`
  }
  return { ...item, kind, predicate, statement }
}

const dueDateOf = ({ due }: ExtractedItem) => (due && /^\d{4}-\d\d/.test(due) ? due : null)

/** A promise that is chased or repeated is evidence for the one that is open, not a new item. */
function addToOpenCommitment(
  run: ApplyRun,
  item: ExtractedItem,
  subject: MentionResolution,
  counterparty: MentionResolution | null,
  evidence: EvidenceRef[],
): boolean {
  const text = `${item.statement} ${item.object ?? ''}`
  const chased =
    NOT_RECEIVED_PATTERN.test(item.statement) &&
    matchOpenCommitment(run, text, {
      mode: 'mention',
      ignoredNames: [run.names.name(subject.id), item.subject],
    })
  const open =
    chased ||
    (item.kind === 'commitment' &&
      matchOpenCommitment(run, text, {
        mode: 'commitment',
        ownerId: subject.id,
        counterpartyId: realId(counterparty),
        ignoredNames: distinctValues([item.counterparty, item.owner]),
      }))
  if (!open) return false
  addItemEvidence(run.db, open, evidence, run.now)
  const dueDate = dueDateOf(item)
  if (!chased && dueDate && !open.due_date) updateItemRow(run.db, open.id, { dueDate }, run.now)
  run.result.touchedEntities.add(open.subject_id)
  return true
}
