// Keys are named as the keyboards of each system print them. PC keyboards keep their Fn key to themselves,
// so on Linux the right Ctrl key takes its code and its place.
import type { HotkeyTrigger } from './bindings.ts'
import { MAC_CHARACTERS, MAC_FUNCTION_KEYS, MODIFIER_ORDER, type ModifierName } from './key-codes.ts'

type Names = Record<number, string>

/**
 * A string is taken character by character. A blank gets no name but still uses up its number, so
 * the names after it keep their right codes.
 */
const numbered = (first: number, names: Iterable<string>): Names =>
  Object.fromEntries([...names].flatMap((name, index) => (name === ' ' ? [] : [[first + index, name]])))

/**
 * Later entries win over earlier ones. Codes such as 36 and 49 are blank or absent in the runs
 * above and are filled in singly.
 */
const macKeyNames: Names = {
  ...numbered(0, MAC_CHARACTERS),
  ...Object.fromEntries(MAC_FUNCTION_KEYS.map((code, index) => [code, `F${index + 1}`])),
  ...numbered(53, ['Esc', 'Right Command', 'Left Command', 'Left Shift', 'Caps Lock', 'Left Option']),
  ...numbered(59, ['Left Control', 'Right Shift', 'Right Option', 'Right Control', 'Fn']),
  ...numbered(123, ['Left Arrow', 'Right Arrow', 'Down Arrow', 'Up Arrow']),
  36: 'Return',
  48: 'Tab',
  49: 'Space',
  51: 'Delete',
  102: '英数',
  104: 'かな',
}

/**
 * Only the length of the function key list is used here, because the codes run on from 112 for F1
 * to 123 for F12.
 */
const winKeyNames: Names = {
  ...numbered(48, '0123456789'),
  ...numbered(65, 'ABCDEFGHIJKLMNOPQRSTUVWXYZ'),
  ...numbered(91, ['Left Win', 'Right Win']),
  ...numbered(
    112,
    MAC_FUNCTION_KEYS.map((_, index) => `F${index + 1}`),
  ),
  ...numbered(160, ['Left Shift', 'Right Shift', 'Left Ctrl', 'Right Ctrl', 'Left Alt', 'Right Alt']),
  8: 'Backspace',
  9: 'Tab',
  13: 'Enter',
  27: 'Esc',
  32: 'Space',
}

/**
 * Linux shares the Mac codes, so only the names that differ are replaced.
 */
const linuxKeyNames: Names = {
  ...macKeyNames,
  36: 'Enter',
  51: 'Backspace',
  54: 'Right Super',
  55: 'Left Super',
  58: 'Left Alt',
  59: 'Left Ctrl',
  61: 'Right Alt',
  63: 'Right Ctrl',
}

/**
 * Every system names all the modifiers, even those of the other layout, so a trigger that holds
 * 'win' still reads as Command on a Mac.
 */
const modifierNames: Record<string, Record<ModifierName, string>> = {
  darwin: {
    fn: 'Fn',
    control: 'Control',
    win: 'Command',
    option: 'Option',
    alt: 'Option',
    shift: 'Shift',
    command: 'Command',
  },
  win32: { fn: 'Fn', control: 'Ctrl', win: 'Win', option: 'Alt', alt: 'Alt', shift: 'Shift', command: 'Win' },
  linux: {
    fn: 'Right Ctrl',
    control: 'Left Ctrl',
    win: 'Super',
    option: 'Alt',
    alt: 'Alt',
    shift: 'Shift',
    command: 'Super',
  },
}

function keyName(code: number, system: string): string {
  const names = system === 'win32' ? winKeyNames : system === 'linux' ? linuxKeyNames : macKeyNames
  // A code without a name is still shown, for example as "Key 200".
  return names[code] ?? `Key ${code}`
}

function modifierLabels(mods: readonly ModifierName[], system: string): string[] {
  // An unknown system falls back to the Mac names, as in keyName.
  const names = modifierNames[system] ?? modifierNames.darwin!
  // Goes through the fixed order and not the given one: ['shift', 'fn'] reads Fn, then Shift, and
  // a repeated name shows once.
  return MODIFIER_ORDER.filter(name => mods.includes(name)).map(name => names[name])
}

/**
 * The caller supplies the wording that isn't a key name.
 */
interface TriggerTexts {
  none: string
  doubleTap: (key: string) => string
  mouse: (button: number) => string
}

export function describeTrigger(
  trigger: HotkeyTrigger | null | undefined,
  system: string,
  texts: TriggerTexts,
): string {
  switch (trigger?.kind) {
    // Reached for null as well as for a missing trigger.
    case undefined:
      return texts.none
    case 'modifier':
      return keyName(trigger.code, system)
    case 'doubleTap':
      return texts.doubleTap(keyName(trigger.code, system))
    case 'chord':
      return modifierLabels(trigger.mods, system).join(' + ')
    case 'combo': {
      // The recorded label comes before the table; one that is only white space is ignored.
      const key = trigger.label?.trim().toUpperCase() || keyName(trigger.code, system)
      // Control and Option with code 35 and no label give "Control + Option + P" on a Mac. Without
      // modifiers, the key stands alone.
      return [...modifierLabels(trigger.mods, system), key].join(' + ')
    }
    case 'mouse':
      return texts.mouse(trigger.button)
  }
}
