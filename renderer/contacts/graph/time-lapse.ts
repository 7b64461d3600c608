/*
 * Plays a list of frames by moving an index on a timer. The index is null until playback or a
 * restart sets it, and the caller then shows the graph without a frame.
 */
import { useEffect, useState } from 'react'
import { usePrefersReducedMotion } from '../../kit/behaviour/reduced-motion.ts'
import type { GraphFrame } from '../model/subgraphs.ts'

export interface TimeLapse {
  hasFrames: boolean
  /** Undefined until playback has started: the whole graph shows. */
  frame: GraphFrame | undefined
  playing: boolean
  /** Frames per second. */
  speed: number
  setSpeed: (speed: number) => void
  toggle: () => void
  restart: () => void
}

export function useTimeLapse(frames: readonly GraphFrame[]): TimeLapse {
  const reducedMotion = usePrefersReducedMotion()
  const [state, setState] = useState<{ index: number | null; playing: boolean }>({
    index: null,
    playing: false,
  })
  const [speed, setSpeed] = useState(1)
  const last = frames.length - 1
  // Derived, so playback halts at once when the frames run out or reduced motion is switched on.
  const playing = state.playing && last >= 0 && !reducedMotion

  useEffect(() => {
    if (!playing) return
    const step = () =>
      setState(({ index }) => {
        // With three frames, the step after index 2 keeps index 2 and stops playing.
        const next = (index ?? -1) + 1
        return { index: Math.min(next, last), playing: next <= last }
      })
    const timer = setInterval(step, 1000 / speed)
    return () => clearInterval(timer)
  }, [playing, speed, last])

  return {
    hasFrames: last >= 0,
    frame: state.index === null ? undefined : frames[Math.min(state.index, last)],
    playing,
    speed,
    setSpeed,
    // With reduced motion there is no playback, so this jumps straight to the last frame.
    toggle: () =>
      setState(
        reducedMotion ? { index: last, playing: false } : { index: state.index ?? 0, playing: !playing },
      ),
    restart: () => setState({ index: 0, playing: false }),
  }
}
