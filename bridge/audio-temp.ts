import { asBytes, type ByteSource, request, send } from './contract.ts'

export const audioTemp = {
  startTemp: request<[unknown], unknown>('audio:startTemp'),
  sendChunk: send<[bytes: ByteSource], [Uint8Array]>('audio:chunk', bytes => [asBytes(bytes)]),
  finalize: request<[], unknown>('audio:finalize'),
  discardTemp: request<[unknown], unknown>('audio:discardTemp'),
  releaseActive: request<[unknown], unknown>('audio:releaseActive'),
}
