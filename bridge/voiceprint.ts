import { request } from './contract.ts'

export const voiceprint = {
  list: request<[], unknown>(),
  enroll: request<[unknown, unknown, unknown, unknown, unknown], unknown>(),
  enrollSample: request<[unknown, unknown, unknown], unknown>(),
  identify: request<[unknown, unknown, unknown], unknown>(),
  remove: request<[unknown], unknown>(),
  recordCorrection: request<[unknown, unknown, unknown, unknown, unknown], unknown>(),
}
