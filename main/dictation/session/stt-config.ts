/*
 * Prepares what a live speech-to-text attempt starts with: the model, the language hints and the
 * context that helps recognition. The model is chosen from a setting and a backend proposal, and
 * the result is serialized into one configuration message.
 */
import { packTerms } from '../../../common/dictation/learning/term-ranking.ts'
import { KNOWN_STT_MODELS } from '../../../common/dictation/settings.ts'
import type { AppCategory } from '../../../common/dictation/types.ts'
import { DEFAULT_MODELS } from '../../../common/providers.ts'
import { STT_CONTEXT_TERMS, sessionConfig } from '../../speech/service-protocol.ts'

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
  model: string
  languageHints: string[]
  terms: string[]
  context?: { general: Array<{ key: string; value: string }>; text?: string }
}

/**
 * Checks the shape only: 'stt-rt-v4' and 'stt-rt-v12' pass, 'stt-rt-v123' does not.
 */
export const isSttModelName = (name: unknown): name is string =>
  typeof name === 'string' && /^stt-rt-v\d{1,2}$/.test(name)

/**
 * A chosen model counts only if it is in the known list; otherwise a well-formed backend name is
 * used, then the default.
 */
export function pickSttModel(chosen: string, fromBackend: string | null): string {
  return (
    KNOWN_STT_MODELS.find(model => model === chosen) ??
    (isSttModelName(fromBackend) ? fromBackend : DEFAULT_MODELS.modelSttLive)
  )
}

/** The first frame of every attempt. The key went with the upgrade request. */
export function buildSttConfig({ model, languageHints, terms, context }: SttOptions): string {
  const packed = packTerms({ starred: [...STT_CONTEXT_TERMS, ...terms] })
  // `terms` comes after the spread so that the packed list is the one sent. A missing `context`
  // spreads to nothing.
  return sessionConfig(model, languageHints, { context: { ...context, terms: packed } })
}
