/*
 * Defines the dictation settings with their defaults and turns any stored value into a complete
 * set. `normalizeDictationSettings` takes each field by itself, so one bad value doesn't cost the
 * others; lists, styles and bindings have their own normalisers. Some switches depend on others
 * and are settled after all have been read. `enableSettings` then works on a set that is already
 * complete.
 */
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

/**
 * Typed as a full record, so a new category doesn't compile until it has a style here.
 */
const DEFAULT_CATEGORY_STYLES: Readonly<CategoryStyles> = {
  chat: 'casual',
  ai: 'casual',
  email: 'formal',
  code: 'neutral',
  terminal: 'neutral',
  notes: 'neutral',
  docs: 'neutral',
}

/** Each as it is until the user sets it. */
const SWITCHES = {
  enabled: false,
  onboarded: false,
  launchAtLogin: false,
  /** The user chose `launchAtLogin`, so turning dictation on leaves it alone. */
  launchAtLoginDecided: false,
  useSurroundingText: true,
  historyEnabled: true,
  saveAudio: false,
  sounds: true,
  autoLearn: true,
  verbatim: false,
  verbatimDecided: false,
  latinNames: true,
}

export type DictationSettings = typeof SWITCHES & {
  bindings: HotkeyBinding[]
  languageHints: string[]
  styles: CategoryStyles
  historyRetentionDays: (typeof HISTORY_RETENTION_CHOICES)[number]
  warmSeconds: number
  /** Null: the microphone of meetings. */
  micDeviceId: string | null
  sttModel: 'auto' | (typeof KNOWN_STT_MODELS)[number]
}

/**
 * Accepts partial styles, so a category that isn't set falls back to its default.
 */
export function styleFor(category: AppCategory, styles?: Partial<CategoryStyles>): WritingStyle {
  return styles?.[category] ?? DEFAULT_CATEGORY_STYLES[category]
}

/** Complete, valid settings out of anything: a field that is missing or wrong takes its default. */
export function normalizeDictationSettings(value: unknown, keyLayout: KeyLayout): DictationSettings {
  const given = fieldsOf(value)
  // A copy, as the loop writes to it and `SWITCHES` must keep the defaults.
  const switches = { ...SWITCHES }
  // Goes by the known names, so unknown fields are not carried over, and a value such as 'true' or
  // 1 leaves the default.
  for (const name of Object.keys(SWITCHES) as Array<keyof typeof SWITCHES>)
    if (typeof given[name] === 'boolean') switches[name] = given[name]
  const { warmSeconds, micDeviceId } = given
  // The order matters: `saveAudio` and `verbatim` must follow the spread to override it. Audio is
  // kept only along with history, and `verbatim` counts only once it was decided. `warmSeconds` is
  // rounded and clamped, so 1000 gives 300, -5 gives 0 and a numeric string gives 30.
  return {
    ...switches,
    saveAudio: switches.historyEnabled && switches.saveAudio,
    verbatim: switches.verbatimDecided && switches.verbatim,
    bindings: mergeBindings(given.bindings, keyLayout),
    languageHints: normalizeHints(given.languageHints),
    styles: normalizeStyles(given.styles),
    historyRetentionDays: oneOf(HISTORY_RETENTION_CHOICES, given.historyRetentionDays, 30),
    warmSeconds: Number.isFinite(warmSeconds)
      ? Math.max(0, Math.min(300, Math.round(Number(warmSeconds))))
      : 30,
    micDeviceId:
      typeof micDeviceId === 'string' && micDeviceId && micDeviceId.length <= 256 ? micDeviceId : null,
    sttModel: oneOf<DictationSettings['sttModel']>(KNOWN_STT_MODELS, given.sttModel, 'auto'),
  }
}

export function enableSettings(settings: DictationSettings): DictationSettings {
  // Turned on at the first enabling unless the user has chosen. The choice is then marked as
  // decided, so enabling again keeps whatever is set by then.
  const launchAtLogin = settings.launchAtLoginDecided ? settings.launchAtLogin : true
  return { ...settings, enabled: true, onboarded: true, launchAtLogin, launchAtLoginDecided: true }
}

/**
 * `includes` doesn't convert, so '30' is not 30. A null that is among the choices is returned as a
 * valid value and not replaced by the fallback.
 */
function oneOf<T>(choices: readonly T[], value: unknown, fallback: T): T {
  return choices.includes(value as T) ? (value as T) : fallback
}

function normalizeHints(value: unknown): string[] {
  if (!Array.isArray(value)) return [...DEFAULT_LANGUAGE_HINTS]
  // Duplicates go before the cut, so they don't use up the six places. An array without a valid
  // code gives an empty list, not the defaults.
  return [...new Set(value.filter(code => typeof code === 'string' && /^[a-z]{2,3}$/.test(code)))].slice(0, 6)
}

function normalizeStyles(value: unknown): CategoryStyles {
  const given = fieldsOf(value)
  const styles = { ...DEFAULT_CATEGORY_STYLES }
  // The fallback is read from the same copy before it is overwritten, so a wrong style leaves that
  // category's default.
  for (const category of APP_CATEGORIES)
    styles[category] = oneOf(WRITING_STYLES, given[category], styles[category])
  return styles
}
