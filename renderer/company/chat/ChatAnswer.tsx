/*
 * Renders the answer of one turn: an indicator until the first text arrives, then the cited text,
 * its sources and, after a failure, the error with a button to ask again. Text that came before a
 * failure stays visible above the error.
 */
import { useTranslate } from '../../texts/language.tsx'
import type { ChatTurn } from '../chat-turns.ts'
import { companyErrorText } from '../controls/texts.ts'
import { CitationSources, CitedAnswer } from './CitedAnswer.tsx'
import { FailedAnswer, TypingIndicator } from './Conversation.tsx'

interface ChatAnswerProps {
  turn: ChatTurn
  /** Stands in for the text of the turn's error code. */
  errorText?: string
  /**
   * Undefined while an answer runs, which leaves the button visible but disabled.
   */
  askAgain: (() => void) | undefined
}

export function ChatAnswer({ turn, errorText, askAgain }: ChatAnswerProps) {
  const t = useTranslate()
  return (
    <>
      {turn.pending && !turn.content ? (
        <TypingIndicator label={t('company.chat.thinking')} />
      ) : (
        <CitedAnswer turn={turn} />
      )}
      <CitationSources turn={turn} />
      {turn.error && <FailedAnswer text={errorText ?? companyErrorText(t, turn.error)} askAgain={askAgain} />}
    </>
  )
}
