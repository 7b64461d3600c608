/*
 * Asks once for the camera facing the user, without sound, and shows it in a circle, or a sentence
 * when the request fails.
 */
import { useEffect, useRef, useState } from 'react'
import { stopTracks } from '../kit/behaviour/stop-tracks.ts'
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
    const camera = navigator.mediaDevices.getUserMedia(CAMERA)
    camera.then(
      stream => {
        if (video.current) video.current.srcObject = stream
      },
      error => {
        console.error('[CameraWindow] getUserMedia failed:', error)
        setFailed(true)
      },
    )
    // Works on the promise and not on a stream, so that a camera granted only after unmounting is
    // stopped as well. The empty handler keeps a refusal, logged above, from coming up again as an
    // unhandled rejection.
    return () => void camera.then(stopTracks, () => {})
  }, [])
  return (
    <div className={styles.window}>
      <div className={styles.circle}>
        {failed ? t('capture.cameraUnavailable') : <video ref={video} autoPlay muted playsInline />}
      </div>
    </div>
  )
}
