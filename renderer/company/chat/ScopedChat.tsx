/*
 * Shows a chat about one subject, with a store made for the mounted component and not shared.
 * `ScopedChat` keys the inner component by kind and id, so another subject mounts a new one, while
 * the cleanup of the old one clears its store.
 */
import { useEffect, useState } from 'react'
import { useStore } from 'zustand'
import type { CompanySubjectRef } from '../../../common/company/ids.ts'
import { Card } from '../../kit/Card.tsx'
import layout from '../../kit/layout.module.css'
import { useTranslate } from '../../texts/language.tsx'
import { createChat } from '../chat-store.ts'
import { withoutFailed } from '../chat-turns.ts'
import { Note } from '../controls/Blocks.tsx'
import { ChatAnswer } from './ChatAnswer.tsx'
import { Conversation } from './Conversation.tsx'
import styles from './chat.module.css'

interface ScopedChatProps {
  scope: CompanySubjectRef
  name: string
}

/** A chat limited to the meetings of one person, contact or account. It ends with its subject. */
export function ScopedChat(props: ScopedChatProps) {
  return <SubjectChat key={`${props.scope.kind}:${props.scope.id}`} {...props} />
}

function SubjectChat({ scope, name }: ScopedChatProps) {
  const t = useTranslate()
  // The function form makes the store once per mount; a plain call would make another on each
  // render.
  const [chat] = useState(() => createChat('chat', scope))
  const { turns, ask, cancel, clear } = useStore(chat)
  // `clear` is the cleanup itself: it cancels a running answer and ends the subscription.
  useEffect(() => clear, [clear])

  const texts = scope.kind === 'account' ? 'company.account' : 'company.person'
  // Failed turns keep only their question once another is asked. Stopping uses `cancel`, so the
  // turn stays pending until its stream ends.
  return (
    <Card className={styles.scoped}>
      <h2 className={layout.heading}>{t(`${texts}.ask`, { name })}</h2>
      <Conversation
        turns={turns}
        empty={<Note>{t(`${texts}.askEmpty`, { name })}</Note>}
        placeholder={t(`${texts}.askPlaceholder`, { name })}
        onAsk={(question, after = turns) => ask(question, withoutFailed(after))}
        onStop={cancel}
      >
        {(turn, askAgain) => <ChatAnswer turn={turn} askAgain={askAgain} />}
      </Conversation>
    </Card>
  )
}
