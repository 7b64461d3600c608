/*
 * Renders one entry of a chat in which questions and answers are separate turns, told apart by
 * `role`. A user's turn becomes the question and ends there; any other goes through the answer
 * branch with its indicator, cited text, sources and error.
 */
import { ChatQuestion } from '../../kit/ChatLog.tsx'
import { useTranslate } from '../../texts/language.tsx'
import type { CompanyChatTurn } from '../chat-turns.ts'
import { companyErrorText } from '../controls/texts.ts'
import { CitationSources, CitedAnswer } from './CitedAnswer.tsx'
import { FailedAnswer, TypingIndicator } from './Conversation.tsx'

interface ChatTurnProps {
  turn: CompanyChatTurn
  /** Stands in for the text of the turn's error code. */
  errorText?: string
  busy: boolean
  onRetry: () => void
}

export function ChatTurn({ turn, errorText, busy, onRetry }: ChatTurnProps) {
  const t = useTranslate()
  // Stands after the hook on purpose: hooks have to run in the same order on each render, whatever
  // the role.
  if (turn.role === 'user') return <ChatQuestion text={turn.content} />
  return (
    <>
      {turn.pending && !turn.content ? (
        <TypingIndicator label={t('company.chat.thinking')} />
      ) : (
        <CitedAnswer turn={turn} />
      )}
      <CitationSources turn={turn} />
      {turn.error && (
        <FailedAnswer text={errorText ?? companyErrorText(t, turn.error)} busy={busy} onRetry={onRetry} />
      )}
    </>
  )
}
