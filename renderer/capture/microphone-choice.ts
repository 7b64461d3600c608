/** What the rules look at; the browser's `MediaDeviceInfo` is one. */
export type SoundDevice = Pick<MediaDeviceInfo, 'deviceId' | 'groupId' | 'kind' | 'label'>

const BLUETOOTH = /\(Bluetooth(?: LE)?\)\s*$/i
const WORN_ON_THE_HEAD = /headphones|headset|airpods/i
const USB = /\([0-9a-f]{4}:[0-9a-f]{4}\)\s*$/i
const CAMERA = /webcam|camera|\bcam\b|facetime/i
const BUILT_IN = /\(Built-in\)\s*$/i

const inputsOf = (devices: readonly SoundDevice[]) => devices.filter(({ kind }) => kind === 'audioinput')
const isDefault = ({ deviceId }: SoundDevice) => deviceId === 'default'

/** Headphones leak nothing into the microphone, and cancelling an echo that isn't there only harms the voice. */
export function wantsEchoCancellation(devices: readonly SoundDevice[]): boolean {
  const label = devices.find(device => device.kind === 'audiooutput' && isDefault(device))?.label ?? ''
  return !BLUETOOTH.test(label) && !WORN_ON_THE_HEAD.test(label)
}

/**
 * A better microphone than the system's own choice, or null to keep that. A Bluetooth headset turns to telephone
 * quality, in both directions, as soon as its microphone is used.
 */
export function chooseDefaultMic(
  devices: readonly SoundDevice[],
  { lidClosed }: { lidClosed: boolean },
): string | null {
  const inputs = inputsOf(devices)
  if (!BLUETOOTH.test(inputs.find(isDefault)?.label ?? '')) return null
  const candidates = inputs.filter(({ deviceId }) => !['default', 'communications', ''].includes(deviceId))
  const usb = candidates.filter(({ label }) => USB.test(label))
  const chosen =
    usb.find(({ label }) => !CAMERA.test(label)) ??
    usb[0] ??
    (lidClosed ? undefined : candidates.find(({ label }) => BUILT_IN.test(label)))
  return chosen?.deviceId ?? null
}

/** The device behind the system's "default" entry, where the system tells which one that is. */
export function defaultMicOf(devices: readonly SoundDevice[]): string | null {
  const inputs = inputsOf(devices)
  const group = inputs.find(isDefault)?.groupId
  const same = inputs.find(device => !isDefault(device) && device.deviceId && device.groupId === group)
  return same?.deviceId ?? null
}

/** Tells one set of headphones or loudspeakers from the next; empty when the system names none. */
export function defaultOutputGroup(devices: readonly SoundDevice[]): string {
  const outputs = devices.filter(({ kind }) => kind === 'audiooutput')
  return (outputs.find(isDefault) ?? outputs[0])?.groupId ?? ''
}

export interface OpenMicrophone {
  /** What the user asked for. */
  preferredId: string
  /** What is open in its place after a fallback. */
  currentId: string
  /** Null when no microphone could be opened. */
  track: { deviceId: string; ended: boolean } | null
}

/** Whether another microphone should be opened: the open one is gone, or a better one has come. */
export function needsOtherMicrophone(devices: readonly SoundDevice[], open: OpenMicrophone): boolean {
  const ids = inputsOf(devices).map(({ deviceId }) => deviceId)
  const { preferredId, currentId, track } = open
  if (!track) return ids.length > 0
  const isGone = (id: string) => id !== 'default' && id !== '' && !ids.includes(id)
  const isPreferredBack = preferredId !== currentId && ids.includes(preferredId)
  return track.ended || isGone(currentId) || isGone(track.deviceId) || isPreferredBack
}
