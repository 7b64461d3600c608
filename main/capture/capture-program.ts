/** What a running capture tells. */
interface CaptureEvents {
  /** Outputs that play at the same time tell their chunks apart by an id. */
  data: (chunk: Uint8Array, output?: string) => void
  /** The program ended or failed by itself after it had started. */
  ended: (reason: string) => void
}

/** An outside program that hands over what the computer plays: 16-bit samples of one channel, 16,000 a second. */
export interface CaptureProgram {
  /** Fails when no sound will come. */
  started: Promise<void>
  stop: () => void
}

export type OpenCapture = (events: CaptureEvents) => CaptureProgram

export const CHUNK_MS = 100
