import { type ReactNode, useCallback, useEffect, useLayoutEffect, useRef } from 'react'
import { Message } from '../../kit/Message.tsx'
import { useMemoryStore } from '../../memory/memory-store.ts'
import styles from './chat.module.css'
import type { HomeConversation } from './home-conversation.ts'
import { VaultMessage } from './VaultMessage.tsx'

interface ConversationViewProps {
  conversation: HomeConversation
  busy: boolean
  onAsk: (question: string) => void
  /** Shown while there are no messages. */
  children: ReactNode
}

export function ConversationView({ conversation, busy, onAsk, children }: ConversationViewProps) {
  const turns = conversation.useState(state => state.turns)
  const answering = conversation.useState(state => state.requestId !== null)
  const error = conversation.useState(state => state.error)
  const tasks = useMemoryStore(store => store.tasks)
  const scroller = useRef<HTMLDivElement>(null)
  useEffect(() => conversation.fillResearchAnswers(), [conversation, tasks, turns])
  useLayoutEffect(() => {
    if (turns.length > 0 || error) scroller.current?.scrollTo({ top: scroller.current.scrollHeight })
  }, [turns, error])

  // keeps its identity, so that streamed text redraws only its own message
  const latestAsk = useRef(onAsk)
  latestAsk.current = onAsk
  const ask = useCallback((question: string) => latestAsk.current(question), [])

  return (
    <div ref={scroller} className={styles.conversation}>
      {turns.length === 0 && children}
      {turns.map(turn => (
        <VaultMessage
          key={turn.id}
          conversation={conversation}
          turn={turn}
          streaming={answering && turn === turns.at(-1)}
          busy={busy}
          onAsk={ask}
        />
      ))}
      {error && <Message kind="error">{error}</Message>}
    </div>
  )
}
