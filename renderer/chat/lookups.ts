/*
 * Runs a lookup through earlier meetings for one answer and puts its steps into words.
 * `startChatLookup` subscribes to updates, then sends the request, and `follow` writes each update
 * to the entry of `asked.requestId`. The reply to the request sets the first step only if no
 * update came before it, which `hasNews` records. Any status but `running` ends the subscription,
 * and `done` also adds a message to the thread.
 */
import type { HistoryPassage } from '../../common/answers/citations.ts'
import { linkedParticipantIds, type MeetingChatContext, transcriptLines } from '../../common/meeting-chat.ts'
import type { LookupRequest, LookupUpdate } from '../../common/memory/lookup.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import type { ChatThread } from '../research/chat-thread.ts'
import type { Translate } from '../texts/language.tsx'
import { translateNow } from '../texts/translate.ts'

const RECENT_LINES = 30

type Asked = Pick<LookupRequest, 'requestId' | 'question' | 'instantAnswer'>

/**
 * Looks through earlier meetings for what an answer lacks. Its progress shows under that answer, and its result is
 * added to the same meeting's chat, whatever the user looks at by then.
 */
export async function startChatLookup(
  thread: ChatThread,
  asked: Asked,
  context: MeetingChatContext,
  passages: readonly HistoryPassage[],
): Promise<void> {
  const chat = bridge()?.chat
  if (!chat || !thread.isCurrent) return
  let hasNews = false

  function follow({ requestId, lookupId, status, step, answer, sources }: LookupUpdate) {
    // An update for another request is ignored and leaves this subscription in place.
    if (requestId !== asked.requestId) return
    hasNews = true
    if (status === 'running') return thread.update(asked.requestId, () => ({ lookup: { lookupId, step } }))
    // `unsubscribe` has its value only once `onLookup` has returned, so `follow` must not be
    // called before that.
    unsubscribe()
    // After a failure the entry keeps its lookup, marked as failed; any other end takes it away.
    thread.update(asked.requestId, () => ({
      lookup: status === 'failed' ? { lookupId, step: null, failed: true } : undefined,
    }))
    if (status !== 'done' || !thread.isCurrent) return
    // the answer above has promised a look
    const content = answer || translateNow('chat.lookupNothing')
    thread.add({ role: 'assistant', content, lookup: { sources } })
    thread.say(content)
  }

  // by request and from before the start: the first events can overtake the lookup's id
  const unsubscribe = chat.onLookup(follow)
  const result = await resultOf(chat.lookupStart(lookupRequest(asked, context, passages)))
  const lookupId = result.success && result.data
  // Without an id there is no lookup to follow, so the subscription ends here and the entry stays
  // as it was.
  if (!lookupId) unsubscribe()
  else if (!hasNews) thread.update(asked.requestId, () => ({ lookup: { lookupId, step: 'start' } }))
}

function lookupRequest(
  asked: Asked,
  context: MeetingChatContext,
  passages: readonly HistoryPassage[],
): LookupRequest {
  // The whole transcript goes along as `currentLines`, and its last 30 lines once more as
  // `recentLines`.
  const lines = transcriptLines(context)
  return {
    ...asked,
    meetingId: context.meetingId ?? '',
    recentLines: lines.slice(-RECENT_LINES),
    currentLines: lines,
    participantEntityIds: linkedParticipantIds(context),
    hints: passages.map(({ meetingId, meetingTitle, meetingDate, startSec, text }) => ({
      meetingId,
      title: meetingTitle,
      date: meetingDate,
      startSec: startSec ?? 0,
      text,
    })),
  }
}

export function lookupStepText(step: string | null, t: Translate): string {
  // Splits a step at the colon after its first word: `search:budget: final` gives the kind
  // `search` and the rest `budget: final`. The `s` flag lets the rest span several lines. Null and
  // unknown kinds, `start` among them, end in the start text.
  const [, kind, rest = ''] = /^(\w+):?(.*)$/s.exec(step ?? '') ?? []
  if (kind === 'meetings')
    return rest ? t('chat.lookupMeetings', { name: rest }) : t('chat.lookupMeetingsAll')
  if (kind === 'search') return t('chat.lookupSearch', { q: rest })
  return kind === 'read' ? t('chat.lookupRead', { title: rest }) : t('chat.lookupStart')
}
