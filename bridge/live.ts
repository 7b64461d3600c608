import { request, send } from './contract.ts'

export const live = {
  setContext: send<[unknown, unknown]>('live:context'),
  stop: send<[unknown]>(),
  status: request<[], unknown>(),
}
