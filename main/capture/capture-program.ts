/** What a running capture tells. */
interface CaptureEvents {
  data: (chunk: Uint8Array) => void
  /** The program ended or failed by itself after it had started. */
  ended: (reason: string) => void
  /** This capture may hear the wrong device now. */
  devicesChanged: () => void
}

/** An outside program that hands over what the computer plays: 16-bit samples of one channel, 16,000 a second. */
export interface CaptureProgram {
  /** Fails when no sound will come. */
  started: Promise<void>
  stop: () => void
}

export type OpenCapture = (events: CaptureEvents) => CaptureProgram

export const CHUNK_MS = 100
