/*
 * Lists the turns of a meeting's chat, with starter questions while a saved meeting has none, and
 * the thread's error and the passage preview after them. A turn is drawn by what its message
 * holds: a question, a research task, an answer, or a waiting line while there is no content yet.
 * Below an answer may stand the status of its lookup and an offer to research the question, which
 * adds a new entry to the thread when taken up.
 */
import { memo, useState } from 'react'
import type { Citation } from '../../common/answers/citations.ts'
import { type MeetingChatContext, transcriptLines } from '../../common/meeting-chat.ts'
import { PassagePreview } from '../answers/PassagePreview.tsx'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { Button } from '../kit/Button.tsx'
import { ChatLog, ChatQuestion } from '../kit/ChatLog.tsx'
import { Chip } from '../kit/Chip.tsx'
import layout from '../kit/layout.module.css'
import { Message } from '../kit/Message.tsx'
import { Spinner } from '../kit/Spinner.tsx'
import { useMemoryStore } from '../memory/memory-store.ts'
import type { ChatEntry, ChatThread } from '../research/chat-thread.ts'
import { ResearchOfferChip } from '../research/ResearchOffer.tsx'
import { ResearchTurn } from '../research/ResearchTurn.tsx'
import { useTranslate } from '../texts/language.tsx'
import { ChatAnswer } from './ChatAnswer.tsx'
import styles from './ChatMessages.module.css'
import type { CitableLines } from './citable-lines.ts'
import { lookupStepText } from './lookups.ts'

/**
 * Each text is sent word for word as the question and is also its chip's key, so no two may be
 * equal.
 */
const CHAT_STARTER_QUESTIONS = [
  'Summarize in 3 bullets',
  'What action items do I have?',
  'What decisions were made?',
  'What concerns or blockers came up?',
]

/**
 * These go on to the turns as they are. A function or object that is new at each render would make
 * the memo of `Turn` useless.
 */
interface Host {
  meetingId: string
  thread: ChatThread
  live: boolean
  getContext: () => MeetingChatContext
  onCitation: (line: number) => void
  lines: CitableLines
}

/**
 * `onAsk` is kept apart from `host` because `MeetingChat` makes a new one at each render, and
 * passing it on would render all turns again.
 */
export function ChatMessages({ onAsk, ...host }: Host & { onAsk: (question: string) => void }) {
  const t = useTranslate()
  const { thread, live } = host
  const entries = thread.useState(state => state.entries)
  // A running request counts as not empty, so the starter questions are gone even before an entry
  // is listed.
  const isEmpty = thread.useState(state => state.entries.length === 0 && !state.requestId)
  const error = thread.useState(state => state.error)
  // One preview serves the whole list, so opening another passage replaces the one shown.
  const [preview, setPreview] = useState<Citation | null>(null)
  return (
    <>
      <ChatLog turns={entries} className={styles.messages}>
        {isEmpty && <p className={layout.soft}>{t(live ? 'chat.emptyLive' : 'chat.emptyMeeting')}</p>}
        {isEmpty && !live && (
          <div className={`${layout.chips} ${styles.chips}`}>
            {CHAT_STARTER_QUESTIONS.map(question => (
              <Chip key={question} onClick={() => onAsk(question)}>
                {question}
              </Chip>
            ))}
          </div>
        )}
        {entries.map(entry => (
          <Turn key={entry.id} entry={entry} onPreview={setPreview} {...host} />
        ))}
      </ChatLog>
      {error && (
        <div className={styles.error}>
          <Message kind="error">{error}</Message>
        </div>
      )}
      {preview && <PassagePreview source={preview} onClose={() => setPreview(null)} />}
    </>
  )
}

interface TurnProps extends Host {
  entry: ChatEntry
  onPreview: (passage: Citation) => void
}

/**
 * Memoised so that text added to one entry doesn't render the others again.
 */
const Turn = memo(function Turn({ entry, meetingId, thread, live, getContext, ...handlers }: TurnProps) {
  const t = useTranslate()
  const { id, message, offer, lookup } = entry
  // Picked as a boolean, so a change of request alters it only for the turn that starts or ends.
  const isStreaming = thread.useState(({ requestId }) => requestId === id)
  if (message.role === 'user') return <ChatQuestion text={message.content} />
  return (
    <div className={styles.answer} data-testid="chat-answer">
      {message.research ? (
        <ResearchTurn
          marker={message.research}
          content={message.content}
          citationMode="preview"
          onMissing={taskId => thread.reportMissingResearch(taskId)}
        />
      ) : message.content ? (
        <ChatAnswer message={message} isStreaming={isStreaming} {...handlers} />
      ) : (
        <p role="status" className={layout.status}>
          <Spinner size={14} />
          {t('chat.thinking')}
        </p>
      )}
      {lookup && <LookupStatus {...lookup} />}
      {offer && (
        <ResearchOfferChip
          getRequest={() => ({
            question: offer,
            originRequestId: id,
            ...researchOrigin(meetingId, getContext()),
          })}
          onStarted={task => {
            // Read when the task has started, not at render, because a running meeting has gone on
            // since. This `live` hides the prop of the same name.
            const { live, duration_seconds } = getContext()
            useMemoryStore.getState().recordDispatch({ requestId: id, task })
            // Takes the offer away so that it can't be started a second time; the entry that waits
            // for the task comes after it.
            thread.update(id, () => ({ offer: undefined }))
            // In a running meeting the entry is stamped with the seconds so far, such as 754; in a
            // saved one it gets no `at`.
            thread.add(thread.awaitResearch(task.id, live ? { at: duration_seconds } : {}))
          }}
        />
      )}
    </div>
  )
})

/**
 * Describes where a research question came from. An empty title or date becomes null, and the
 * transcript lines go along only while the meeting runs; otherwise the key is absent.
 */
function researchOrigin(originMeetingId: string, context: MeetingChatContext) {
  const { title, date, live } = context
  return {
    origin: live ? ('live_chat' as const) : ('meeting_chat' as const),
    originMeetingId,
    originMeetingTitle: title || null,
    originMeetingDate: date || null,
    ...(live && { originLines: transcriptLines(context) }),
  }
}

/**
 * Cancelling only sends the lookup's id to the main process. The line itself changes when the
 * entry's `lookup` does, and a failed one has neither spinner nor button.
 */
function LookupStatus({ lookupId, step, failed }: NonNullable<ChatEntry['lookup']>) {
  const t = useTranslate()
  return (
    <p role="status" className={layout.status}>
      {failed ? (
        t('chat.lookupFailed')
      ) : (
        <>
          <Spinner size={14} />
          {t('chat.lookupRunning')} · {lookupStepText(step, t)}
          <Button
            variant="ghost"
            size="xs"
            onClick={() => void resultOf(bridge()?.chat.lookupCancel(lookupId))}
          >
            {t('chat.lookupCancel')}
          </Button>
        </>
      )}
    </p>
  )
}
