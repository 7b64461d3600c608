import { asBytes, type ByteSource, plainRequest, request, send, signal } from './contract.ts'

export interface TempAudioFinalizeResult {
  success: true
  /** The file with the running recording; null when none was open. */
  data: string | null
  bytes: number
}

/** The copy of a running recording that outlives a crash. Each slice follows the one sent before. */
export const audioTemp = {
  startTemp: request<[meetingId: string]>('audio:startTemp'),
  sendChunk: send<[bytes: ByteSource], [Uint8Array]>('audio:chunk', bytes => [asBytes(bytes)]),
  finalize: plainRequest<[], TempAudioFinalizeResult>('audio:finalize'),
  /** The meeting is saved or thrown away. */
  discardTemp: request<[meetingId: string]>('audio:discardTemp'),
  /** The recording is over, and its copy waits for the next recovery. */
  releaseActive: request<[meetingId: string]>('audio:releaseActive'),
  /** It can't be written at the moment. */
  onFailed: signal(),
}
