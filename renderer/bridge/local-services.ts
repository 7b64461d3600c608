import { bridge } from './pellwyn.ts'

/** The backend is the stand-in on this computer, so nothing sent to it reaches anybody. */
export function usesLocalServices(): boolean {
  return bridge()?.webBase.startsWith('http://127.0.0.1:') ?? false
}
