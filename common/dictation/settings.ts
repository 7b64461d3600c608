import { fieldsOf } from '../values.ts'
import { type HotkeyBinding, mergeBindings } from './keys/bindings.ts'
import {
  APP_CATEGORIES,
  type AppCategory,
  type KeyLayout,
  WRITING_STYLES,
  type WritingStyle,
} from './types.ts'

export const KNOWN_STT_MODELS = ['stt-rt-v5', 'stt-rt-v6'] as const
const DEFAULT_LANGUAGE_HINTS = ['ja', 'en']
/** Null keeps rows for ever. */
export const HISTORY_RETENTION_CHOICES = [7, 30, 90, null] as const

type CategoryStyles = Record<AppCategory, WritingStyle>

const DEFAULT_CATEGORY_STYLES: Readonly<CategoryStyles> = {
  chat: 'casual',
  ai: 'casual',
  email: 'formal',
  code: 'neutral',
  terminal: 'neutral',
  notes: 'neutral',
  docs: 'neutral',
}

export interface DictationSettings {
  enabled: boolean
  onboarded: boolean
  launchAtLogin: boolean
  /** The user chose `launchAtLogin`, so turning dictation on leaves it alone. */
  launchAtLoginDecided: boolean
  bindings: HotkeyBinding[]
  languageHints: string[]
  styles: CategoryStyles
  useSurroundingText: boolean
  historyEnabled: boolean
  historyRetentionDays: (typeof HISTORY_RETENTION_CHOICES)[number]
  saveAudio: boolean
  sounds: boolean
  warmSeconds: number
  autoLearn: boolean
  /** Null: the microphone of meetings. */
  micDeviceId: string | null
  verbatim: boolean
  verbatimDecided: boolean
  sttModel: 'auto' | (typeof KNOWN_STT_MODELS)[number]
  latinNames: boolean
}

export function styleFor(category: AppCategory, styles?: Partial<CategoryStyles>): WritingStyle {
  return styles?.[category] ?? DEFAULT_CATEGORY_STYLES[category]
}

/** Complete, valid settings out of anything: a field that is missing or wrong takes its default. */
export function normalizeDictationSettings(value: unknown, keyLayout: KeyLayout): DictationSettings {
  const given = fieldsOf(value)
  const flag = (name: keyof DictationSettings, fallback: boolean) => {
    const stored = given[name]
    return typeof stored === 'boolean' ? stored : fallback
  }
  const { warmSeconds, micDeviceId } = given
  const historyEnabled = flag('historyEnabled', true)
  const verbatimDecided = given.verbatimDecided === true
  return {
    enabled: flag('enabled', false),
    onboarded: flag('onboarded', false),
    launchAtLogin: flag('launchAtLogin', false),
    launchAtLoginDecided: flag('launchAtLoginDecided', false),
    bindings: mergeBindings(given.bindings, keyLayout),
    languageHints: normalizeHints(given.languageHints),
    styles: normalizeStyles(given.styles),
    useSurroundingText: flag('useSurroundingText', true),
    historyEnabled,
    historyRetentionDays: oneOf(HISTORY_RETENTION_CHOICES, given.historyRetentionDays, 30),
    saveAudio: historyEnabled && given.saveAudio === true,
    sounds: flag('sounds', true),
    warmSeconds: Number.isFinite(warmSeconds)
      ? Math.max(0, Math.min(300, Math.round(Number(warmSeconds))))
      : 30,
    autoLearn: flag('autoLearn', true),
    micDeviceId:
      typeof micDeviceId === 'string' && micDeviceId && micDeviceId.length <= 256 ? micDeviceId : null,
    verbatim: verbatimDecided && flag('verbatim', false),
    verbatimDecided,
    sttModel: oneOf<DictationSettings['sttModel']>(KNOWN_STT_MODELS, given.sttModel, 'auto'),
    latinNames: flag('latinNames', true),
  }
}

export function enableSettings(settings: DictationSettings): DictationSettings {
  const launchAtLogin = settings.launchAtLoginDecided ? settings.launchAtLogin : true
  return { ...settings, enabled: true, onboarded: true, launchAtLogin, launchAtLoginDecided: true }
}

function oneOf<T>(choices: readonly T[], value: unknown, fallback: T): T {
  return choices.includes(value as T) ? (value as T) : fallback
}

function normalizeHints(value: unknown): string[] {
  if (!Array.isArray(value)) return [...DEFAULT_LANGUAGE_HINTS]
  return [...new Set(value.filter(code => typeof code === 'string' && /^[a-z]{2,3}$/.test(code)))].slice(0, 6)
}

function normalizeStyles(value: unknown): CategoryStyles {
  const given = fieldsOf(value)
  const styles = { ...DEFAULT_CATEGORY_STYLES }
  for (const category of APP_CATEGORIES)
    styles[category] = oneOf(WRITING_STYLES, given[category], styles[category])
  return styles
}
