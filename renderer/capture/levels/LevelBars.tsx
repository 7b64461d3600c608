/*
 * Shows the louder of two sound levels as three bars. New levels go into a ref, which a timer
 * reads ten times a second, turns into offsets and passes to the state if the picture changes.
 * After more than three seconds without a heard level the bars take the silent style and a title.
 * Reduced motion or a pause stops the timer and shows fixed offsets.
 */
import { useEffect, useRef, useState } from 'react'
import { usePrefersReducedMotion } from '../../kit/behaviour/reduced-motion.ts'
import { classNames } from '../../kit/class-names.ts'
import { useTranslate } from '../../texts/language.tsx'
import { barOffsets, isHeard, stillOffsets, WEIGHTS } from './bar-offsets.ts'
import styles from './LevelBars.module.css'

interface LevelBarsProps {
  mic: number
  system: number
  micMuted?: boolean
  /** How far a bar travels, in pixels. */
  range?: number
  paused?: boolean
  className?: string
}

const STEP_MS = 100
const SILENT_MS = 3000

/** Three small bars that move while anything is heard, and turn grey when nothing was for a while. */
export function LevelBars({
  mic,
  system,
  micMuted = false,
  range = 10,
  paused = false,
  className,
}: LevelBarsProps) {
  const t = useTranslate()
  const still = usePrefersReducedMotion()
  const [moving, setMoving] = useState({ offsets: barOffsets(range, 0), silent: false })
  // A ref, so that a new level reaches the running timer without restarting it, which would also
  // restart the count of silence.
  const level = useRef(0)
  useEffect(() => {
    level.current = Math.max(system, micMuted ? 0 : mic)
  }, [mic, system, micMuted])

  useEffect(() => {
    if (still || paused) return
    let heardAt = performance.now()
    const timer = setInterval(() => {
      if (isHeard(level.current)) heardAt = performance.now()
      const silent = performance.now() - heardAt > SILENT_MS
      const offsets = barOffsets(range, level.current)
      // Handing back the same object spares a render: in silence a range of 10 keeps giving 9, 9,
      // 9.
      setMoving(shown =>
        shown.silent === silent && shown.offsets.every((offset, bar) => offset === offsets[bar])
          ? shown
          : { offsets, silent },
      )
    }, STEP_MS)
    return () => clearInterval(timer)
  }, [range, still, paused])

  const silent = moving.silent && !still && !paused
  // Paused bars keep 2 pixels: a height of 2 * (10 + 1) = 22, less 10 at the top and at the
  // bottom.
  const rest = still ? stillOffsets(range) : paused && WEIGHTS.map(() => range)
  return (
    <span
      aria-hidden
      title={silent ? t('meeting.silent') : undefined}
      className={classNames(styles.bars, silent && styles.silent, paused && styles.paused, className)}
    >
      {(rest || moving.offsets).map((offset, bar) => (
        <i key={bar} style={{ height: 2 * (range + 1), clipPath: `inset(${offset}px 0 round 1px)` }} />
      ))}
    </span>
  )
}
