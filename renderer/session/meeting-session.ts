import type { ScreenCaptureConfig } from '../../common/screen-capture.ts'

export interface StartMeetingOptions {
  microphoneId: string
  screenConfig?: ScreenCaptureConfig
  expectedSpeakers: number
  /** Everybody sits in one room and is heard through the microphone. */
  inPerson: boolean
}

/** Rejects with words for the user; the caller shows them. */
export async function startMeeting(_options: StartMeetingOptions): Promise<void> {}

export function pauseMeeting(): void {}

export function resumeMeeting(): void {}

/** Never rejects: whatever fails is told, and the recording is kept for recovery. */
export async function stopMeeting(): Promise<void> {}
