/*
 * Defines what an export can end in and maps error codes to texts.
 */
import { ownValue } from '../../common/values.ts'
import { usePassing } from '../kit/passing.ts'
import type { TextKey } from '../texts/dictionary.ts'

/**
 * Codes missing here get the general failure text.
 */
const ERROR_TEXTS: Record<string, TextKey> = {
  offline: 'minutes.errorOffline',
  timeout: 'minutes.errorTimeout',
  rate_limited: 'minutes.errorRateLimited',
  too_large: 'minutes.errorTooLarge',
  sign_in_required: 'minutes.errorSignIn',
  no_transcript: 'minutes.errorNoTranscript',
  save_failed: 'minutes.errorSave',
}

/** `counts` only for an archive. */
export type ExportOutcome =
  { error: TextKey } | { path: string; counts?: { exported: number; skipped: number } }

/**
 * The error case has to be tested first, since that variant has no counts. An error gets the
 * smallest number, an archive with its two counts the largest.
 */
export function useExportOutcome() {
  return usePassing<ExportOutcome>(outcome => ('error' in outcome ? 8000 : outcome.counts ? 15_000 : 12_000))
}

/**
 * The bulk wording is checked before the table, which holds the text for a single meeting under
 * the same code.
 */
export function minutesErrorKey(code = '', isBulk = false): TextKey {
  if (isBulk && code === 'no_transcript') return 'minutes.bulkErrorNoTranscript'
  return ownValue(ERROR_TEXTS, code) ?? 'minutes.errorFailed'
}
