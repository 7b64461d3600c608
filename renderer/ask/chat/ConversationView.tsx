/*
 * Draws one thread as a log of messages, with the children in place of an empty log and the
 * thread's error after the last entry. The thread's own state drives it: the entry whose id equals
 * `requestId` is drawn as streaming, while `busy` and `onAsk` come from the parent and go down to
 * the messages.
 */
import { type ReactNode, useCallback, useRef } from 'react'
import { ChatLog } from '../../kit/ChatLog.tsx'
import { Message } from '../../kit/Message.tsx'
import { type ChatThread, useShownChat } from '../../research/chat-thread.ts'
import styles from './chat.module.css'
import { VaultMessage } from './VaultMessage.tsx'

interface ConversationViewProps {
  thread: ChatThread
  busy: boolean
  onAsk: (question: string) => void
  /** Shown while there are no messages. */
  children: ReactNode
}

export function ConversationView({ thread, busy, onAsk, children }: ConversationViewProps) {
  useShownChat(thread)
  const { entries, requestId, error } = thread.useState()

  // keeps its identity, so that streamed text redraws only its own message
  const latestAsk = useRef(onAsk)
  // Written on each render, so that the `ask` below, which never changes, still reaches the newest
  // handler.
  latestAsk.current = onAsk
  const ask = useCallback((question: string) => latestAsk.current(question), [])

  return (
    <ChatLog turns={entries} className={styles.conversation}>
      {entries.length === 0 && children}
      {entries.map(entry => (
        <VaultMessage
          key={entry.id}
          thread={thread}
          entry={entry}
          streaming={entry.id === requestId}
          busy={busy}
          onAsk={ask}
        />
      ))}
      {error && <Message kind="error">{error}</Message>}
    </ChatLog>
  )
}
