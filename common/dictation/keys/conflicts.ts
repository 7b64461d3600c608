/*
 * Lists the reasons why a trigger may not work well for an action: the system uses it, another
 * action has it, or another dictation program is running. The checks add up, so one trigger can
 * yield several conflicts. Comparisons go through sameTrigger, which makes labels and modifier
 * order irrelevant.
 */
import type { SystemFacts } from '../status.ts'
import { type BindingAction, type HotkeyBinding, type HotkeyTrigger, sameTrigger } from './bindings.ts'
import { type ModifierName, macKeyCodes, winKeyCodes } from './key-codes.ts'

export type HotkeyConflict =
  | { kind: 'spotlight' | 'inputSwitch' | 'kana' | 'winH' }
  | { kind: 'fnSystem'; use: 'emoji' | 'input' | 'dictation' }
  | { kind: 'duplicate'; action: BindingAction }
  | { kind: 'otherApp'; app: string }

/** Programs that also listen for a dictation key. */
export const otherDictationApps = [
  { name: 'Dragon', bundleFolder: 'Dragon.app', ids: ['com.dragon.dictate'], process: /^natspeak\b/i },
  { name: 'Talon', bundleFolder: 'Talon.app', ids: ['com.talonvoice.Talon'], process: /^talon\b/i },
]

/**
 * Indexed by the fnUsage number: 1 gives 'input' and 2 gives 'emoji'. Index 0, or one past the
 * end, gives undefined and so no conflict.
 */
const FN_USES = [undefined, 'input', 'emoji', 'dictation'] as const

function usesFnKey(trigger: HotkeyTrigger): boolean {
  return 'mods' in trigger
    ? trigger.mods.includes('fn')
    : 'code' in trigger && trigger.code === macKeyCodes.fn
}

/**
 * On a Mac the running names must equal a bundle id. Elsewhere the start of the process name is
 * tested, so "Talon.exe" counts as Talon.
 */
export function runningDictationApps({ keyLayout, running = [] }: SystemFacts): string[] {
  return otherDictationApps
    .filter(app =>
      running.some(name => (keyLayout === 'darwin' ? app.ids.includes(name) : app.process.test(name))),
    )
    .map(app => app.name)
}

export function findHotkeyConflicts(
  action: BindingAction,
  trigger: HotkeyTrigger | null,
  bindings: readonly HotkeyBinding[],
  facts: SystemFacts,
): HotkeyConflict[] {
  if (!trigger) return []
  const conflicts: HotkeyConflict[] = []
  // Matches only with exactly this one modifier: Command+Shift+Space is not taken for
  // Command+Space.
  const isCombo = (code: number, mod: ModifierName) =>
    sameTrigger(trigger, { kind: 'combo', code, mods: [mod] })
  if (facts.keyLayout === 'darwin') {
    const use = FN_USES[facts.fnUsage ?? 0]
    if (isCombo(macKeyCodes.space, 'command')) conflicts.push({ kind: 'spotlight' })
    if (isCombo(macKeyCodes.space, 'control')) conflicts.push({ kind: 'inputSwitch' })
    if (use && usesFnKey(trigger)) conflicts.push({ kind: 'fnSystem', use })
    if ('code' in trigger && trigger.code === macKeyCodes.kana) conflicts.push({ kind: 'kana' })
  } else if (isCombo(winKeyCodes.h, 'win')) conflicts.push({ kind: 'winH' })
  for (const other of bindings) {
    // The action's own binding is skipped, or a key would conflict with itself.
    if (other.action !== action && other.trigger && sameTrigger(other.trigger, trigger)) {
      conflicts.push({ kind: 'duplicate', action: other.action })
    }
  }
  // Reported for whatever trigger is set, since the other program's own key isn't looked at.
  for (const app of runningDictationApps(facts)) conflicts.push({ kind: 'otherApp', app })
  return conflicts
}
