import { listener, plainRequest, signal } from './contract.ts'

export const systemAudio = {
  start: plainRequest<[], unknown>(),
  stop: plainRequest<[], unknown>(),
  restart: plainRequest<[], unknown>(),
  onData: listener<unknown>(),
  onFailed: signal(),
}
