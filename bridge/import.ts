import { listener, plainRequest, request } from './contract.ts'

export const importFile = {
  pickFile: request<[], unknown>(),
  releaseFile: plainRequest<[path: string]>(),
  transcribe: request<[unknown], unknown>(),
  run: request<[unknown], unknown>(),
  onProgress: listener<unknown>(),
}
