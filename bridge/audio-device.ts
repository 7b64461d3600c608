import { plainRequest } from './contract.ts'

export const audioDevice = {
  enableSystemAudio: plainRequest<[], unknown>(),
  disableSystemAudio: plainRequest<[], unknown>(),
  lidClosed: plainRequest<[], unknown>(),
}
