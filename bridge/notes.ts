import { listener, request } from './contract.ts'

export const notes = {
  savePartial: request<[unknown, unknown], unknown>(),
  translateTranscript: request<[unknown, unknown], unknown>('transcript:translate'),
  get: request<[unknown], unknown>(),
  rolling: request<[unknown], unknown>(),
  generate: request<[unknown, unknown], unknown>(),
  translate: request<[unknown, unknown, unknown], unknown>(),
  onUpdated: listener<unknown>(),
}
