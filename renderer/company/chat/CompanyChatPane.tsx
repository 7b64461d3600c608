/*
 * Connects the shared company chat store to the conversation view. Questions that are typed,
 * picked from the starters or asked again go to the store's `ask`, and each turn comes back as an
 * answer with its count below. The turns belong to the store, so they are still there when the
 * pane is mounted again.
 */
import { useCompanyChat } from '../chat-store.ts'
import { useCompanyTexts } from '../controls/texts.ts'
import { ChatAnswer } from './ChatAnswer.tsx'
import { SearchedCount } from './CitedAnswer.tsx'
import { Conversation, Welcome } from './Conversation.tsx'

const companyChatStarters = ['starter1', 'starter2', 'starter3', 'starter4', 'starter5'] as const

/** `readable`: how many meetings the chat can draw on, once that is known. */
export function CompanyChatPane({ readable }: { readable: number | undefined }) {
  const { t, org } = useCompanyTexts()
  const { turns, ask, stop } = useCompanyChat()
  const welcome = (
    <Welcome
      title={t('company.chat.welcomeTitle')}
      lines={[
        t('company.chat.welcomeBody'),
        readable === undefined ? '' : t('company.chat.scope', { n: readable }),
      ]}
      starters={companyChatStarters.map(starter => t(`company.chat.${starter}`))}
      onAsk={ask}
    />
  )
  // An error after partial text gets a general title; without text `errorText` is undefined, and
  // `ChatAnswer` falls back to the sentence for the code.
  return (
    <Conversation
      turns={turns}
      empty={welcome}
      placeholder={t('company.chat.placeholder', { org })}
      takesFocus
      onAsk={ask}
      onStop={stop}
    >
      {(turn, askAgain) => (
        <>
          <ChatAnswer
            turn={turn}
            errorText={turn.content ? t('company.chat.errorTitle') : undefined}
            askAgain={askAgain}
          />
          <SearchedCount turn={turn} />
        </>
      )}
    </Conversation>
  )
}
