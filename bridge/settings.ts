/*
 * Gives a page the settings and, by slot, the API keys.
 */
import type { SecretSlot, Settings } from '../common/settings.ts'
import { request } from './contract.ts'

/**
 * `get` returns `unknown` and `set` accepts any string as key, so the compiler checks neither
 * value and callers must narrow what they read.
 */
export const settings = {
  get: request<[key: keyof Settings], unknown>(),
  getAll: request<[], Settings>(),
  set: request<[key: string, value: unknown]>(),
  setApiKey: request<[slot: SecretSlot, value: string]>(),
  getApiKey: request<[slot: SecretSlot], string | null>(),
  hasApiKey: request<[slot: SecretSlot], boolean>(),
  /** Returns the chosen folder, or null when the user cancelled. */
  chooseSavePath: request<[], string | null>(),
}
