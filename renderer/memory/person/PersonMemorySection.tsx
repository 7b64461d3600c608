/*
 * Lays out the page of one entity: header, note field, proposals, commitments, relations,
 * projects, timeline, facts, notes, history and possible duplicates. The data comes in as one
 * `detail`, and the sections change it through their own calls, so the only state here is the
 * proposal from the latest note and whether the delete dialog is open. Commitments have a list of
 * their own and are filtered out of the facts, so that none shows twice.
 */
import { Trash2 } from 'lucide-react'
import { useState } from 'react'
import { SELF_ID } from '../../../common/identity/vault-store.ts'
import type { MemoryProposal } from '../../../common/memory/proposals.ts'
import type { EntityDetail } from '../../../common/memory/views.ts'
import { Button } from '../../kit/Button.tsx'
import { useTranslate } from '../../texts/language.tsx'
import layout from '../display/layout.module.css'
import { MemorySection, SectionLabel } from '../display/Sections.tsx'
import { CommitmentList } from '../lists/CommitmentList.tsx'
import { MemoryItemList } from '../lists/MemoryItemList.tsx'
import { ProposalCard } from '../proposals/ProposalCard.tsx'
import { DuplicateCandidates } from './DuplicateCandidates.tsx'
import { DeleteContactDialog } from './deletion/DeleteContactDialog.tsx'
import { EntityHeader } from './EntityHeader.tsx'
import {
  ChangeHistory,
  EmploymentHistory,
  EntityNotes,
  EntityProjects,
  RelatedEntities,
} from './EntityLists.tsx'
import { EntityTimeline } from './EntityTimeline.tsx'
import { NoteComposer } from './NoteComposer.tsx'
import { RelationList } from './Relations.tsx'

/**
 * `name` and `detail.name` can differ. The header's title and the delete dialog use the one in
 * `detail`; the note field, the relations and the notes use `name`.
 */
interface PersonMemorySectionProps {
  detail: EntityDetail
  /** As the identity store has it. */
  name: string
  onOpenEntity: (entityId: string) => void
  /** The contact was deleted for good. */
  onRemoved: () => void
}

/** What the memory knows about one entity, and the ways to correct it. */
export function PersonMemorySection({ detail, name, onOpenEntity, onRemoved }: PersonMemorySectionProps) {
  const t = useTranslate()
  // The dialog is mounted only while this is true, so it starts afresh each time. The button that
  // sets it is missing for the user's own entry, which can't be removed here.
  const [deleting, setDeleting] = useState(false)
  // Set by `NoteComposer` after each saved note, with null when the note led to no proposal. Its
  // card is keyed by the proposal's id, so a second note gets a fresh card and doesn't inherit the
  // state of the first.
  const [fromNote, setFromNote] = useState<MemoryProposal | null>(null)
  const { id } = detail
  // The reload after a note can bring the same proposal back in `detail`. With p1 from the note
  // and p1 and p2 pending, only p2 is listed under the pending label, and p1 keeps its card above.
  // Without a proposal from a note, nothing is left out.
  const pending = detail.pendingProposals.filter(proposal => proposal.id !== fromNote?.id)
  return (
    <>
      <EntityHeader detail={detail} name={name} />
      <NoteComposer entityId={id} name={name} onProposal={setFromNote} />
      {fromNote && <ProposalCard key={fromNote.id} proposal={fromNote} />}
      {pending.length > 0 && <SectionLabel>{t('memory.person.pending')}</SectionLabel>}
      {pending.map(proposal => (
        <ProposalCard key={proposal.id} proposal={proposal} />
      ))}
      <MemorySection title={t('memory.person.commitments')}>
        <CommitmentList items={detail.commitments} origin="person" />
      </MemorySection>
      <MemorySection title={t('memory.person.relationships')}>
        <RelationList relations={detail.relations} entityId={id} name={name} />
      </MemorySection>
      <EmploymentHistory employment={detail.employment} onOpenEntity={onOpenEntity} />
      <EntityProjects projects={detail.projects} />
      <MemorySection title={t('memory.person.timeline')}>
        <EntityTimeline entityId={id} origin="person" />
      </MemorySection>
      <MemorySection title={t('memory.person.facts')}>
        <MemoryItemList items={detail.items.filter(({ kind }) => kind !== 'commitment')} origin="person" />
      </MemorySection>
      <RelatedEntities related={detail.related} onOpenEntity={onOpenEntity} />
      <EntityNotes notes={detail.notes} name={name} />
      <ChangeHistory history={detail.history} />
      <DuplicateCandidates entityId={id} candidates={detail.duplicateCandidates} />
      {id !== SELF_ID && (
        <div className={layout.buttons}>
          <Button type="button" variant="dangerSoft" size="sm" onClick={() => setDeleting(true)}>
            <Trash2 size={15} strokeWidth={1.75} aria-hidden />
            {t('memory.person.remove')}
          </Button>
        </div>
      )}
      {deleting && (
        <DeleteContactDialog
          entityId={id}
          name={detail.name}
          meetings={detail.meetings}
          onClose={() => setDeleting(false)}
          onDone={({ scope }) => {
            // Only a permanent deletion leaves nothing to show. After any other scope the page
            // stays, and closing the dialog is left to `onClose`.
            if (scope === 'permanent') onRemoved()
          }}
        />
      )}
    </>
  )
}
