/*
 * Requests briefings and puts them into the memory store, from which the hook reads them back by
 * meeting, so the last one is there when the pane opens again. A request starts when the pane
 * opens, when the meeting, the pin or the linked participants change, after enough new final
 * lines, or by hand.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import type { BriefingRequest } from '../../../common/memory/live.ts'
import { accountGuard } from '../../bridge/account.ts'
import { MemoryApi } from '../../memory/client/api.ts'
import {
  LIVE_CONTEXT_REFRESH_LINES,
  liveContextRefreshMs,
  recentTranscriptExcerpt,
  speakerEntityLinks,
} from '../../memory/display/live-context.ts'
import { useMemoryStore } from '../../memory/memory-store.ts'
import { isFinalLine } from '../../review/transcript/line-numbers.ts'
import { useMeetingStore } from '../../store/meeting-store.ts'

/** Outlives the pane, whose last request may answer after the next pane's first. */
let newestRequest = 0

/** Keeps the briefing of a running meeting current while its pane is shown. */
export function useLiveContext(meetingId: string | null) {
  const bundle = useMemoryStore(store => (meetingId ? store.liveBundles[meetingId] : undefined))
  const pinnedProjectId = useMemoryStore(store => (meetingId && store.pinnedProjects[meetingId]) || null)
  // A string compares by its content, so equal links cause neither a render nor a request; a new
  // array from the selector would differ every time.
  const participantsKey = useMeetingStore(store =>
    speakerEntityLinks(store.resolvedParticipants)
      .map(({ speakerId, entityId }) => `${speakerId}=${entityId}`)
      .join(','),
  )
  const [loading, setLoading] = useState(false)
  const [unavailable, setUnavailable] = useState(false)
  const linesAtRequest = useRef(0)

  const refresh = useCallback(
    async (depth: BriefingRequest['depth'] = 'brief') => {
      if (!meetingId) return
      const request = ++newestRequest
      const isSameAccount = accountGuard()
      // Counted before the wait, so lines spoken meanwhile count towards the next refresh. A
      // failed request resets the count, too.
      linesAtRequest.current = countFinalLines()
      setLoading(true)
      const result = await MemoryApi.liveContext({ meetingId, pinnedProjectId, depth, ...inTheRoom() })
      // If request 1 answers after request 2 has started, 1 is no longer the newest and is
      // dropped, and loading is left to request 2.
      if (request !== newestRequest || !isSameAccount()) return
      setLoading(false)
      if (result.success && result.data) {
        useMemoryStore.getState().setLiveBundle(result.data)
        setUnavailable(false)
      } else setUnavailable(true)
    },
    [meetingId, pinnedProjectId],
  )

  // The key isn't used inside the effect; it is listed so that a newly linked speaker starts a
  // request.
  useEffect(() => void refresh(), [refresh, participantsKey])
  useEffect(() => {
    const timer = setInterval(() => {
      if (countFinalLines() - linesAtRequest.current >= LIVE_CONTEXT_REFRESH_LINES) void refresh()
    }, liveContextRefreshMs)
    return () => clearInterval(timer)
  }, [refresh])

  return { bundle, loading, unavailable, participantsKey, refresh }
}

/**
 * Reads the store at the time of the request instead of subscribing, so new lines don't render the
 * pane or restart the timer.
 */
function inTheRoom(): Pick<BriefingRequest, 'participants' | 'recentText'> {
  const { resolvedParticipants, utterances, speakers } = useMeetingStore.getState()
  // Ids count from 0, so speaker 0 without a label becomes "Speaker 1".
  const labelOf = (speakerId: number) =>
    speakers.find(({ id }) => id === speakerId)?.label || `Speaker ${speakerId + 1}`
  return {
    participants: speakerEntityLinks(resolvedParticipants),
    recentText: recentTranscriptExcerpt(utterances, labelOf),
  }
}

function countFinalLines(): number {
  return useMeetingStore.getState().utterances.filter(isFinalLine).length
}
