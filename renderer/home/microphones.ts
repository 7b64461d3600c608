import { useEffect, useState } from 'react'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { readSetting } from '../bridge/setting.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import type { Translate } from '../texts/language.tsx'

type Microphone = Pick<MediaDeviceInfo, 'deviceId' | 'label'>

/** Shown until the list is here again, so that the menu doesn't come late on every visit. */
let known: Microphone[] = []

/** The microphones of this computer. The user's choice among them is kept in the settings and in the store. */
export function useMicrophones(): { microphones: Microphone[]; choose: (id: string) => void } {
  const [microphones, setMicrophones] = useState(known)
  const { setSelectedMicId } = useMeetingStore.getState()
  useEffect(() => {
    let open = true
    void readSetting('selectedMicId').then(id => {
      if (open && id && typeof id === 'string') setSelectedMicId(id)
    })
    void listMicrophones().then(found => {
      known = found
      setMicrophones(found)
    })
    return () => {
      open = false
    }
  }, [])
  const choose = (id: string) => {
    setSelectedMicId(id)
    void resultOf(bridge()?.settings.set('selectedMicId', id))
  }
  return { microphones, choose }
}

async function listMicrophones(): Promise<Microphone[]> {
  try {
    const devices = await navigator.mediaDevices.enumerateDevices()
    return devices.filter(device => device.kind === 'audioinput')
  } catch {
    return []
  }
}

/** The entries of the microphone menu: what the system uses, then every device by its name. */
export function microphoneChoices(
  microphones: Microphone[],
  t: Translate,
): Array<{ id: string; label: string }> {
  const standard = microphones.find(each => each.deviceId === 'default')
  const device = standard?.label.replace(/^default(?:\s*[-–—:]|$)/i, '').trim()
  return [
    { id: 'default', label: t('home.systemDefault') + (device ? ` (${device})` : '') },
    ...microphones
      .filter(each => each.deviceId !== 'default')
      .map(({ deviceId, label }) => ({
        id: deviceId,
        label: label || `${t('home.micLabel')} ${deviceId.slice(0, 8)}`,
      })),
  ]
}
