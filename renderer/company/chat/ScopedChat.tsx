import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { CompanyChatPush } from '../../../common/company/chat-events.ts'
import type { CompanySubjectRef } from '../../../common/company/ids.ts'
import { Card } from '../../kit/Card.tsx'
import layout from '../../kit/layout.module.css'
import { useTranslate } from '../../texts/language.tsx'
import {
  askAgain,
  type CompanyChatTurn,
  changeLast,
  endsAnswer,
  foldAnswerEvent,
  historyOf,
  withQuestion,
} from '../chat-turns.ts'
import { companyApi, newCompanyRequestId } from '../company-api.ts'
import { Note } from '../controls/Blocks.tsx'
import { ChatTurn } from './ChatTurn.tsx'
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
  const [turns, setTurns] = useState<CompanyChatTurn[]>([])
  const running = useRef<string | null>(null)
  const busy = turns.some(({ pending }) => pending)

  const onEvent = ({ requestId, event }: CompanyChatPush) => {
    if (requestId !== running.current) return
    if (endsAnswer(event)) running.current = null
    setTurns(before => changeLast(before, turn => foldAnswerEvent(turn, event)))
  }
  const stop = () => {
    if (running.current)
      companyApi()
        ?.chatCancel(running.current)
        .catch(() => {})
  }
  const listen = useEffectEvent(() => {
    const unsubscribe = companyApi()?.onChatEvent(onEvent)
    return () => {
      unsubscribe?.()
      stop()
    }
  })
  useEffect(() => listen(), [])

  const ask = async (question: string, after = turns) => {
    const requestId = newCompanyRequestId('s')
    running.current = requestId
    setTurns(
      withQuestion(
        after.filter(({ error }) => !error),
        question,
      ),
    )
    const started = await companyApi()
      ?.chatStart(requestId, [...historyOf(after), { role: 'user', content: question }], scope)
      .catch(() => false)
    if (!started) onEvent({ requestId, event: { type: 'error', error: 'unavailable' } })
  }

  const texts = scope.kind === 'account' ? 'company.account' : 'company.person'
  return (
    <Card className={styles.scoped}>
      <h2 className={layout.heading}>{t(`${texts}.ask`, { name })}</h2>
      <Conversation
        turns={turns}
        empty={<Note>{t(`${texts}.askEmpty`, { name })}</Note>}
        placeholder={t(`${texts}.askPlaceholder`, { name })}
        busy={busy}
        onAsk={ask}
        onStop={stop}
      >
        {(turn, index) => <ChatTurn turn={turn} busy={busy} onRetry={() => askAgain(turns, index, ask)} />}
      </Conversation>
    </Card>
  )
}
