import { request } from './contract.ts'

export const trash = {
  list: request<[], unknown>(),
  restore: request<[unknown], unknown>(),
}
