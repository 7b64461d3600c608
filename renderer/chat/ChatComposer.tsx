/*
 * Renders the question field with its research switch and one button that either sends or stops.
 * It keeps no text of its own: typing goes up through `onInput`, and Enter or the button hands the
 * current input to `onAsk`. Whether an answer is running is read from the thread.
 */
import { ArrowUp, Square } from 'lucide-react'
import type { RefObject } from 'react'
import { isComposing } from '../kit/behaviour/composing.ts'
import { focusOnPress } from '../kit/behaviour/focus.ts'
import { IconButton } from '../kit/IconButton.tsx'
import { ResearchNoteLine } from '../memory/display/Badges.tsx'
import type { ChatThread } from '../research/chat-thread.ts'
import { ResearchToggle } from '../research/ResearchToggle.tsx'
import { useTranslate } from '../texts/language.tsx'
import { stopAnswer } from './ask-chat.ts'
import styles from './MeetingChat.module.css'

interface ChatComposerProps {
  thread: ChatThread
  input: string
  onInput: (input: string) => void
  fieldRef: RefObject<HTMLTextAreaElement | null>
  researchOn: boolean
  onToggleResearch: () => void
  onAsk: (question: string) => void
}

export function ChatComposer({
  thread,
  input,
  onInput,
  fieldRef,
  researchOn,
  onToggleResearch,
  onAsk,
}: ChatComposerProps) {
  const t = useTranslate()
  // While a request runs the button stops it and stays enabled even with an empty field. Otherwise
  // a field of nothing but spaces disables it.
  const asking = thread.useState(state => state.requestId !== null)
  return (
    <div className={styles.composer}>
      {researchOn && <ResearchNoteLine />}
      <div className={styles.field} {...focusOnPress(fieldRef)}>
        <textarea
          ref={fieldRef}
          rows={1}
          value={input}
          aria-label={t('chat.placeholder')}
          placeholder={t(researchOn ? 'memory.research.placeholderOn' : 'chat.placeholder')}
          onChange={event => onInput(event.target.value)}
          onKeyDown={event => {
            // Shift+Enter is left to the field as a line break, and Enter while composing belongs
            // to the input method.
            if (event.key !== 'Enter' || event.shiftKey || isComposing(event)) return
            // The parent ignores a question while another runs and keeps the text, which would
            // otherwise gain a line break.
            event.preventDefault()
            onAsk(input)
          }}
        />
        <ResearchToggle on={researchOn} onToggle={onToggleResearch} />
        <IconButton
          icon={asking ? Square : ArrowUp}
          label={t(asking ? 'vault.noteMicStop' : 'vault.send')}
          disabled={!asking && !input.trim()}
          onClick={({ detail }) => {
            // the second half of a double click would stop what the first has asked
            if (detail === 2) return
            // A press by keyboard has a detail of 0 and a single click 1, so both get here.
            if (asking) stopAnswer(thread)
            else onAsk(input)
            // the button may be disabled next, and a key that pressed it would lose its place
            fieldRef.current?.focus()
          }}
        />
      </div>
    </div>
  )
}
