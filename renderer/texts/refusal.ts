import type { IpcResult } from '../../bridge/contract.ts'
import type { FailureCode } from '../../common/failure-codes.ts'
import { RequestError } from '../bridge/result.ts'
import type { TextKey } from './dictionary.ts'
import { translateNow } from './translate.ts'

const meanings: Record<string, TextKey | undefined> = {
  unexpected: undefined,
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
} satisfies Record<FailureCode, TextKey | undefined>

/**
 * Why a request failed, in a sentence for the user: ours for its code, else its message. Empty when there is none, so
 * that callers can say what didn't work. Pages never show `error` itself, which may be a diagnostic or a code.
 */
export function failureReason({ code = '', error = '' }: { code?: string; error?: string }): string {
  if (Object.hasOwn(meanings, code)) return meanings[code] ? translateNow(meanings[code]) : ''
  return /^[\w-]*$/.test(error) ? '' : error
}

/** The same for what was thrown: only a failed request has a reason for the user. */
export function thrownReason(error: unknown): string {
  return error instanceof RequestError ? failureReason({ code: error.code, error: error.message }) : ''
}

/** What the user has to put right at the speech service, if a request failed for that. */
export function speechProblem(failed: { code?: string; error?: string }): string | null {
  return (failed.code?.startsWith('stt_') && failed.error) || null
}

/** What didn't work, and why. */
export function refusalText(what: TextKey, result: IpcResult<unknown>): string {
  const sentence = translateNow(what)
  const space = sentence.endsWith('。') ? '' : ' '
  return `${sentence}${space}${result.success ? '' : failureReason(result)}`.trim()
}
