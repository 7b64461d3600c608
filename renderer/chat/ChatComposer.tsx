import { ArrowUp, Square } from 'lucide-react'
import type { Ref } from 'react'
import { isComposing } from '../kit/behaviour/composing.ts'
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
  fieldRef: Ref<HTMLTextAreaElement>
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
  const asking = thread.useState(state => state.requestId !== null)
  return (
    <div className={styles.composer}>
      {researchOn && <ResearchNoteLine />}
      <div className={styles.field}>
        <textarea
          ref={fieldRef}
          rows={1}
          value={input}
          aria-label={t('chat.placeholder')}
          placeholder={t(researchOn ? 'memory.research.placeholderOn' : 'chat.placeholder')}
          onChange={event => onInput(event.target.value)}
          onKeyDown={event => {
            if (event.key !== 'Enter' || event.shiftKey || isComposing(event)) return
            event.preventDefault()
            onAsk(input)
          }}
        />
        <ResearchToggle on={researchOn} onToggle={onToggleResearch} />
        {asking ? (
          <IconButton icon={Square} label={t('vault.noteMicStop')} onClick={() => stopAnswer(thread)} />
        ) : (
          <IconButton
            icon={ArrowUp}
            label={t('vault.send')}
            disabled={!input.trim()}
            onClick={() => onAsk(input)}
          />
        )}
      </div>
    </div>
  )
}
