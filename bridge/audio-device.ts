import { plainRequest } from './contract.ts'

export const audioDevice = {
  enableSystemAudio: plainRequest(),
  disableSystemAudio: plainRequest(),
  lidClosed: plainRequest<[], boolean>(),
  /** For a page that finds no device at all. */
  findAgain: plainRequest(),
}
