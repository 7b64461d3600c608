import { request } from './contract.ts'

export const account = {
  delete: request<[unknown], unknown>(),
}
