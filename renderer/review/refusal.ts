import type { IpcResult } from '../../bridge/contract.ts'
import type { TextKey } from '../texts/dictionary.ts'
import { translateNow } from '../texts/translate.ts'

/** What didn't work, and the reason as the service gives it. */
export function refusalText(what: TextKey, answer: IpcResult<unknown>): string {
  const reason = answer.success ? undefined : answer.error
  return reason ? `${translateNow(what)} ${reason}` : translateNow(what)
}
