/*
 * Checks the switch to several outputs and back against a fake switch program that keeps the
 * current output in a variable, and the reading of the lid state.
 */
import { expect, test, vi } from 'vitest'
import { lidClosed, OutputDevice, saysLidClosed } from './audio-device.ts'

test('the output that the user had comes back once, however often the switch was asked for', () => {
  vi.spyOn(console, 'log').mockReturnValue()
  let current = 'Headphones'
  const output = new OutputDevice((command, device = '') => {
    if (command === 'get') return current
    current = device
    return 'OK'
  })
  output.switchToMultiOutput()
  // Finds the multi-output device already chosen, so "Headphones" stays remembered.
  output.switchToMultiOutput()
  expect(current).toBe('Multi-Output Device')
  output.restoreOutputDevice()
  expect(current).toBe('Headphones')
  current = 'Speakers'
  // The first restore used up the remembered name, so the user's later choice of "Speakers"
  // stands.
  output.restoreOutputDevice()
  expect(current).toBe('Speakers')
})

test('the lid is closed only where the system says so', async () => {
  expect(saysLidClosed('  "AppleClamshellState" = Yes')).toBe(true)
  expect(saysLidClosed('  "AppleClamshellState" = No')).toBe(false)
  expect(await lidClosed('linux')).toBe(false)
})
