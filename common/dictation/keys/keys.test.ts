/*
 * Runs table-driven and single checks over hotkey capture, binding merging, conflict warnings and
 * settings normalisation. Capture cases feed raw key events through the step function one by one,
 * handing the state on, and compare the readable name of the resulting trigger. The other tests
 * hand in partly wrong stored values and expect defaults in their place.
 */
import { expect, test } from 'vitest'
import { normalizeDictationSettings } from '../settings.ts'
import { defaultBindings, mergeBindings } from './bindings.ts'
import { findHotkeyConflicts } from './conflicts.ts'
import {
  type CaptureEvent,
  type CaptureStep,
  emptyCaptureState,
  flushHotkeyCapture,
  stepHotkeyCapture,
} from './key-capture.ts'
import { describeTrigger } from './key-names.ts'

/**
 * Fixed wording, so that expected names depend on the code and not on translated texts.
 */
const texts = { none: 'none', doubleTap: (key: string) => `twice ${key}`, mouse: (n: number) => `mouse ${n}` }
const flags = (code: number, down: boolean): CaptureEvent => ({ type: 'flags', code, down })
/**
 * Press then release of one modifier key; both events carry the same code and differ in `down`.
 */
const tap = (code: number) => [flags(code, true), flags(code, false)]

test.each<[string, CaptureEvent[]]>([
  ['Fn', tap(63)],
  ['twice Right Option', [...tap(61), ...tap(61)]],
  ['Fn + Shift', [flags(56, true), ...tap(63), flags(56, false)]],
  ['Left Shift', [flags(56, true), ...tap(60), flags(56, false)]],
  ['Control + Option + P', [{ type: 'down', code: 35, mods: ['option', 'control'] }]],
  ['cancel', [{ type: 'down', code: 53, mods: [] }]],
  [
    'mouse 4',
    [
      { type: 'mouse', button: 1 },
      { type: 'mouse', button: 4 },
    ],
  ],
])('captures %s', (expected, events) => {
  // The state must be threaded from step to step: a double tap or a held modifier spans several
  // events.
  let step: CaptureStep = { state: emptyCaptureState }
  for (const event of events) step = stepHotkeyCapture(step.state, event, 0, 'darwin')
  // All events arrive at time 0, so a capture that is still waiting is flushed at 301, after the
  // clock has moved on. A lone Fn tap could otherwise still become a double tap.
  const result = step.result ?? flushHotkeyCapture(step.state, 301).result
  // A result that isn't an object, such as 'cancel', has no trigger to describe and is compared as
  // it is.
  expect(typeof result === 'object' ? describeTrigger(result.trigger, 'darwin', texts) : result).toBe(
    expected,
  )
})

test('the default key has a name that a PC keyboard shows', () => {
  expect(describeTrigger(defaultBindings('darwin')[0]?.trigger, 'linux', texts)).toBe('Right Ctrl')
})

test('stored bindings are laid over the defaults', () => {
  // Each stored entry tests another rule: a chord that repeats 'fn' loses to the default, style
  // 'sticky' becomes 'toggle' and a label of 41 characters is dropped while its mouse button
  // stays. A null trigger is kept, as it means unbound and not missing.
  const [hold, handsFree, note] = mergeBindings(
    [
      { action: 'hold', style: 'hold', trigger: { kind: 'chord', mods: ['fn', 'fn'] } },
      { action: 'handsFree', style: 'sticky', trigger: { kind: 'mouse', button: 3, label: 'x'.repeat(41) } },
      { action: 'quickNote', trigger: null },
    ],
    'darwin',
  )
  expect(hold).toEqual(defaultBindings('darwin')[0])
  expect(handsFree).toEqual({ action: 'handsFree', style: 'toggle', trigger: { kind: 'mouse', button: 3 } })
  expect(note?.trigger).toBeNull()
})

test('warns of the system and of a key used twice', () => {
  const trigger = { kind: 'modifier', code: 63 } as const
  expect(
    findHotkeyConflicts('command', trigger, defaultBindings('darwin'), { keyLayout: 'darwin', fnUsage: 2 }),
  ).toEqual([
    { kind: 'fnSystem', use: 'emoji' },
    { kind: 'duplicate', action: 'hold' },
  ])
})

test('wrong settings take their defaults', () => {
  const given = {
    historyEnabled: false,
    saveAudio: true,
    historyRetentionDays: '30',
    verbatim: true,
    warmSeconds: 1000,
    languageHints: ['en', 'EN', 'en', 'e'],
    styles: { code: 'loud' },
    micDeviceId: '',
    other: 1,
  }
  // Spreading the result for `{}` states that everything not named below equals its default. So
  // `saveAudio` stays off because history is off, `verbatim` because `verbatimDecided` is absent,
  // and the string '30' isn't accepted as a number.
  expect(normalizeDictationSettings(given, 'win32')).toEqual({
    ...normalizeDictationSettings({}, 'win32'),
    historyEnabled: false,
    warmSeconds: 300,
    languageHints: ['en'],
  })
})
