/*
 * Lists proposals newest first and keeps the copy each card reports after a decision, so a card
 * survives when the loaded list no longer holds its proposal.
 */
import { useState } from 'react'
import type { MemoryProposal } from '../../../common/memory/proposals.ts'
import { SectionLabel } from '../display/Sections.tsx'
import { ProposalCard } from './ProposalCard.tsx'

interface PendingProposalsProps {
  title: string
  proposals: readonly MemoryProposal[]
}

/** A card that is reviewed stays until the user leaves, though its proposal waits no more. */
export function PendingProposals({ title, proposals }: PendingProposalsProps) {
  const [decided, setDecided] = useState<MemoryProposal[]>([])
  // A Map keeps the last entry per id, so a loaded proposal wins over a decided copy, and several
  // decisions on one card still give one.
  const shown = new Map([...decided, ...proposals].map(proposal => [proposal.id, proposal]))
  if (shown.size === 0) return null
  return (
    <>
      <SectionLabel>{title}</SectionLabel>
      {[...shown.values()]
        .sort((a, b) => b.createdAt.localeCompare(a.createdAt) || a.id.localeCompare(b.id))
        .map(proposal => (
          <ProposalCard
            key={proposal.id}
            proposal={proposal}
            onDecided={result => setDecided(all => [...all, result.proposal])}
          />
        ))}
    </>
  )
}
