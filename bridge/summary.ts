import { request } from './contract.ts'

export const summary = {
  generate: request<[unknown], unknown>(),
  regenerate: request<[unknown], unknown>(),
  title: request<[unknown], unknown>(),
}
