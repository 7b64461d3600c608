import { relationTargetKind } from '../../../../common/memory/predicates.ts'
import type { ProposedRelation } from '../../../../common/memory/proposals.ts'
import type { EvidenceRef } from '../../../../common/memory/records.ts'
import { lastDayOf } from '../../../../common/memory/validity.ts'
import { dayOf } from '../../db/times.ts'
import { soundsLikePastJob } from '../../rules/employment-tense.ts'
import { mayBeName } from '../../rules/plausible-names.ts'
import type { ExtractedRelation } from '../reply/parse-reply.ts'
import { isBlockedSubject, isHearsayAboutUser } from './gates.ts'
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
  return weighRelation(
    run,
    { toId: to.id, proposed, ambiguous: from.placeholder || to.placeholder, uncertain, evidence },
    relation,
  )
}
