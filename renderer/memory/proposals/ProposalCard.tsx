/*
 * Renders one proposal with its changes and sends the user's decisions, one change at a time or in
 * bulk. Both ways go through `decide`, which builds a request, sends it, shows the returned
 * proposal at once and reloads the memory. The card holds the ticks, the last answer and the last
 * failure, while the rows report choices back. When an answer carries an undo token, a toast
 * offers to take the decision back.
 */
import { useState } from 'react'
import type { IpcResult } from '../../../bridge/contract.ts'
import type { DecisionResult, MemoryProposal, ProposalChange } from '../../../common/memory/proposals.ts'
import { Button } from '../../kit/Button.tsx'
import { useBusy } from '../../kit/busy.ts'
import layout from '../../kit/layout.module.css'
import { Message } from '../../kit/Message.tsx'
import { showUndoToast } from '../../kit/toast.ts'
import { useTranslate } from '../../texts/language.tsx'
import { MemoryApi } from '../client/api.ts'
import { changeMemory, reloadMemory } from '../client/query.ts'
import { MemorySection, MutedNote } from '../display/Sections.tsx'
import { buildProposalDecisions, type ChangeChoice, isIdentityChange, isPending } from './decisions.ts'
import styles from './ProposalCard.module.css'
import { ProposalChangeRow } from './ProposalChangeRow.tsx'

interface ProposalCardProps {
  proposal: MemoryProposal
  onDecided?: (result: DecisionResult) => void
}

/** What the memory would like to save, for the user to accept, correct or reject. */
export function ProposalCard({ proposal: loaded, onDecided }: ProposalCardProps) {
  const t = useTranslate()
  // The proposal as the last decision returned it; null before that and again after an undo. With
  // three changes pending in the loaded copy and two here, this one is shown; once a reload also
  // brings two, the loaded copy takes over.
  const [decided, setDecided] = useState<MemoryProposal | null>(null)
  // what was loaded shows who may be meant now, unless it is from before the last decision
  const proposal = decided && countPending(decided) < countPending(loaded) ? decided : loaded
  const pending = proposal.changes.filter(isPending)
  // Holds just what the user ticked or unticked, by change id. An id with no entry gets its
  // default in `selected`, so changes that arrive with a reload need no setup.
  const [ticked, setTicked] = useState<Record<string, boolean>>({})
  const [busy, run] = useBusy()
  const [failure, setFailure] = useState<IpcResult<unknown> | null>(null)
  const [savedCount, setSavedCount] = useState(0)
  // `??` lets an explicit false stand. Untouched, a consequential change starts unticked and any
  // other ticked, so of two pending changes with one consequential, one is selected.
  const selected = pending.filter(({ changeId, consequential }) => ticked[changeId] ?? !consequential)

  const decide = async (changes: ProposalChange[], choice: ChangeChoice) => {
    const request = buildProposalDecisions(
      proposal,
      Object.fromEntries(changes.map(({ changeId }) => [changeId, choice])),
    )
    // The bulk accept leaves out identity changes and the builder drops decided ones, so there may
    // be nothing left to send.
    if (request.decisions.length === 0) return
    setFailure(null)
    const result = await run(MemoryApi.decideProposal(request))
    if (!result.success) {
      setFailure(result)
      // The reload may bring other candidates or decisions; the failure stays on show until the
      // next attempt.
      return void reloadMemory()
    }
    const { appliedItems, appliedRelations, createdEntityIds } = result.data
    setDecided(result.data.proposal)
    // Replaces the previous count, so the message speaks of the latest decision and not of a
    // running total.
    setSavedCount(appliedItems.length + appliedRelations.length + createdEntityIds.length)
    onDecided?.(result.data)
    void reloadMemory()
    const { undoToken } = result.data
    if (undoToken)
      showUndoToast(
        t('memory.changed.rejected', { what: changes.map(({ summary }) => summary).join(', ') }),
        () => takeBack(undoToken),
      )
  }
  const takeBack = async (undoToken: string) => {
    // Clearing `decided` brings the loaded copy back; after a failed undo the card stays as it is.
    if ((await changeMemory(MemoryApi.undo({ undoToken }))).success) setDecided(null)
  }

  return (
    <MemorySection
      className={styles.card}
      title={proposal.title || t('memory.proposals.title')}
      action={
        pending.length > 1 && (
          <div className={layout.buttons}>
            <Button
              variant="ghost"
              size="sm"
              disabled={busy}
              onClick={() => decide(pending, { action: 'reject' })}
            >
              {t('memory.proposals.rejectAll')}
            </Button>
            <Button
              size="sm"
              disabled={busy || selected.length === 0}
              onClick={() =>
                decide(
                  selected.filter(change => !isIdentityChange(change)),
                  { action: 'accept' },
                )
              }
            >
              {t('memory.proposals.acceptSelected')}
            </Button>
          </div>
        )
      }
    >
      {proposal.originalText && (
        <details className={layout.soft}>
          <summary>{t('memory.proposals.original')}</summary>
          <p className={layout.verbatim}>{proposal.originalText}</p>
        </details>
      )}
      <ul className={layout.list}>
        {proposal.changes.map(change => (
          <ProposalChangeRow
            key={change.changeId}
            change={change}
            selected={selected.includes(change)}
            busy={busy}
            onSelect={on => setTicked({ ...ticked, [change.changeId]: on })}
            onDecide={choice => decide([change], choice)}
          />
        ))}
      </ul>
      {pending.length === 0 && <MutedNote>{t('memory.proposals.allReviewed')}</MutedNote>}
      {savedCount > 0 && <Message>{t('memory.proposals.applied', { n: savedCount })}</Message>}
      {failure && (
        <Message kind="error">
          {t(isChoiceGone(failure) ? 'memory.proposals.choiceGone' : 'memory.common.somethingWrong')}
        </Message>
      )}
    </MemorySection>
  )
}

const countPending = ({ changes }: MemoryProposal) => changes.filter(isPending).length
const isChoiceGone = (result: IpcResult<unknown>) => !result.success && result.code === 'contact_gone'
