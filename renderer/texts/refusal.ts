import type { IpcResult } from '../../bridge/contract.ts'
import type { TextKey } from './dictionary.ts'
import { translateNow } from './translate.ts'

/** Reasons that services give in words of their own, and what they mean to the user. */
const meanings: Array<[reason: RegExp, text: TextKey]> = [
  [/^no improvement found$/, 'failures.speakersWorse'],
  [/^LLM API error \((?:429|5\d\d)\)/, 'company.errors.llm_unavailable'],
  [/^fetch failed$/, 'company.errors.network'],
  [/^(?:ENOSPC|EDQUOT|EFBIG)\b/, 'failures.diskFull'],
  [/^(?:EACCES|EPERM|EROFS|ENOENT|EIO)\b/, 'failures.folderRefused'],
]

/** What didn't work, and why. */
export function refusalText(what: TextKey, result: IpcResult<unknown>): string {
  const reason = (!result.success && result.error) || ''
  const known = meanings.find(([pattern]) => pattern.test(reason))?.[1]
  const sentence = translateNow(what)
  const space = sentence.endsWith('。') ? '' : ' '
  return `${sentence}${space}${known ? translateNow(known) : reason}`.trim()
}
