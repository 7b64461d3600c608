import { listener, plainRequest, signal } from './contract.ts'

/** What the computer plays, the other side of a call with it, where the main process can hear it. */
export const systemAudio = {
  start: plainRequest(),
  stop: plainRequest(),
  restart: plainRequest(),
  /**
   * 16-bit samples of one channel, 16,000 a second, about 100 ms a piece. Outputs that play at the same time tell
   * their chunks apart by an id.
   */
  onData: listener<{ chunk: Uint8Array; output?: string }>(),
  /** It keeps ending, and is tried again only now and then; the microphone goes on. */
  onFailed: signal(),
}
