import { PRODUCT_NAME } from '../../common/product.ts'
import { SAMPLE_RATE } from '../../common/sound/pcm.ts'
import { isRecord, parseJson } from '../../common/values.ts'
import type { SttToken } from './tokens.ts'

// What the speech service and we say to each other: first the configuration, then sound as binary frames, at the
// end an empty text. The service answers with tokens and with how much of the sound it has dealt with.

/** Words that recognition would not know. */
export const STT_CONTEXT_TERMS = [PRODUCT_NAME]
export const KEEPALIVE = JSON.stringify({ type: 'keepalive' })
export const END_OF_SOUND = ''

/** The first frame of every connection; `more` is what meetings and dictations don't share. */
export function sessionConfig(model: string, languageHints: readonly string[], more: object): string {
  return JSON.stringify({
    model,
    audio_format: 'pcm_s16le',
    sample_rate: SAMPLE_RATE,
    num_channels: 1,
    ...(languageHints.length > 0 && { language_hints: languageHints }),
    enable_language_identification: true,
    enable_endpoint_detection: false,
    ...more,
  })
}

export interface SttReply {
  tokens: SttToken[]
  /** Milliseconds of this connection's sound that were heard, and whose text is final. */
  heardMs?: number
  finalMs?: number
  finished: boolean
  /** The service refuses to go on; the connection ends after this. The codes are those of HTTP. */
  error?: { code?: number; message: string }
}

/** Null for what is no reply. */
export function readReply(text: string): SttReply | null {
  const reply = parseJson(text)
  if (!isRecord(reply)) return null
  const { tokens, total_audio_proc_ms, final_audio_proc_ms, finished, error_code, error_message } = reply
  const failed = typeof error_code === 'number' || error_message !== undefined
  return {
    tokens: Array.isArray(tokens) ? tokens.filter(isToken) : [],
    heardMs: numberOf(total_audio_proc_ms),
    finalMs: numberOf(final_audio_proc_ms),
    finished: finished === true,
    error: failed
      ? { code: numberOf(error_code), message: String(error_message || `STT error ${error_code}`) }
      : undefined,
  }
}

/** Closes that mean "not with you, not now" rather than a lost connection. */
export function isRefusal(closeCode: number): boolean {
  return closeCode === 1008 || closeCode === 1011 || closeCode >= 4000
}

function isToken(token: unknown): token is SttToken {
  return isRecord(token) && typeof token.text === 'string'
}

function numberOf(value: unknown): number | undefined {
  return typeof value === 'number' ? value : undefined
}
