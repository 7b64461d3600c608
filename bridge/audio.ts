import { request } from './contract.ts'

export const audio = {
  checkPermissions: request<[], unknown>(),
  requestMicrophonePermission: request<[], unknown>(),
}
