import { request } from './contract.ts'

export const share = {
  create: request<[unknown, unknown], unknown>(),
  get: request<[unknown], unknown>(),
  prepare: request<[unknown], unknown>(),
  import: request<[unknown], unknown>(),
}
