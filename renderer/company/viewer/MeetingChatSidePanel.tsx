/*
 * Lets the member ask questions about the open meeting, with answers that cite its lines. The
 * panel draws the turns, and useMeetingChat runs the requests: it adds a pending turn, appends
 * streamed text to it and finally replaces it with the result. A pressed citation is handed up
 * through onCitation, so the viewer does the jumping.
 */
import { useEffect, useRef, useState } from 'react'
import { formatClock } from '../../../common/clock.ts'
import type { CompanyMeetingLine } from '../../../common/company/meetings.ts'
import { MarkdownText } from '../../answers/MarkdownText.tsx'
import { Card } from '../../kit/Card.tsx'
import layout from '../../kit/layout.module.css'
import { useTranslate } from '../../texts/language.tsx'
import { Conversation, FailedAnswer, TypingIndicator } from '../chat/Conversation.tsx'
import chatStyles from '../chat/chat.module.css'
import { type ChatTurn, changeLast, historyOf, withoutFailed } from '../chat-turns.ts'
import { askCompany, companyApi, newCompanyRequestId } from '../company-api.ts'
import { Note } from '../controls/Blocks.tsx'

const MAX_TOOLTIP_TEXT = 140

interface MeetingChatSidePanelProps {
  meetingId: string
  lines: CompanyMeetingLine[]
  onCitation: (line: number) => void
}

export function MeetingChatSidePanel({ meetingId, lines, onCitation }: MeetingChatSidePanelProps) {
  const t = useTranslate()
  const { turns, ask, stop } = useMeetingChat(meetingId)

  // Searches by the line's own number, not its position. A cited number that the meeting doesn't
  // have gets a plain label in place of a quotation.
  const meetingLineTooltip = (n: number) => {
    const cited = lines.find(({ line }) => line === n)
    if (!cited) return t('company.review.citation', { n })
    const { start, speaker, text } = cited
    // A text of 150 characters is cut to its first 140 and an ellipsis, while one of exactly 140
    // stays whole. An empty speaker leaves out the colon as well.
    return `[${formatClock(start)}] ${speaker && `${speaker}: `}${text.length > MAX_TOOLTIP_TEXT ? `${text.slice(0, MAX_TOOLTIP_TEXT)}…` : text}`
  }
  return (
    <Card className={chatStyles.panel}>
      <h2 className={layout.heading}>{t('company.review.chatTitle')}</h2>
      <Conversation
        turns={turns}
        empty={<Note>{t('company.review.chatEmpty')}</Note>}
        placeholder={t('company.review.chatPlaceholder')}
        onAsk={ask}
        onStop={stop}
      >
        {({ content, pending, error }, askAgain) => (
          <>
            {pending && !content ? (
              <TypingIndicator label={t('company.review.thinking')} />
            ) : (
              <MarkdownText
                text={content}
                isStreaming={pending}
                onCitation={onCitation}
                citationTitle={meetingLineTooltip}
              />
            )}
            {error && (
              <FailedAnswer
                text={t(error === 'rate_limited' ? 'company.errors.rate_limited' : 'company.review.error')}
                askAgain={askAgain}
              />
            )}
          </>
        )}
      </Conversation>
    </Card>
  )
}

function useMeetingChat(meetingId: string) {
  const [turns, setTurns] = useState<ChatTurn[]>([])
  // The id of the request under way, or null. A ref lets stop see the current id even from an old
  // closure.
  const running = useRef<string | null>(null)

  const stop = () => {
    // A failed cancel is ignored, as the outcome of the question itself is reported by ask.
    if (running.current)
      companyApi()
        ?.meetingChatCancel(running.current)
        .catch(() => {})
  }
  // Returns stop as the cleanup, so closing the panel cancels an answer that is still being
  // written.
  useEffect(() => stop, [])

  // The after argument allows a question to be asked on top of other turns than the current ones.
  // Failed turns are taken out of the list before the new one is added.
  const ask = async (question: string, after = turns) => {
    const requestId = newCompanyRequestId('m')
    running.current = requestId
    setTurns([...withoutFailed(after), { question, content: '', pending: true }])
    // Subscribed before the request starts, so that the first pieces aren't missed. The id check
    // keeps out pieces that belong to another request.
    const unsubscribe = companyApi()?.onMeetingChatDelta(({ requestId: id, delta }) => {
      if (id === requestId)
        setTurns(before => changeLast(before, turn => ({ ...turn, content: turn.content + delta })))
    })
    const result = await askCompany(company =>
      company.meetingChatStart(requestId, meetingId, question, historyOf(after)),
    )
    unsubscribe?.()
    running.current = null
    // The final text replaces the streamed one. If the request fails or returns nothing, what has
    // been streamed so far stays. Cancelling isn't shown as an error, so a stopped answer just
    // ends where it was.
    setTurns(before =>
      changeLast(before, ({ content }) => ({
        question,
        content: (result.ok && result.data) || content,
        used: result.ok ? [] : undefined,
        error: result.ok || result.error === 'cancelled' ? undefined : result.error,
      })),
    )
  }
  return { turns, ask, stop }
}
