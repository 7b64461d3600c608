import { useEffect, useRef, useState } from 'react'
import { useTranslate } from '../texts/language.tsx'
import styles from './CameraBubble.module.css'

const CAMERA: MediaStreamConstraints = {
  video: { width: 320, height: 240, facingMode: 'user' },
  audio: false,
}

/** The page of the camera window, which is part of what a recorded screen shows. */
export function CameraBubble() {
  const t = useTranslate()
  const video = useRef<HTMLVideoElement>(null)
  const [failed, setFailed] = useState(false)
  useEffect(() => {
    let gone = false
    let stream: MediaStream | undefined
    const stop = () => {
      for (const track of stream?.getTracks() ?? []) track.stop()
    }
    navigator.mediaDevices.getUserMedia(CAMERA).then(
      opened => {
        stream = opened
        if (gone) stop()
        else if (video.current) video.current.srcObject = opened
      },
      error => {
        console.error('[CameraWindow] getUserMedia failed:', error)
        if (!gone) setFailed(true)
      },
    )
    return () => {
      gone = true
      stop()
    }
  }, [])
  return (
    <div className={styles.window}>
      <div className={styles.circle}>
        {failed ? t('capture.cameraUnavailable') : <video ref={video} autoPlay muted playsInline />}
      </div>
    </div>
  )
}
