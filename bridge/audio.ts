import { request } from './contract.ts'

/** "granted", "denied", "restricted", or another word of the system's own. */
export interface CapturePermissions {
  microphone: string
  screen: string
}

export const audio = {
  checkPermissions: request<[], CapturePermissions>(),
  /** Asks the user where the system does that; true when the microphone may be used. */
  requestMicrophonePermission: request<[], boolean>(),
}
