/*
 * Replays scripted key strokes on a fresh `Hotkeys` for each row and compares the events it emits,
 * joined into one string, with those expected. Time is simulated, so no row really waits.
 */
import { expect, test } from 'vitest'
import { helperBindings } from '../../common/dictation/helper-protocol.ts'
import { changeBinding, defaultBindings } from '../../common/dictation/keys/bindings.ts'
import { Hotkeys } from './hotkeys.ts'

const CODES: Record<string, number> = { fn: 63, shift: 56, space: 49, c: 8, esc: 53 }
const toggle = defaultBindings('darwin')
const hold = changeBinding(toggle, 'hold', { style: 'hold' })
const twice = changeBinding(toggle, 'hold', { trigger: { kind: 'doubleTap', code: 63 } })

// "+key" goes down, "-key" up, and a number is a pause
test.each([
  [toggle, '+fn -fn', '+hold -hold'],
  [toggle, '+fn +c -c -fn', ''],
  [toggle, '+fn 400 5000 -fn', '+hold -hold'],
  [toggle, '+fn 400 800 +c -c -fn', '+hold cancel -hold'],
  [toggle, '+fn 400 +shift 100 -shift -fn', '+hold cancel -hold +quickNote -quickNote'],
  [toggle, '+fn +shift 1200 +c -c +c -c -shift -fn', '+quickNote cancel -quickNote'],
  [toggle, '+fn +space -space -fn', '+handsFree -handsFree'],
  [toggle, '+fn +shift 2000 -shift -fn', '+quickNote -quickNote'],
  [hold, '+fn +shift 2000 -fn -shift', '+hold +quickNote -quickNote'],
  [hold, '+fn 100 +c -c -fn', '+hold cancel -hold'],
  [hold, '+fn 500 +c -c -fn', '+hold cancel -hold'],
  [hold, '+fn 5000 +c -c +esc -esc -fn', '+hold +cancel -cancel -hold'],
  [twice, '+fn -fn 400 +fn -fn 100 +fn -fn', '+hold -hold'],
])('case %#', (bindings, keys, expected) => {
  const heard: string[] = []
  // A bare `cancel` is the event of a discarded shortcut, while `+cancel` and `-cancel` are a
  // binding's own action.
  const hotkeys = new Hotkeys(event =>
    heard.push('action' in event ? (event.evt === 'keyDown' ? '+' : '-') + event.action : event.evt),
  )
  hotkeys.bindings = helperBindings(bindings)
  let t = 1000
  for (const step of keys.split(' ')) {
    // A pause loses its first digit here: `400` looks up `00`, finds no code and so counts as a
    // number.
    const code = CODES[step.slice(1)]
    if (code === undefined) {
      t += Number(step)
      // Plays the keyboard's hold timer. The press keeps the time the key went down: at `+c` in
      // `+fn 400 800 +c` it is 1200 ms old, still young enough to cancel.
      hotkeys.startHeld()
    } else hotkeys[step[0] === '+' ? 'keyDown' : 'keyUp'](code, t)
  }
  expect(heard.join(' ')).toBe(expected)
})
