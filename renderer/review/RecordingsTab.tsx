/*
 * Plays a meeting's sound and its screen recording, and saves a copy of either. The two paths
 * decide what is drawn, and both kinds share one frame with a name, some facts and a download
 * button around their own player. The length of a screen recording may be unknown until its player
 * has measured it, so the facts beside it can change after loading. A download goes through the
 * bridge, and a failure is logged and shown as a toast.
 */
import { Download } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { formatElapsed } from '../../common/clock.ts'
import type { MeetingData } from '../../common/meeting.ts'
import { localFileAddress } from '../bridge/local-file.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { Button } from '../kit/Button.tsx'
import layout from '../kit/layout.module.css'
import { showToast } from '../kit/toast.ts'
import { useTranslate } from '../texts/language.tsx'
import { refusalText } from '../texts/refusal.ts'
import { AudioPlayer } from './AudioPlayer.tsx'
import styles from './RecordingsTab.module.css'
import { fixMediaDuration, isCutShort, recordingFileName } from './recordings.ts'

/** At 0 a player that has just looked for the end goes on showing the last one. */
const FIRST_PICTURE = 0.01

interface RecordingsTabProps {
  meeting: MeetingData
  /** Where the sound's player stands once it has loaded. */
  startAt: number | null
  onLoaded: () => void
}

export function RecordingsTab({ meeting, startAt, onLoaded }: RecordingsTabProps) {
  const t = useTranslate()
  const { audio_path, video_path, metadata } = meeting
  // Leaves only when both paths are missing. With a video alone, the section below is drawn and a
  // notice takes the place of the sound.
  if (!audio_path && !video_path) return <p className={styles.none}>{t('review.noRecordings')}</p>
  return (
    <section className={styles.recordings}>
      {audio_path ? (
        <Recording
          name={t('review.audioRecording')}
          facts={<span>{formatElapsed(metadata.duration_seconds)}</span>}
          title={metadata.title}
          path={audio_path}
          downloadHint={t('review.downloadAudio')}
        >
          <AudioPlayer path={audio_path} startAt={startAt} onLoaded={onLoaded} />
        </Recording>
      ) : (
        <p className={styles.none}>{t('review.noAudio')}</p>
      )}
      {video_path && <ScreenRecording path={video_path} metadata={metadata} />}
    </section>
  )
}

function ScreenRecording({ path, metadata }: { path: string; metadata: MeetingData['metadata'] }) {
  const t = useTranslate()
  // Null until the player reports a usable duration. It is filled even when the metadata has a
  // length, but then `length` ignores it.
  const [measured, setMeasured] = useState<number | null>(null)
  // The stored length wins over the measured one, and null means that neither is known yet. In a
  // meeting of 1800 seconds without a stored length, the facts first show 1800 and no warning;
  // once the player has measured 900, they show 900 and `isCutShort` compares the two.
  const length = metadata.video_duration_seconds ?? measured
  return (
    <Recording
      name={t('review.screenRecording')}
      facts={
        <>
          <span>{formatElapsed(length ?? metadata.duration_seconds)}</span>
          {length !== null && isCutShort(length, metadata.duration_seconds) && (
            <span className={styles.short} title={t('review.videoTruncatedHint')}>
              {t('review.videoTruncated')}
            </span>
          )}
        </>
      }
      title={metadata.title}
      path={path}
      downloadHint={t('review.downloadVideo')}
    >
      {/* biome-ignore lint/a11y/useMediaCaption: the transcript is a tab away */}
      <video
        controls
        controlsList="nodownload"
        preload="metadata"
        aria-label={t('review.screenRecording')}
        src={localFileAddress(path)}
        onLoadedMetadata={event => fixMediaDuration(event.currentTarget, FIRST_PICTURE)}
        onDurationChange={({ currentTarget: { duration } }) => {
          if (Number.isFinite(duration) && duration > 0) setMeasured(Math.round(duration))
        }}
      >
        {t('failures.videoUnsupported')}
      </video>
    </Recording>
  )
}

interface RecordingProps {
  name: string
  /**
   * Drawn inside a `<p>`, so only inline content such as spans fits here.
   */
  facts: ReactNode
  /** The meeting's title, for the name of the copy. */
  title: string
  /**
   * Used twice by the download: it says which file to copy, and its extension ends the name of the
   * copy.
   */
  path: string
  downloadHint: string
  children: ReactNode
}

function Recording({ name, facts, title, path, downloadHint, children }: RecordingProps) {
  const t = useTranslate()
  return (
    <div className={styles.recording}>
      <div className={`${layout.fields} ${styles.head}`}>
        <h2>{name}</h2>
        <p className={styles.facts}>{facts}</p>
        <Button variant="ghost" size="sm" title={downloadHint} onClick={() => void download(path, title)}>
          <Download size={15} aria-hidden />
          {t('review.download')}
        </Button>
      </div>
      {children}
    </div>
  )
}

/** The library asks where the copy goes. */
async function download(path: string, title: string): Promise<void> {
  // The suggested name is built from both values: the title "Q3: Plan / Budget" and a path ending
  // in ".webm" give "Q3_Plan_Budget.webm".
  const result = await resultOf(bridge()?.files.downloadRecording(path, recordingFileName(title, path)))
  if (result.success) return
  // The raw error goes to the console; the toast gets the translated sentence, followed by the
  // reason if there is one.
  console.error('Download failed:', result.error)
  showToast(refusalText('failures.download', result), 'error')
}
