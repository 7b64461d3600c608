/*
 * Lays out a chat's turns above its input field and decides when a question may be asked. It holds
 * only the typed text: turns come in as a prop, and questions leave through `onAsk`. How an answer
 * looks is up to the `children` function. One pending turn makes the whole conversation busy,
 * which swaps the send button for stop, blocks `send` and withholds `askAgain`.
 */
import { Fragment, type ReactNode, useEffect, useRef, useState } from 'react'
import { sayAnswer } from '../../answers/say-answer.ts'
import { Button } from '../../kit/Button.tsx'
import { isComposing } from '../../kit/behaviour/composing.ts'
import { ChatLog, ChatQuestion, ThinkingDots } from '../../kit/ChatLog.tsx'
import { inputClass } from '../../kit/fields.ts'
import layout from '../../kit/layout.module.css'
import { Message } from '../../kit/Message.tsx'
import { useTranslate } from '../../texts/language.tsx'
import type { ChatTurn } from '../chat-turns.ts'
import styles from './chat.module.css'

interface ConversationProps {
  turns: readonly ChatTurn[]
  /** Shown until the first question. */
  empty: ReactNode
  placeholder: string
  sendLabel?: string
  takesFocus?: boolean
  onAsk: (question: string, after?: ChatTurn[]) => void
  onStop: () => void
  /** The answer; `askAgain` asks its question as if it hadn't been asked, once no other answer runs. */
  children: (turn: ChatTurn, askAgain: (() => void) | undefined) => ReactNode
}

/** The turns of any company chat, kept at their end, above the field for the next question. */
export function Conversation(props: ConversationProps) {
  const { turns, empty, placeholder, sendLabel, takesFocus, onAsk, onStop, children } = props
  const t = useTranslate()
  const [typed, setTyped] = useState('')
  const busy = turns.some(({ pending }) => pending)
  const last = turns.at(-1)
  // Remembers `busy` from the previous effect, so an answer that has just ended can be told from
  // one that was complete on mount. It is a ref because changing it must not render again.
  const wasBusy = useRef(busy)
  // While text streams in, `last` changes but `busy` stays true, so nothing is said until the end.
  // An empty `used` list still counts as present.
  useEffect(() => {
    // one that was stopped tells no sources
    if (wasBusy.current && !busy && last?.used) sayAnswer(last.content)
    wasBusy.current = busy
  }, [busy, last])

  // Checks `busy` itself because Enter gets here without the button. The typed text then stays in
  // the field for later.
  const send = () => {
    if (busy || !typed.trim()) return
    setTyped('')
    onAsk(typed.trim())
  }
  // Asking the second of three questions again passes `turns.slice(0, 1)`, so the second and third
  // turns make way for the new one. Turns are added or cut off at the end, which is why the index
  // can serve as key.
  return (
    <div className={styles.conversation}>
      <ChatLog turns={turns}>
        {turns.length === 0 && empty}
        {turns.map((turn, index) => (
          <Fragment key={index}>
            <ChatQuestion text={turn.question} />
            <div className={layout.stack} style={{ gap: 8 }}>
              {children(turn, busy ? undefined : () => onAsk(turn.question, turns.slice(0, index)))}
            </div>
          </Fragment>
        ))}
      </ChatLog>
      <div className={layout.fields}>
        <input
          // biome-ignore lint/a11y/noAutofocus: asking is all that the company's chat tab is for
          autoFocus={takesFocus}
          className={inputClass}
          placeholder={placeholder}
          aria-label={placeholder}
          value={typed}
          onChange={event => setTyped(event.target.value)}
          onKeyDown={event => {
            // Enter also confirms a word in an input method, and that must not send the question.
            if (event.key === 'Enter' && !isComposing(event)) send()
          }}
        />
        {busy ? (
          <Button variant="secondary" onClick={onStop}>
            {t('company.chat.stop')}
          </Button>
        ) : (
          <Button disabled={!typed.trim()} onClick={send}>
            {sendLabel ?? t('company.chat.send')}
          </Button>
        )}
      </div>
    </div>
  )
}

export function Welcome({
  title,
  lines,
  starters,
  onAsk,
}: {
  title: string
  /**
   * Joined with spaces into one paragraph, so a caller may pass an empty string for a line it
   * can't fill yet.
   */
  lines: string[]
  /**
   * Each sentence is its own key and is sent as the question, so they have to differ.
   */
  starters: string[]
  onAsk: (question: string) => void
}) {
  const t = useTranslate()
  return (
    <div className={styles.welcome}>
      <h2 className={layout.title}>{title}</h2>
      <p className={layout.soft}>{lines.join(' ')}</p>
      <p className={layout.small}>{t('company.chat.tryHeader')}</p>
      {starters.map(starter => (
        <button key={starter} type="button" className={styles.starter} onClick={() => onAsk(starter)}>
          {starter}
        </button>
      ))}
    </div>
  )
}

export function TypingIndicator({ label }: { label: string }) {
  return (
    <p role="status" className={`${layout.wrap} ${layout.soft}`}>
      <ThinkingDots />
      {label}
    </p>
  )
}

export function FailedAnswer({ text, askAgain }: { text: string; askAgain: (() => void) | undefined }) {
  const t = useTranslate()
  return (
    <div className={layout.wrap}>
      <Message kind="error">{text}</Message>
      <Button variant="secondary" size="sm" disabled={!askAgain} onClick={askAgain}>
        {t('company.chat.retry')}
      </Button>
    </div>
  )
}
