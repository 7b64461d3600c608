// The protocol counts keys as macOS does; X names them by key symbols.

import {
  macKeyCodes as keys,
  MAC_CHARACTERS,
  MAC_FUNCTION_KEYS,
} from '../../common/dictation/keys/key-codes.ts'
import { xlib } from '../../platform/x11/xlib.ts'

export const SHIFT_LEFT = 0xffe1
export const INSERT = 0xff63
const F1 = 0xffbe
export const F2 = 0xffbf

const CODES = new Map<number, number>([
  ...[...MAC_CHARACTERS.toLowerCase()].map((character, code) => [character.charCodeAt(0), code] as const),
  ...MAC_FUNCTION_KEYS.map((code, index) => [F1 + index, code] as const),
  // PC keyboards keep their Fn key to themselves; the right Ctrl key takes its place
  [0xffe4, keys.fn],
  [0xffe3, keys.leftControl],
  [SHIFT_LEFT, keys.leftShift],
  [0xffe2, keys.rightShift],
  [0xffe9, keys.leftOption],
  [0xffea, keys.rightOption],
  [0xfe03, keys.rightOption], // AltGr
  [0xffeb, keys.leftCommand],
  [0xffec, keys.rightCommand],
  [0xffe5, keys.capsLock],
  [0xff1b, keys.escape],
  [0x20, keys.space],
  [0xff22, keys.eisu], // Muhenkan
  [0xff23, keys.kana], // Henkan
  [0xff0d, 36], // Enter
  [0xff09, 48], // Tab
  [0xff08, 51], // Backspace
  [0xff51, 123], // the arrows
  [0xff53, 124],
  [0xff54, 125],
  [0xff52, 126],
])
/** Keys that a Mac doesn't have are counted from here by their X key code. */
export const OTHER_KEYS = 256

export function protocolCode(keysym: number, keycode: number): number {
  return CODES.get(keysym) ?? OTHER_KEYS + keycode
}

/** The application knows only the names of a Mac's keys. */
export function labelOf(code: number, keysym: number): { label?: string } {
  if (code < OTHER_KEYS) return {}
  // up to there the symbols are the characters of Latin-1, and from 0x1000000 on those of Unicode
  if (keysym > 0x20 && keysym < 0x100) return { label: String.fromCharCode(keysym) }
  if (keysym > 0x1000000) return { label: String.fromCodePoint(keysym - 0x1000000) }
  const name: string | null = xlib.XKeysymToString(keysym)
  return name ? { label: name.replaceAll('_', ' ') } : {}
}

export function xKeycode(code: number, keycodeOf: (keysym: number) => number): number {
  return code >= OTHER_KEYS
    ? code - OTHER_KEYS
    : keycodeOf([...CODES].find(entry => entry[1] === code)?.[0] ?? 0)
}
