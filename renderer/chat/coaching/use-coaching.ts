/*
 * Keeps suggestions for a live meeting up to date and lets them expire. Growth of the transcript
 * leads to `refreshIfDue`, which sends a request if the last one began at least a minute ago; the
 * returned `refresh` skips that check. `latest` holds the start time and transcript length of the
 * newest request, and decides both when the next is due and whose answer counts. Each new list of
 * suggestions starts the timers that dim it after 45 seconds and empty it after 90.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { MeetingChatContext } from '../../../common/meeting-chat.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import { resultOf } from '../../bridge/result.ts'
import { withShownNames } from '../shown-context.ts'
import { coachingWindow } from './coaching-window.ts'

const COACHING_MIN_INTERVAL_MS = 60_000
const COACHING_NEW_LINES = 4
const COACHING_PAUSE_MS = 600
const COACHING_DIM_MS = 45_000
const COACHING_HIDE_MS = 90_000

export interface Coaching {
  /** Null until the first request has ended, which waits for a few lines. */
  suggestions: string[] | null
  loading: boolean
  dimmed: boolean
  refresh: () => void
}

/** What the user could say next; it follows the conversation and fades as it ages. */
export function useCoaching(
  live: boolean,
  transcriptLength: number,
  getContext: () => MeetingChatContext,
): Coaching {
  const [state, setState] = useState<Omit<Coaching, 'refresh'>>({
    suggestions: null,
    loading: false,
    dimmed: false,
  })
  const latest = useRef<{ at: number; lines: number }>(null)

  async function refresh() {
    const request = { at: Date.now(), lines: transcriptLength }
    latest.current = request
    setState(now => ({ ...now, loading: true }))
    const result = await resultOf(bridge()?.chat.suggest(withShownNames(coachingWindow(getContext()))))
    // A newer request has started meanwhile, and this late answer must not overwrite its state.
    if (latest.current !== request) return
    // A failure gives an empty array, not null, which would mean that no request has ended yet.
    setState({ suggestions: (result.success && result.data) || [], loading: false, dimmed: false })
  }

  // An effect event sees the values of the latest render, so `getContext` needn't be a dependency
  // and a new function on each render doesn't restart the pause.
  const refreshIfDue = useEffectEvent(() => {
    if (!latest.current || Date.now() - latest.current.at >= COACHING_MIN_INTERVAL_MS) void refresh()
  })
  useEffect(() => {
    if (!live) return
    // a request before anything was said would bring nothing and hold back the next one
    if (transcriptLength - (latest.current?.lines ?? 0) < COACHING_NEW_LINES) return
    if (!latest.current) return refreshIfDue()
    // Each new length restarts the wait, so the request goes out once the transcript has rested
    // for 600 ms. If the minute isn't over by then, nothing is sent until the effect runs again.
    const timer = setTimeout(() => refreshIfDue(), COACHING_PAUSE_MS)
    return () => clearTimeout(timer)
  }, [live, transcriptLength])

  const { suggestions } = state
  // Dimming and loading keep the same array, so this effect doesn't run again and the timer for
  // hiding goes on. A new array clears both timers.
  useEffect(() => {
    if (!suggestions?.length) return
    const timers = [
      setTimeout(() => setState(now => ({ ...now, dimmed: true })), COACHING_DIM_MS),
      setTimeout(() => setState(now => ({ ...now, suggestions: [] })), COACHING_HIDE_MS),
    ]
    return () => timers.forEach(clearTimeout)
  }, [suggestions])

  return { ...state, refresh }
}
