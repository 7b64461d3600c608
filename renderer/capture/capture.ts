import type { ScreenCaptureConfig } from '../../common/screen-capture.ts'

export interface CaptureResult {
  /** The sound to save; null when the copy on disk is to be taken. */
  audioData: Uint8Array | null
  /** Where the screen video lies. */
  videoData: string | null
  videoSeconds: number
}

export async function startCapture(_microphoneId: string, _screen?: ScreenCaptureConfig): Promise<void> {}

export async function stopCapture(): Promise<CaptureResult> {
  return { audioData: null, videoData: null, videoSeconds: 0 }
}

export function pauseCapture(): void {}

export function resumeCapture(): void {}
