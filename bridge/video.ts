import { asBytes, type ByteSource, request, send } from './contract.ts'

export const video = {
  startTemp: request<[unknown], unknown>(),
  sendChunk: send<[bytes: ByteSource], [Uint8Array]>('video:chunk', bytes => [asBytes(bytes)]),
  finalize: request<[], unknown>(),
  cancel: request<[], unknown>(),
}
