import { plainRequest } from './contract.ts'

export const audioDevice = {
  enableSystemAudio: plainRequest(),
  disableSystemAudio: plainRequest(),
  lidClosed: plainRequest<[], boolean>(),
}
