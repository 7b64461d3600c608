import { request } from './contract.ts'

export const support = {
  submit: request<[unknown], unknown>(),
}
