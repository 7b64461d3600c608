import { asBytes, type ByteSource, request, send } from './contract.ts'

/** The video of the running meeting. It is written to disk as it comes; the page keeps none of it. */
export const video = {
  startTemp: request<[meetingId: string]>(),
  sendChunk: send<[bytes: ByteSource], [Uint8Array]>('video:chunk', bytes => [asBytes(bytes)]),
  /** The file's path; null when none was open. */
  finalize: request<[], string | null>(),
  cancel: request(),
}
