/*
 * Checks the rules for choosing microphones on plain lists of devices, without a browser. The
 * labels carry the endings that the rules look for, such as a pair of hexadecimal numbers for USB,
 * and the tables pair each list with the expected choice.
 */
import { expect, test } from 'vitest'
import {
  chooseDefaultMic,
  defaultMicOf,
  needsOtherMicrophone,
  type SoundDevice,
  wantsEchoCancellation,
} from './microphone-choice.ts'

/**
 * Without a group of its own a device forms one from its id, so two devices share a group only
 * where a test says so.
 */
const device = (kind: MediaDeviceKind, deviceId: string, label: string, groupId = deviceId): SoundDevice => ({
  kind,
  deviceId,
  label,
  groupId,
})
const input = (deviceId: string, label: string, groupId?: string) =>
  device('audioinput', deviceId, label, groupId)

/**
 * As the default input, this Bluetooth entry is what makes the rules look for something better at
 * all.
 */
const headset = input('default', 'Default - WH-1000 (Bluetooth)')
const usb = input('usb', 'Podcast Microphone (0d8c:0134)')
const webcam = input('webcam', 'HD Webcam (046d:0825)')
const builtIn = input('builtin', 'MacBook Microphone (Built-in)')

// In the third case the "communications" entry also ends in "(Built-in)" and comes first, but it
// must be passed over for the real device.
test.each<[string, SoundDevice[], boolean, string | null]>([
  ['a USB microphone before a camera', [headset, webcam, usb, builtIn], false, 'usb'],
  ['the camera when there is nothing better', [headset, webcam, builtIn], false, 'webcam'],
  ['the built-in one', [headset, input('communications', 'x (Built-in)'), builtIn], false, 'builtin'],
  ['nothing under a closed lid', [headset, builtIn], true, null],
  ['the system’s own choice when it is no Bluetooth headset', [input('default', 'Desk'), usb], false, null],
])('takes %s', (_name, devices, lidClosed, chosen) => {
  expect(chooseDefaultMic(devices, { lidClosed })).toBe(chosen)
})

// The space after the third label is deliberate: the Bluetooth ending must be found in spite of
// it. An empty label counts as loudspeakers, so echo cancellation stays on.
test.each([
  ['MacBook Speakers (Built-in)', true],
  ['Default - Headphones (Realtek)', false],
  ['Car Kit (Bluetooth LE) ', false],
  ['', true],
])('echo cancellation with %j as output: %s', (label, wanted) => {
  expect(wantsEchoCancellation([device('audiooutput', 'default', label)])).toBe(wanted)
})

test('the default microphone is the device of the same group, and never just any', () => {
  const named = input('default', 'Default', 'desk')
  expect(defaultMicOf([named, usb, input('a', 'A', 'desk')])).toBe('a')
  expect(defaultMicOf([named, usb])).toBeNull()
})

// In the third case the current id "default" never counts as gone; the missing id of the open
// track, "usb", is what asks for a change.
test.each<[string, SoundDevice[], [preferred: string, current: string, track: string | null], boolean]>([
  ['nothing changed', [headset, usb], ['usb', 'usb', 'usb'], false],
  ['the open one was unplugged', [headset], ['usb', 'usb', 'usb'], true],
  ['the device behind the default was unplugged', [headset], ['default', 'default', 'usb'], true],
  ['the preferred one is away', [headset, webcam], ['usb', 'default', 'default'], false],
  ['the preferred one is back', [headset, usb], ['usb', 'default', 'default'], true],
  ['there was none, and one appears', [headset], ['default', 'default', null], true],
  ['there is none', [], ['default', 'default', null], false],
])('%s', (_name, devices, [preferredId, currentId, deviceId], needed) => {
  const track = deviceId === null ? null : { deviceId, ended: false }
  expect(needsOtherMicrophone(devices, { preferredId, currentId, track })).toBe(needed)
})
