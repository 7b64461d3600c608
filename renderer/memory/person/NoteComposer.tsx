/*
 * Lets the user write a note about an entity, or about themselves, and submits it for the memory
 * to read. The draft lives in kept state, the result of the last attempt in `outcome`. A proposal
 * that comes back goes to the parent through `onProposal`, which displays it, and the memory is
 * then reloaded.
 */
import { useState } from 'react'
import { SELF_ID } from '../../../common/identity/vault-store.ts'
import type { MemoryProposal } from '../../../common/memory/proposals.ts'
import { Button } from '../../kit/Button.tsx'
import { isComposing } from '../../kit/behaviour/composing.ts'
import { useBusy } from '../../kit/busy.ts'
import { textareaClass } from '../../kit/fields.ts'
import layout from '../../kit/layout.module.css'
import { Message } from '../../kit/Message.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { useKeptState } from '../../store/kept-state.ts'
import { useTranslate } from '../../texts/language.tsx'
import { MemoryApi } from '../client/api.ts'
import { reloadMemory } from '../client/query.ts'
import { MemorySection } from '../display/Sections.tsx'

interface NoteComposerProps {
  entityId: string
  name: string
  /** What the language model made of a saved note. */
  onProposal: (proposal: MemoryProposal | null) => void
}

export function NoteComposer({ entityId, name, onProposal }: NoteComposerProps) {
  const t = useTranslate()
  // The key holds the entity's id, so that a draft for one contact doesn't turn up under another.
  const [text, setText] = useKeptState(`note about ${entityId}`, '')
  // Stays null after a note that led to a proposal, since the proposal itself is the answer.
  // `plain` and `unread` both mean that the note was saved.
  const [outcome, setOutcome] = useState<'plain' | 'unread' | 'failed' | null>(null)
  const [busy, run] = useBusy()
  const canSubmit = !busy && text.trim() !== ''
  const isSelf = entityId === SELF_ID
  const title = isSelf ? t('vault.tellAboutYou') : t('memory.person.tellAbout', { name })

  const submit = async () => {
    setOutcome(null)
    const result = await run(MemoryApi.submitNote({ entityId, text: text.trim() }))
    // The draft is left in the field, so the user can submit it again.
    if (!result.success) return setOutcome('failed')
    // `text` is the draft as it was when submitting. If the kept draft has changed since, the
    // newer words stay.
    setText(now => (now === text ? '' : now))
    const { proposal, unread } = result.data
    setOutcome(proposal ? null : unread ? 'unread' : 'plain')
    // Also called with null, which takes away the proposal of an earlier note.
    onProposal(proposal)
    void reloadMemory()
  }
  return (
    <MemorySection title={title}>
      <textarea
        className={textareaClass}
        aria-label={title}
        placeholder={t(isSelf ? 'vault.welcome1' : 'memory.person.tellPlaceholder')}
        readOnly={busy}
        value={text}
        onChange={event => setText(event.target.value)}
        onKeyDown={event => {
          // Plain Enter stays a line break. The shortcut doesn't pass through the button, so it
          // has to check `canSubmit` itself, and an Enter that confirms an input method's
          // composition must not submit.
          if (event.key === 'Enter' && (event.metaKey || event.ctrlKey) && !isComposing(event) && canSubmit)
            void submit()
        }}
      />
      <div className={layout.buttons}>
        {outcome === 'failed' && (
          <p role="alert" className={layout.danger}>
            {t('memory.common.somethingWrong')}
          </p>
        )}
        <Button size="sm" disabled={!canSubmit} onClick={submit}>
          {busy && <Spinner />}
          {t(busy ? 'memory.person.reading' : 'memory.person.submit')}
        </Button>
      </div>
      {outcome === 'unread' && <Message>{t('memory.person.noteSavedUnread')}</Message>}
      {outcome === 'plain' && <Message>{t('memory.person.noteSavedPlain')}</Message>}
    </MemorySection>
  )
}
