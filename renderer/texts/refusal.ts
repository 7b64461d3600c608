import type { IpcResult } from '../../bridge/contract.ts'
import type { FailureCode } from '../../common/failure-codes.ts'
import type { TextKey } from './dictionary.ts'
import { translateNow } from './translate.ts'

const meanings: Record<string, TextKey | undefined> = {
  no_improvement: 'failures.speakersWorse',
  llm_unavailable: 'company.errors.llm_unavailable',
  llm_incomplete: 'failures.modelIncomplete',
  llm_refused: 'failures.modelRefused',
  llm_limit: 'failures.modelLimit',
  llm_key_refused: 'failures.modelKeyRefused',
  llm_no_credit: 'failures.modelNoCredit',
  llm_unknown_model: 'failures.modelUnknown',
  llm_needs_model: 'failures.modelNeeded',
  unreachable: 'company.errors.network',
  disk_full: 'failures.diskFull',
  folder_refused: 'failures.folderRefused',
} satisfies Record<FailureCode, TextKey>

/** Why a request failed: our sentence for its code, else the service's own message. */
export function failureReason({ code = '', error = '' }: { code?: string; error?: string }): string {
  const known = Object.hasOwn(meanings, code) && meanings[code]
  return known ? translateNow(known) : error
}

/** What didn't work, and why. */
export function refusalText(what: TextKey, result: IpcResult<unknown>): string {
  const sentence = translateNow(what)
  const space = sentence.endsWith('。') ? '' : ' '
  return `${sentence}${space}${result.success ? '' : failureReason(result)}`.trim()
}
