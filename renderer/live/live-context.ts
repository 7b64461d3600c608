/*
 * Takes snapshots of the meeting store, without subscribing to it, to describe the running meeting
 * and to jump to one of its lines. Both functions filter the utterances with isFinalLine and keep
 * their order, so the n-th entry of the context's utterances is the line that number n leads to. A
 * change to one filter has to be made in the other too.
 */
import { contextLine, type MeetingChatContext } from '../../common/meeting-chat.ts'
import { withUserAsMe } from '../../common/speakers/speaker-labels.ts'
import { isFinalLine } from '../review/transcript/line-numbers.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { translateNow } from '../texts/translate.ts'

/** The running meeting at this moment, as the chat and the live notes see it. */
export function liveMeetingContext(): MeetingChatContext {
  const { meetingId, startTime, elapsedSeconds, speakers, inPerson, utterances, resolvedParticipants } =
    useMeetingStore.getState()
  return {
    ...(meetingId && { meetingId }),
    title: translateNow('capture.liveMeetingTitle'),
    date: (startTime ?? new Date()).toISOString(),
    duration_seconds: elapsedSeconds,
    speakers: withUserAsMe(speakers, { in_person: inPerson }),
    utterances: utterances.filter(isFinalLine).map(contextLine),
    livePartial: utterances.filter(line => !line.is_final && line.text.trim()).map(contextLine),
    resolvedParticipants: Array.from(resolvedParticipants, ([speakerId, { label, action, entityId }]) => ({
      speakerId,
      label,
      action,
      ...(entityId && { entityId }),
    })),
    summary: null,
    live: true,
  }
}

/** Shows the n-th final line, counted from 1; a number without a line does nothing. */
export function jumpToLiveLine(n: number): void {
  const { utterances, setAutoScroll, setHighlightUtteranceId } = useMeetingStore.getState()
  // With three final lines, 3 reads index 2, while 0 reads index -1 and 4 reads index 3: both are
  // undefined and end the call below.
  const line = utterances.filter(isFinalLine)[n - 1]
  if (!line) return
  setAutoScroll(false)
  setHighlightUtteranceId(line.id)
}
