import { request } from './contract.ts'

export const debug = {
  /** Returns the saved file's path, or null when the user cancelled. */
  exportLog: request<[], string | null>(),
}
