/*
 * Lays out everything below a contact's identity card, in a fixed order, from an identity store
 * that is always there and a memory detail that may be null. Sections that need the memory are
 * left out without a detail, while facts, meetings, note mentions and the graph remain. The one
 * piece of state shared between sections is the proposal that the note composer hands up: it is
 * shown right under the composer and kept out of the pending list on top. Deletion has its own
 * component at the end, which reports back through onRemoved once the contact is gone for good.
 */
import { Trash2 } from 'lucide-react'
import { useState } from 'react'
import { SELF_ID, type VaultStore } from '../../../common/identity/vault-store.ts'
import type { MemoryProposal } from '../../../common/memory/proposals.ts'
import type { EntityDetail } from '../../../common/memory/views.ts'
import { Button } from '../../kit/Button.tsx'
import layout from '../../kit/layout.module.css'
import { showToast } from '../../kit/toast.ts'
import { FoldedSection, MemorySection } from '../../memory/display/Sections.tsx'
import { CommitmentList } from '../../memory/lists/CommitmentList.tsx'
import { DeleteContactDialog } from '../../memory/person/deletion/DeleteContactDialog.tsx'
import { ChangeHistory, EntityNotes, EntityProjects } from '../../memory/person/EntityLists.tsx'
import { EntityTimeline } from '../../memory/person/EntityTimeline.tsx'
import { NoteComposer } from '../../memory/person/NoteComposer.tsx'
import { Employments, Relationships } from '../../memory/person/Relations.tsx'
import { PendingProposals } from '../../memory/proposals/PendingProposals.tsx'
import { ProposalCard } from '../../memory/proposals/ProposalCard.tsx'
import { NoteMentions } from '../../notes/NoteMentions.tsx'
import { useTranslate } from '../../texts/language.tsx'
import type { ContactInsights } from '../model/insights.ts'
import { DuplicateCandidates } from './DuplicateCandidates.tsx'
import { PersonConnectionsSection } from './PersonConnectionsSection.tsx'
import { PersonContextBox } from './PersonContextBox.tsx'
import { PersonEgoGraph } from './PersonEgoGraph.tsx'
import { PersonFactsSection } from './PersonFactsSection.tsx'
import { PersonMeetingsSection } from './PersonMeetingsSection.tsx'

interface PersonSectionsProps {
  store: VaultStore
  insights: ContactInsights
  /** What the memory knows. Without it the identity store alone is shown. */
  detail: EntityDetail | null
  /**
   * A null detail alone does not tell a failed query from a memory that is unavailable or knows
   * nothing. The context box appears only in the latter cases, when this is false.
   */
  memoryFailed: boolean
  /** The contact was deleted for good. */
  onRemoved: () => void
}

/** What waits for the user comes first, what is seldom read is folded, and the deletion stands last. */
export function PersonSections({ store, insights, detail, memoryFailed, onRemoved }: PersonSectionsProps) {
  const t = useTranslate()
  // The proposal last made from a note. It is held here because the fetched detail may not list it
  // yet, or may no longer do so.
  const [fromNote, setFromNote] = useState<MemoryProposal | null>(null)
  const { entity } = insights
  // The id of the entity that was found, not the one the page was opened with, so the sections
  // below also work for a merged contact.
  const { id, name } = entity
  const proposals = detail?.pendingProposals ?? []
  // Without this the noted proposal would show twice. With proposals a and b and a noted b, the
  // top list gets a alone and b goes under the composer. While fromNote is null, the comparison is
  // with undefined and the whole list passes.
  const pending = proposals.filter(proposal => proposal.id !== fromNote?.id)
  // The fetched copy wins over the held one, as it can carry a newer state. The held one keeps the
  // card in place when the list does not contain it.
  const noted = proposals.find(proposal => proposal.id === fromNote?.id) ?? fromNote
  return (
    <>
      <PendingProposals title={t('memory.person.pending')} proposals={pending} />
      {detail && <DuplicateCandidates entityId={id} candidates={detail.duplicateCandidates} />}
      <div className={layout.sheet}>
        {detail && (
          <MemorySection
            title={t('memory.person.summary')}
            empty={
              !detail.summary &&
              t(detail.isSummaryQueued ? 'memory.person.summaryQueued' : 'memory.person.summaryPending', {
                name,
              })
            }
          >
            {detail.summary && <p className={layout.prose}>{detail.summary}</p>}
          </MemorySection>
        )}
        {detail && (
          <MemorySection
            title={t('memory.person.commitments')}
            empty={detail.commitments.length === 0 && t('memory.person.commitmentsEmpty')}
          >
            {detail.commitments.length > 0 && <CommitmentList items={detail.commitments} />}
          </MemorySection>
        )}
        {detail && <NoteComposer entityId={id} name={name} onProposal={setFromNote} />}
        {noted && <ProposalCard key={noted.id} proposal={noted} />}
        {!detail && !memoryFailed && <PersonContextBox entity={entity} />}
        <PersonFactsSection insights={insights} items={detail?.items} />
        {detail && (
          <>
            <Relationships relations={detail.relations} entityId={id} name={name} />
            <Employments
              title={t(entity.kind === 'org' ? 'vault.people' : 'memory.person.workHistory')}
              relations={detail.relations}
              entityId={id}
            />
            <EntityProjects projects={detail.projects} />
          </>
        )}
        <PersonMeetingsSection store={store} insights={insights} />
        {detail && <EntityNotes notes={detail.notes} name={name} />}
        <NoteMentions entityId={id} except={detail?.notes} />
        <FoldedSection title={t('person.localGraphTitle')}>
          <PersonEgoGraph store={store} rootId={id} />
          <PersonConnectionsSection store={store} insights={insights} detail={detail} />
        </FoldedSection>
        {detail && (
          <FoldedSection title={t('memory.person.timeline')}>
            <EntityTimeline entityId={id} />
          </FoldedSection>
        )}
        {detail && <ChangeHistory changes={detail.changes} history={detail.history} />}
      </div>
      {detail && id !== SELF_ID && <Removal detail={detail} onRemoved={onRemoved} />}
    </>
  )
}

/**
 * Rendered only with a detail and not for SELF_ID, so the user's own entry gets no delete button.
 */
function Removal({ detail, onRemoved }: { detail: EntityDetail; onRemoved: () => void }) {
  const t = useTranslate()
  // The dialog is mounted only while this is true, so each opening starts it anew.
  const [deleting, setDeleting] = useState(false)
  return (
    <div className={layout.buttons}>
      <Button variant="dangerSoft" size="sm" onClick={() => setDeleting(true)}>
        <Trash2 size={15} strokeWidth={1.75} aria-hidden />
        {t('memory.person.remove')}
      </Button>
      {deleting && (
        <DeleteContactDialog
          entityId={detail.id}
          name={detail.name}
          meetings={detail.meetings}
          onClose={() => setDeleting(false)}
          onDone={({ scope }) => {
            // Any other scope leaves the contact's page in place, so there is neither a toast nor
            // a way back here.
            if (scope !== 'permanent') return
            // the dialog goes with the page
            showToast(t('memory.deletion.donePermanent', { name: detail.name }), 'success')
            // The contact no longer exists, so the page that shows it has to be left.
            onRemoved()
          }}
        />
      )}
    </div>
  )
}
