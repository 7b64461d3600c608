import { SELF_ID } from '../../../common/identity/vault-store.ts'
import type { MemoryProposal, ProposalChange } from '../../../common/memory/proposals.ts'
import type { ReadContext } from '../context/context.ts'
import type { ProposalRow } from '../db/row-types.ts'
import { findEntitiesByName, getEntityRow } from '../rows/entities.ts'
import { isUndecided, proposalView } from '../rows/proposals.ts'
import { scoreCandidates } from '../search/names/candidates.ts'
import { candidateEvidence, roleDisambiguator } from '../search/names/role-line.ts'
import { peopleCalled } from '../search/names/short-names.ts'

/** A question that waited shows whoever it may mean now, also who got the name since, by their present names and roles. */
export function proposalForReview(ctx: ReadContext, row: ProposalRow): MemoryProposal {
  const proposal = proposalView(row)
  return { ...proposal, changes: proposal.changes.map(change => withCurrentCandidates(ctx, change)) }
}

function withCurrentCandidates({ db, names }: ReadContext, change: ProposalChange): ProposalChange {
  if (!change.candidateIds || !isUndecided(change)) return change
  const { name = '', kind } = change.entity ?? {}
  const named = findEntitiesByName(db, name, kind)
  const namesakes = named.length > 0 ? named : peopleCalled(db, name)
  const candidateIds = [...new Set([...change.candidateIds, ...namesakes.map(({ id }) => id)])].filter(
    id => id !== SELF_ID && getEntityRow(db, id)?.archived === 0,
  )
  const candidates = candidateIds.flatMap(id => {
    const disambiguator = roleDisambiguator(db, id, names)
    return scoreCandidates([candidateEvidence(db, names, id, { disambiguator })])
  })
  return { ...change, candidateIds, candidates }
}
