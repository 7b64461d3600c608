/*
 * Shows the live camera stream, muted, while the screen is recorded with the camera enabled and a
 * stream exists.
 */
import { useMeetingStore } from '../store/meeting-store.ts'
import styles from './CameraPreview.module.css'
import { getCameraStream } from './video-source.ts'

/** What the camera records, in a corner of the live meeting. */
export function CameraPreview() {
  const isOn = useMeetingStore(store => store.isRecordingScreen && store.screenCaptureConfig?.cameraEnabled)
  return isOn && getCameraStream() ? (
    <video ref={showCamera} className={styles.preview} autoPlay muted playsInline />
  ) : null
}

/**
 * React passes null when the video goes away. Being defined outside the component, the function
 * isn't called again on each render.
 */
function showCamera(video: HTMLVideoElement | null): void {
  if (video) video.srcObject = getCameraStream()
}
