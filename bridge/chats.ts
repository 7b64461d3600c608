import { request } from './contract.ts'

export const chats = {
  list: request<[], unknown>(),
  get: request<[unknown], unknown>(),
  save: request<[unknown], unknown>(),
  delete: request<[unknown], unknown>(),
}
