import { DICTATION_SAMPLE_RATE } from '../../../common/dictation/audio.ts'
import { BEFORE_CARET_CHARS } from '../../../common/dictation/helper-protocol.ts'
import { packTerms } from '../../../common/dictation/learning/term-ranking.ts'
import { DEFAULT_LANGUAGE_HINTS, KNOWN_STT_MODELS } from '../../../common/dictation/settings.ts'
import type { AppCategory } from '../../../common/dictation/types.ts'
import { PRODUCT_NAME } from '../../../common/product.ts'
import { DEFAULT_MODELS } from '../../../common/providers.ts'

const DEFAULT_STT_MODEL = DEFAULT_MODELS.modelSttLive
const MAX_GENERAL_PAIRS = 8

export const categorySettingPhrase: Record<AppCategory, string> = {
  chat: 'dictating a chat message',
  ai: 'dictating a prompt to an AI assistant',
  email: 'dictating an email',
  code: 'dictating in a code editor',
  terminal: 'dictating a terminal command',
  notes: 'dictating a note',
  docs: 'dictating a document',
}

export interface SttOptions {
  model?: string
  languageHints?: string[]
  terms?: string[]
  context?: { general: Array<{ key: string; value: string }>; text?: string }
}

export const isSttModelName = (name: unknown): name is string =>
  typeof name === 'string' && /^stt-rt-v\d{1,2}$/.test(name)

export function pickSttModel(chosen: string, fromBackend: string | null): string {
  return (
    KNOWN_STT_MODELS.find(model => model === chosen) ??
    (isSttModelName(fromBackend) ? fromBackend : DEFAULT_STT_MODEL)
  )
}

/** The first frame of every attempt. The key went with the upgrade request. */
export function buildSttConfig({
  model,
  languageHints = DEFAULT_LANGUAGE_HINTS,
  terms = [],
  context,
}: SttOptions) {
  const general = (context?.general ?? [])
    .filter(({ key, value }) => key.trim() && value.trim())
    .slice(0, MAX_GENERAL_PAIRS)
  const text = (context?.text ?? '').slice(-BEFORE_CARET_CHARS).toWellFormed()
  return {
    model: model ?? DEFAULT_STT_MODEL,
    audio_format: 'pcm_s16le',
    sample_rate: DICTATION_SAMPLE_RATE,
    num_channels: 1,
    ...(languageHints.length > 0 && { language_hints: languageHints }),
    enable_language_identification: true,
    enable_endpoint_detection: false,
    context: {
      ...(general.length > 0 && { general }),
      ...(text.trim() && { text }),
      terms: packTerms({ starred: [PRODUCT_NAME, ...terms] }),
    },
  }
}
