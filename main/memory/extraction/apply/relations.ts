import { normalizeNameKey } from '../../../../common/identity/name-key.ts'
import { likePredicates, relationTargetKind } from '../../../../common/memory/predicates.ts'
import type { ProposedRelation } from '../../../../common/memory/proposals.ts'
import type { EvidenceRef } from '../../../../common/memory/records.ts'
import { isSameValue } from '../../../../common/memory/same-value.ts'
import { lastDayOf } from '../../../../common/memory/validity.ts'
import type { RelationRow } from '../../db/row-types.ts'
import { dayOf } from '../../db/times.ts'
import { evidenceForTarget } from '../../rows/evidence.ts'
import { currentJob } from '../../rows/jobs.ts'
import { soundsLikePastJob } from '../../rules/employment-tense.ts'
import { mayBeName } from '../../rules/plausible-names.ts'
import type { ExtractedRelation, ExtractionReply, VerifiedQuote } from '../reply/parse-reply.ts'
import { isBlockedSubject, isHearsayAboutUser } from './gates.ts'
import { applyItems } from './items.ts'
import { noteMentionedName, noteUnknownOrganisation, noteUnknownProject } from './new-names.ts'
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
  // nobody works at a project
  const isProject = type === 'member_of' && run.kinds.get(normalizeNameKey(relation.to)) === 'project'
  const toKind = isProject ? 'project' : relationTargetKind(type)
  // no firm that is called by the same family name
  const fromKind = type === 'works_at' || type === 'reports_to' ? 'person' : undefined
  const from = resolveMention(run, relation.from, fromKind, relation.evidence)
  const to = resolveMention(run, relation.to, relationTargetKind(type))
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
  if (
    run.meeting &&
    [from, to].some(
      ({ unknownName }) =>
        unknownName && !mayBeName(unknownName, run.kinds.get(normalizeNameKey(unknownName)) ?? 'person'),
    )
  )
    return 'skipped'
  const quotes = evidence.map(({ quote }) => quote)
  const uncertain = type === 'works_at' && !validTo && soundsLikePastJob(quotes, relation.to)

  noteMentionedName(run, from, evidence, true)
  if (to.unknownName && isProject) noteUnknownProject(run, to.unknownName, evidence)
  else if (to.unknownName && toKind === 'org')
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
 * A role is often told twice, with the job and as an item. A promotion is told as the end of one job and the start of
 * another at the same company; without another role there, the end is that of the job.
 */
export function jobsToldOnce(run: ApplyRun, { items, relations }: ExtractionReply): ExtractedRelation[] {
  const idOf = (name: string, evidence?: VerifiedQuote[]) =>
    resolveMention(run, name, undefined, evidence)?.id
  const haveRole = items
    .filter(({ predicate }) => likePredicates('role').includes(predicate))
    .map(({ subject, evidence }) => idOf(subject, evidence))
  const jobs = relations
    .filter(({ type }) => type === 'works_at')
    .map(job => ({ ...job, person: idOf(job.from, job.evidence), employer: idOf(job.to) }))
  const told = jobs.flatMap(job => {
    const { person, role, validFrom, validTo } = job
    const other = jobs.find(
      each =>
        each.person === person &&
        each.employer === job.employer &&
        Boolean(each.validTo) !== Boolean(validTo),
    )
    const isPromotion = other?.role && role && other.role !== role
    if (other && Boolean(validTo) === Boolean(isPromotion)) return []
    if (validTo) return { ...job, role: role ?? other?.role ?? null }
    const now = person ? currentJob(run.db, person) : null
    // as an item, it would only confirm the role at the former employer
    const isSameElsewhere =
      role && now?.role && now.employment?.to_id !== job.employer && isSameValue(now.role, role)
    return {
      ...job,
      role: haveRole.includes(person) && !isSameElsewhere ? null : role,
      validFrom: validFrom ?? other?.validTo ?? null,
    }
  })
  return [...relations.filter(({ type }) => type !== 'works_at'), ...told]
}

function isFirstToldHere({ db, meeting }: ApplyRun, job: RelationRow): boolean {
  const lines = evidenceForTarget(db, 'relation', job.id)
  return !job.sticky && lines.every(({ meeting_id }) => meeting_id === meeting?.id)
}

/** What somebody does in a job that is stored; in one that waits for the user, the role waits with it. */
function applyRole(
  run: ApplyRun,
  { from, to, role, known, validFrom, evidence }: ExtractedRelation & { role: string },
  personId: string,
  employerId: string,
): void {
  const { employment, roleToldAt } = currentJob(run.db, personId)
  if (employment?.to_id !== employerId) return
  const beganSince = validFrom && roleToldAt && validFrom >= roleToldAt.slice(0, validFrom.length)
  // in a meeting, other words for the known role are no other role, unless the reply says so or the job is new
  if (roleToldAt && run.meeting && !known && !beganSince && !isFirstToldHere(run, employment)) return
  applyItems(run, [
    {
      ...{ kind: 'fact', epistemic: 'fact', subject: from, predicate: 'role', object: role },
      ...{ owner: null, counterparty: null, due: null, project: null, confidence: 0.75 },
      statement: `${from}: ${role} (${to})`,
      known,
      validFrom,
      evidence,
      employerId,
    },
  ])
}
