import { plainRequest, request } from './contract.ts'

export const screen = {
  listSources: request<[], unknown>(),
  prepareCapture: request<[unknown], unknown>(),
  openPermissions: plainRequest(),
}
