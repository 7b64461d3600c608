/*
 * Plays one local recording with its own controls around a hidden audio element. The element is
 * the source of truth: its events and the slider call `read`, which copies time, length, pause and
 * error into the state that is drawn. On an error a message replaces the controls.
 */
import { Pause, Play } from 'lucide-react'
import { type CSSProperties, useRef, useState } from 'react'
import { formatElapsed } from '../../common/clock.ts'
import { localFileAddress } from '../bridge/local-file.ts'
import { IconButton } from '../kit/IconButton.tsx'
import { Message } from '../kit/Message.tsx'
import { useTranslate } from '../texts/language.tsx'
import styles from './AudioPlayer.module.css'
import { fixMediaDuration } from './recordings.ts'

interface AudioPlayerProps {
  path: string
  /** Where it stands once the file has loaded. */
  startAt: number | null
  /**
   * Comes after the start position was applied, so the parent may then clear `startAt`.
   */
  onLoaded: () => void
}

export function AudioPlayer({ path, startAt, onLoaded }: AudioPlayerProps) {
  const t = useTranslate()
  const audio = useRef<HTMLAudioElement>(null)
  const [{ position, length, paused, failed }, setState] = useState({
    position: 0,
    length: 0,
    paused: true,
    failed: false,
  })

  // Also called when `play()` is rejected, so that the button and the error message match the
  // element again.
  function read() {
    if (!audio.current) return
    const { currentTime, duration, paused, error } = audio.current
    // The duration is NaN before the metadata is there and can be Infinity for a recording without
    // a stored length. Both count as 0.
    const length = Number.isFinite(duration) ? duration : 0
    // The position never exceeds the slider's maximum. At 30 of 120 seconds the bar is 25% filled;
    // with an unknown length both values are 0.
    setState({ position: Math.min(currentTime, length), length, paused, failed: error !== null })
  }

  return (
    <>
      {/* biome-ignore lint/a11y/useMediaCaption: the transcript is a tab away */}
      <audio
        ref={audio}
        preload="metadata"
        src={localFileAddress(path)}
        onLoadedMetadata={({ currentTarget }) => {
          fixMediaDuration(currentTarget, startAt ?? 0)
          onLoaded()
        }}
        onDurationChange={read}
        onTimeUpdate={read}
        onSeeking={read}
        onPlay={read}
        onPause={read}
        onError={read}
      />
      {failed ? (
        <Message kind="error">{t('failures.audioUnsupported')}</Message>
      ) : (
        <div className={styles.player}>
          <IconButton
            variant="accentSoft"
            size="icon"
            icon={paused ? Play : Pause}
            label={t(paused ? 'review.play' : 'meeting.pause')}
            onClick={() => (paused ? audio.current?.play().catch(read) : audio.current?.pause())}
          />
          <time>{formatElapsed(position)}</time>
          <input
            type="range"
            aria-label={t('review.audioRecording')}
            aria-valuetext={formatElapsed(position)}
            max={length}
            value={position}
            style={{ '--played': `${length ? (position / length) * 100 : 0}%` } as CSSProperties}
            onChange={({ target }) => {
              // Reading back at once moves the controlled slider along with the drag, without
              // waiting for an event of the element.
              if (audio.current) audio.current.currentTime = target.valueAsNumber
              read()
            }}
          />
          <time>{formatElapsed(length)}</time>
        </div>
      )}
    </>
  )
}
