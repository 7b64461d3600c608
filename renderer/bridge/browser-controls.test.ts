/*
 * Checks that `isCommand` goes by the typed letter with Ctrl or Cmd, and by the key's position
 * where the layout types no Latin letter.
 */
import { expect, test } from 'vitest'
import { isCommand } from './browser-controls.ts'

const ctrl = { ctrlKey: true }
test.each([
  ['k', 'KeyK', ctrl, true],
  ['K', 'KeyK', { metaKey: true }, true],
  ['л', 'KeyK', ctrl, true],
  // Dvorak
  ['k', 'KeyV', ctrl, true],
  ['t', 'KeyK', ctrl, false],
  // AltGr on Windows
  ['ĸ', 'KeyK', { ctrlKey: true, altKey: true }, false],
])('%s on %s with %o: %s', (key, code, modifiers, expected) => {
  expect(isCommand({ key, code, ...modifiers } as KeyboardEvent, 'k')).toBe(expected)
})
