export type RecordingMode = 'fullscreen' | 'window' | 'camera-screen' | 'camera-only'

/** What of the screen is recorded beside the sound; chosen before the meeting starts. */
export interface ScreenCaptureConfig {
  mode: RecordingMode
  /** A screen or window that `screen.listSources` named; none for the camera alone. */
  sourceId?: string
  cameraEnabled: boolean
  quality: '720p' | '1080p' | 'native'
}
