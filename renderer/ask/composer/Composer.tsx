/*
 * The field in which a question is written and sent. Text and caret live together in the question
 * draft, because the caret decides which mention the menu completes; typing, selecting and
 * inserting a mention therefore all write both. Keys go to the menu first and reach `send` only if
 * it leaves them. The parent can focus the field or fill it through the ref.
 */
import { ArrowUp } from 'lucide-react'
import { type Ref, type SyntheticEvent, useImperativeHandle, useMemo, useRef } from 'react'
import { flushSync } from 'react-dom'
import type { VaultStore } from '../../../common/identity/vault-store.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import { changeVault } from '../../contacts/change-vault.ts'
import { isComposing } from '../../kit/behaviour/composing.ts'
import { focusOnPress } from '../../kit/behaviour/focus.ts'
import { IconButton } from '../../kit/IconButton.tsx'
import layout from '../../kit/layout.module.css'
import type { Notify } from '../../kit/notice.ts'
import { ResearchNoteLine } from '../../memory/display/Badges.tsx'
import { ResearchToggle } from '../../research/ResearchToggle.tsx'
import { useTranslate } from '../../texts/language.tsx'
import styles from './Composer.module.css'
import { EntityMentionMenu, useMentionMenu } from './EntityMentionMenu.tsx'
import { type MentionCandidate, type MentionInsertion, mentionPeople } from './mentions.ts'
import { useQuestionDraft } from './question-draft.ts'

export interface ComposerHandle {
  focus: () => void
  put: (draft: MentionInsertion) => void
}

interface ComposerProps {
  ref: Ref<ComposerHandle>
  store: VaultStore | undefined
  busy: boolean
  researchOn: boolean
  onToggleResearch: () => void
  onAsk: (question: string) => void
  notify: Notify
}

export function Composer({ ref, store, busy, researchOn, onToggleResearch, onAsk, notify }: ComposerProps) {
  const t = useTranslate()
  const field = useRef<HTMLInputElement>(null)
  const [draft, setDraft] = useQuestionDraft()
  // Built again only when the store changes, not at each key typed.
  const people = useMemo(() => mentionPeople(store), [store])
  const menu = useMentionMenu(draft, people, mention)
  // Text of spaces alone can't be sent, nor anything while an answer is under way.
  const canSend = !busy && draft.text.trim() !== ''
  useImperativeHandle(ref, () => ({ focus: () => field.current?.focus(), put }))

  function put(next: MentionInsertion) {
    // the caret can only be placed once the field holds the text
    flushSync(() => setDraft(next))
    field.current?.focus()
    // Start and end are equal, so this places a caret and selects nothing. The focus comes first,
    // so that the user can type on from there.
    field.current?.setSelectionRange(next.caret, next.caret)
  }

  // Somebody known is inserted at once. A new person is saved first, and if that fails, the text
  // stays as typed and no notice claims a new contact. `draft` is the one from the render in which
  // the choice was made, while the field's value is the current one; comparing them shows whether
  // the user typed during the save.
  async function mention({ kind, name }: MentionCandidate, insertion: MentionInsertion) {
    if (kind === 'existing') return put(insertion)
    if (!(await changeVault(bridge()?.vault.applyEdit([{ op: 'upsertEntity', kind: 'person', name }]))))
      return
    // what was typed meanwhile must not be lost
    if (field.current?.value === draft.text) put(insertion)
    // Said even when the insertion was left out, since the person has been created either way.
    notify({ text: t('mention.created', { name }), shownMs: 5000 })
  }

  /** The Enter that sends fires this too, while the field still holds the sent text. */
  const takeCaret = ({ currentTarget: { selectionStart } }: SyntheticEvent<HTMLInputElement>) =>
    setDraft(({ text }) => ({ text, caret: selectionStart ?? 0 }))

  function send() {
    // Checked here as well, because Enter gets here without the button and its disabled state.
    if (!canSend) return
    onAsk(draft.text)
    // Emptied only after the text has been handed over; the caret goes back to 0 with it, so the
    // draft never points past its text.
    setDraft({ text: '', caret: 0 })
    // the button is disabled now, and a key that pressed it would lose its place
    field.current?.focus()
  }

  return (
    <>
      {researchOn && <ResearchNoteLine />}
      <div className={styles.box} data-research={researchOn} {...focusOnPress(field)}>
        <EntityMentionMenu menu={menu} />
        <input
          {...menu.fieldProps}
          ref={field}
          dir="auto"
          autoComplete="off"
          aria-label={t('vault.askBusiness')}
          placeholder={t(researchOn ? 'memory.research.placeholderOn' : 'vault.askBusiness')}
          value={draft.text}
          onChange={({ target: { value, selectionStart } }) =>
            setDraft({ text: value, caret: selectionStart ?? 0 })
          }
          onSelect={takeCaret}
          // while a word is converted, the caret stands before it
          onCompositionEnd={takeCaret}
          onKeyDown={event => {
            // The order matters. An Enter that confirms a converted word must neither choose nor
            // send, and an Enter that chooses a mention must not send the unfinished question.
            if (isComposing(event) || menu.takeKey(event)) return
            if (event.key === 'Enter' && !event.shiftKey) send()
          }}
        />
        <div className={`${layout.fields} ${layout.end}`}>
          <ResearchToggle on={researchOn} onToggle={onToggleResearch} />
          <IconButton
            icon={ArrowUp}
            variant="primary"
            label={t('vault.send')}
            disabled={!canSend}
            onClick={send}
          />
        </div>
      </div>
      <p className={`${layout.small} ${styles.hint}`}>{t('mention.hint')}</p>
    </>
  )
}
