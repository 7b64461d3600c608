import { ROLE_PREDICATES, relationTargetKind } from '../../../../common/memory/predicates.ts'
import type { ProposedRelation } from '../../../../common/memory/proposals.ts'
import type { EvidenceRef } from '../../../../common/memory/records.ts'
import { lastDayOf } from '../../../../common/memory/validity.ts'
import { dayOf } from '../../db/times.ts'
import { roleItem } from '../../rows/jobs.ts'
import { currentEmployment } from '../../rows/relations.ts'
import { soundsLikePastJob } from '../../rules/employment-tense.ts'
import { mayBeName } from '../../rules/plausible-names.ts'
import type { ExtractedRelation, ExtractionReply, VerifiedQuote } from '../reply/parse-reply.ts'
import { isBlockedSubject, isHearsayAboutUser } from './gates.ts'
import { applyItems } from './items.ts'
import { noteMentionedName, noteUnknownOrganisation } from './new-names.ts'
import { weighRelation } from './reconcile-relation.ts'
import { projectIdByName, resolveMention } from './resolve-mention.ts'
import { type ApplyRun, evidenceEntries, type Outcome } from './run.ts'

/** A relation that passed the gates. The ids may be placeholders. */
export interface RelationToWeigh {
  toId: string
  proposed: ProposedRelation
  ambiguous: boolean
  /** The quotes seem to say that it ended. */
  uncertain: boolean
  evidence: EvidenceRef[]
}

/** Takes one extracted relation through the gates; what passes is weighed against what is known. */
export function applyRelation(run: ApplyRun, relation: ExtractedRelation): Outcome {
  const { type, role } = relation
  const toKind = relationTargetKind(type)
  const from = resolveMention(run, relation.from, undefined, relation.evidence)
  const to = resolveMention(run, relation.to, toKind)
  if (!from || !to || from.id === to.id) return
  const evidence = evidenceEntries(run, relation.evidence)
  if (
    isBlockedSubject(run, from.id) ||
    isBlockedSubject(run, to.id) ||
    isHearsayAboutUser(run, from.id, evidence)
  )
    return 'skipped'
  const today = dayOf(run.observedAt)
  const told = relation.validTo === 'now' ? today : relation.validTo
  const validTo = told && told > today ? lastDayOf(told) : told
  if (run.meeting && [from, to].some(({ unknownName }) => unknownName && !mayBeName(unknownName)))
    return 'skipped'
  const quotes = evidence.map(({ quote }) => quote)
  const uncertain = type === 'works_at' && !validTo && soundsLikePastJob(quotes, relation.to)

  noteMentionedName(run, from, evidence, true)
  if (to.unknownName && toKind === 'org')
    noteUnknownOrganisation(run, to.unknownName, evidence, type === 'works_at')
  else noteMentionedName(run, to, evidence, true)
  run.result.touchedEntities.add(from.id).add(to.id)
  const proposed: ProposedRelation = {
    contextId: projectIdByName(run, relation.context),
    fromId: from.id,
    ...(to.id.startsWith('name:') ? { toId: null, toName: relation.to } : { toId: to.id }),
    toKind,
    type,
    role: role ?? undefined,
    validFrom: relation.validFrom === 'now' ? null : relation.validFrom,
    validTo,
  }
  const outcome = weighRelation(
    run,
    { toId: to.id, proposed, ambiguous: from.placeholder || to.placeholder, uncertain, evidence },
    relation,
  )
  if (type === 'works_at' && role && !validTo) applyRole(run, { ...relation, role }, from.id, to.id)
  return outcome
}

/**
 * A role is often told twice, with the job and as an item, and a promotion as the end of one job and the start of
 * another at the same company.
 */
export function jobsToldOnce(run: ApplyRun, { items, relations }: ExtractionReply): ExtractedRelation[] {
  const idOf = (name: string, evidence?: VerifiedQuote[]) =>
    resolveMention(run, name, undefined, evidence)?.id
  const haveRole = items
    .filter(({ predicate }) => ROLE_PREDICATES.includes(predicate))
    .map(({ subject, evidence }) => idOf(subject, evidence))
  const jobs = relations
    .filter(({ type }) => type === 'works_at')
    .map(job => ({ job, person: idOf(job.from, job.evidence), employer: idOf(job.to) }))
  return relations.flatMap(relation => {
    const own = jobs.find(({ job }) => job === relation)
    if (!own) return relation
    const isOther = ({ validTo }: ExtractedRelation) => Boolean(validTo) !== Boolean(relation.validTo)
    const other = jobs.find(
      ({ job, person, employer }) => person === own.person && employer === own.employer && isOther(job),
    )
    if (relation.validTo) return other ? [] : relation
    const role = haveRole.includes(own.person) ? null : relation.role
    return { ...relation, role, validFrom: relation.validFrom ?? other?.job.validTo ?? null }
  })
}

/** What somebody does in a job that is stored; in one that waits for the user, the role waits with it. */
function applyRole(
  run: ApplyRun,
  { from, to, role, known, validFrom, evidence }: ExtractedRelation & { role: string },
  personId: string,
  employerId: string,
): void {
  if (currentEmployment(run.db, personId)?.to_id !== employerId) return
  const current = roleItem(run.db, personId)
  const toldOn = current && dayOf(current.observed_at)
  const beganSince = validFrom && toldOn && validFrom >= toldOn.slice(0, validFrom.length)
  // in a meeting, other words for the known role are no other role unless the reply says so
  if (current && run.meeting && !known && !beganSince) return
  applyItems(run, [
    {
      ...{ kind: 'fact', epistemic: 'fact', subject: from, predicate: 'role', object: role },
      ...{ owner: null, counterparty: null, due: null, project: null, confidence: 0.75 },
      statement: `${from}: ${role} (${to})`,
      known,
      validFrom,
      evidence,
    },
  ])
}
