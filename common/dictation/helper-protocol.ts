// What the application and the helper program say to each other: one JSON object a line.
import { isRecord, parseJson } from '../values.ts'
import {
  BINDING_ACTIONS,
  type BindingAction,
  type HotkeyBinding,
  type HotkeyTrigger,
} from './keys/bindings.ts'
import { INSERT_FAILURES, type InsertFailure } from './types.ts'

export type HelperStatus = 'stopped' | 'starting' | 'ready' | 'restarting' | 'failed'

export const PERMISSION_KINDS = ['microphone', 'inputMonitoring', 'accessibility'] as const
export type PermissionKind = (typeof PERMISSION_KINDS)[number]

/** How much of the text before the caret is ever looked at. */
export const BEFORE_CARET_CHARS = 300
/** Enough to see what the next word is. */
export const AFTER_CARET_CHARS = 40

export interface HelperPermissions {
  microphone: 'granted' | 'denied' | 'undetermined'
  inputMonitoring: boolean
  accessibility: boolean
}

export interface HelperBindingEntry {
  action: BindingAction
  style?: 'toggle'
  type: HotkeyTrigger['kind']
  keyCode?: number
  modifiers?: string[]
  button?: number
}

export interface RecordedKey {
  type: 'modifier' | 'chord' | 'combo' | 'mouse'
  phase: 'down' | 'up' | 'flags'
  keyCode?: number
  modifiers?: string[]
  button?: number
  label?: string
  down?: boolean
}

export interface FocusedContext {
  bundleId: string | null
  appName: string | null
  processName: string | null
  before: string
  /** What follows on the line of the caret or selection. Absent where that isn't known. */
  after?: string
  /** The end of the selection, which the new text replaces. */
  replaced?: string
  secure: boolean
  focused: boolean
  host: string | null
  /** Tells the windows of one program apart. */
  window?: number
  /** The page has a host, but no public name: "localhost", a bare name, one with a port. */
  hostRefused?: boolean
}

/** Where a text belongs. Without it, it goes to whatever has the focus. */
export interface InsertPlace {
  target?: string
  window?: number
  /** When the speaker ended: a key or click after that may have moved the caret. */
  since?: number
}

export type DictationHelperCommand =
  | { cmd: 'quit' | 'permissions' | 'startCapture' | 'stopCapture' | 'cancelInsert' }
  /** The answers carry the id. */
  | { cmd: 'context'; id?: number }
  | { cmd: 'hotkeyCapture' | 'record'; on: boolean }
  | { cmd: 'configure'; bindings: HelperBindingEntry[] }
  | { cmd: 'warm'; seconds: number }
  /** `speaking`: the next press of the key ends a dictation. Otherwise the last one is being written. */
  | { cmd: 'session'; active: boolean; speaking?: boolean }
  | { cmd: 'requestPermission'; kind: PermissionKind }
  | ({ cmd: 'insert'; id: number; text: string } & InsertPlace)
  | { cmd: 'observe'; id: number; text: string }
  | { cmd: 'selection'; id: number }

export type DictationHelperEvent =
  | { evt: 'ready'; version: number }
  | { evt: 'keyDown' | 'keyUp'; t: number; action: BindingAction }
  | { evt: 'cancel'; reason: string }
  /** A modifier is down that will start a dictation when it is released, unless it becomes part of a shortcut. */
  | { evt: 'armed'; on: boolean }
  /** The helper's own microphone, in base64. The pill records instead, so these are only counted. */
  | { evt: 'audio'; seq: number; pcm: string }
  | { evt: 'level'; rms: number }
  | { evt: 'inserted'; id: number; result: 'pasted' | 'axInserted' | 'unverified' }
  | { evt: 'insertFailed'; id: number; reason: InsertFailure }
  /** `fieldFollows`: the names come first, since the field's program may be slow to answer. */
  | ({ evt: 'context'; id?: number; fieldFollows?: boolean } & FocusedContext)
  | ({ evt: 'permissions' } & HelperPermissions)
  | { evt: 'observed'; id: number; text: string }
  /** Unreadable: something is selected, but its text is not known, or not all of it. */
  | { evt: 'selection'; id: number; text: string | null; unreadable?: boolean }
  | { evt: 'recorded'; key: RecordedKey }
  | { evt: 'unboundModifier'; keyCode: number }
  | { evt: 'error'; code: string }

export function helperBindings(bindings: readonly HotkeyBinding[]): HelperBindingEntry[] {
  return bindings.flatMap(({ action, style, trigger }) =>
    trigger
      ? {
          action,
          ...(style === 'toggle' && { style }),
          type: trigger.kind,
          ...('code' in trigger && { keyCode: trigger.code }),
          ...('mods' in trigger && { modifiers: [...trigger.mods].sort() }),
          ...('button' in trigger && { button: trigger.button }),
        }
      : [],
  )
}

export function normalizeHelperHost(value: unknown): string | null {
  if (typeof value !== 'string') return null
  const host = value
    .trim()
    .toLowerCase()
    .replace(/^www\./, '')
  return host.length <= 253 && /^[a-z0-9](?:[a-z0-9-]{0,62}\.)+[a-z0-9-]{1,63}$/.test(host) ? host : null
}

const isNumber = (value: unknown): value is number => Number.isFinite(value)
const textOr = <T>(value: unknown, fallback: T) => (typeof value === 'string' ? value : fallback)
const among = <const T>(choices: readonly T[], value: unknown) => choices.find(choice => choice === value)

/** Null for a line that is to be dropped. */
export function parseHelperEvent(line: string): DictationHelperEvent | null {
  const raw = parseJson(line)
  if (!isRecord(raw)) return null
  const { evt, id, text } = raw
  switch (evt) {
    case 'ready':
      return isNumber(raw.version) ? { evt, version: raw.version } : null
    case 'keyDown':
    case 'keyUp':
      return isNumber(raw.t) ? { evt, t: raw.t, action: among(BINDING_ACTIONS, raw.action) ?? 'hold' } : null
    case 'cancel':
      return { evt, reason: textOr(raw.reason, 'unknown') }
    case 'armed':
      return { evt, on: raw.on === true }
    case 'audio':
      return isNumber(raw.seq) && typeof raw.pcm === 'string' ? { evt, seq: raw.seq, pcm: raw.pcm } : null
    case 'level':
      return isNumber(raw.rms) ? { evt, rms: raw.rms } : null
    case 'inserted':
      return isNumber(id)
        ? { evt, id, result: among(['pasted', 'axInserted'], raw.result) ?? 'unverified' }
        : null
    case 'insertFailed': {
      const given = raw.reason === 'targetChanged' ? 'noField' : raw.reason
      const reason = among(INSERT_FAILURES, given) ?? 'appError'
      return isNumber(id) ? { evt, id, reason } : null
    }
    case 'context':
      return {
        evt,
        ...readContext(raw),
        ...(isNumber(id) && { id }),
        ...(raw.fieldFollows === true && { fieldFollows: true }),
      }
    case 'permissions':
      return {
        evt,
        microphone: among(['granted', 'denied'], raw.microphone) ?? 'undetermined',
        inputMonitoring: raw.inputMonitoring === true,
        accessibility: raw.accessibility === true,
      }
    case 'observed':
      return isNumber(id) && typeof text === 'string' ? { evt, id, text } : null
    case 'selection':
      return isNumber(id)
        ? { evt, id, text: textOr(text, null), ...(raw.unreadable === true && { unreadable: true }) }
        : null
    case 'recorded': {
      const key = readRecordedKey(raw.key)
      return key && { evt, key }
    }
    case 'unboundModifier':
      return isNumber(raw.keyCode) ? { evt, keyCode: raw.keyCode } : null
    case 'error':
      return { evt, code: textOr(raw.code, 'unknown') }
    default:
      return null
  }
}

function readContext(raw: Record<string, unknown>): FocusedContext {
  const host = normalizeHelperHost(raw.host)
  return {
    bundleId: textOr(raw.bundleId, null),
    appName: textOr(raw.appName, null),
    processName: textOr(raw.processName, null),
    before: textOr(raw.before, ''),
    ...(typeof raw.after === 'string' && { after: raw.after }),
    ...(typeof raw.replaced === 'string' && { replaced: raw.replaced }),
    secure: raw.secure === true,
    focused: raw.focused !== false,
    host,
    ...(isNumber(raw.window) && { window: raw.window }),
    ...(host === null && textOr(raw.host, '').trim() !== '' && { hostRefused: true }),
  }
}

function readRecordedKey(raw: unknown): RecordedKey | null {
  if (!isRecord(raw)) return null
  const type = among(['modifier', 'chord', 'combo', 'mouse'], raw.type)
  const phase = among(['down', 'up', 'flags'], raw.phase)
  if (!type || !phase) return null
  const { keyCode, modifiers, button, label, down } = raw
  return {
    type,
    phase,
    ...(isNumber(keyCode) && { keyCode }),
    ...(Array.isArray(modifiers) && { modifiers: modifiers.filter(name => typeof name === 'string') }),
    ...(isNumber(button) && { button }),
    ...(typeof label === 'string' && { label }),
    ...(typeof down === 'boolean' && { down }),
  }
}
