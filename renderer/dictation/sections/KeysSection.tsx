/*
 * Lets the user pick dictation's microphone and set a key binding for each action the platform's
 * key layout offers. Between the two it warns of other dictation apps found running, judged from
 * the system facts. The microphone list follows the browser's device events, and the choice is
 * stored through `updateSettings`.
 */
import { useEffect, useState } from 'react'
import { dictationActions } from '../../../common/dictation/keys/bindings.ts'
import { runningDictationApps } from '../../../common/dictation/keys/conflicts.ts'
import type { DictationStatus } from '../../../common/dictation/status.ts'
import { keyLayoutOf } from '../../../common/dictation/types.ts'
import { Section } from '../../kit/Section.tsx'
import { SelectRow } from '../../kit/SettingRows.tsx'
import { useTranslate } from '../../texts/language.tsx'
import { updateSettings } from '../dictation-state.ts'
import { BindingRow, conflictText, useSystemFacts } from '../keys/BindingRow.tsx'
import keyStyles from '../keys/keys.module.css'

export function DictationKeysSection({ state }: { state: DictationStatus }) {
  const t = useTranslate()
  return (
    <Section title={t('dictation.keys.title')}>
      <MicPicker value={state.settings.micDeviceId} />
      {runningDictationApps(useSystemFacts(state)).map(app => (
        <p key={app} className={keyStyles.warning}>
          {conflictText({ kind: 'otherApp', app }, t)}
        </p>
      ))}
      {dictationActions(keyLayoutOf(state.platform)).map(action => (
        <BindingRow key={action} action={action} state={state} />
      ))}
    </Section>
  )
}

/**
 * A `value` of null means no choice of dictation's own: capture then falls back to the microphone
 * stored for meetings.
 */
function MicPicker({ value }: { value: string | null }) {
  const t = useTranslate()
  const [devices, setDevices] = useState<MediaDeviceInfo[]>([])
  useEffect(() => {
    // If the devices cannot be read, the list empties and only the meetings choice remains.
    const list = () => navigator.mediaDevices.enumerateDevices().then(setDevices, () => setDevices([]))
    void list()
    navigator.mediaDevices.addEventListener('devicechange', list)
    // Removal works only with the very function that was added, hence the shared `list`.
    return () => navigator.mediaDevices.removeEventListener('devicechange', list)
  }, [])
  // Browsers may report devices with an empty id until microphone access is granted; those could
  // not be told apart or opened by id.
  const microphones = devices.filter(
    ({ kind, deviceId }) => kind === 'audioinput' && deviceId && deviceId !== 'default',
  )
  return (
    <SelectRow<string | null>
      title={t('dictation.mic.title')}
      description={t('dictation.mic.desc')}
      value={value}
      choices={[
        [null, t('dictation.mic.sameAsMeetings')],
        ...microphones.map(({ deviceId, label }) => [deviceId, label || t('dictation.mic.unnamed')] as const),
      ]}
      onChange={micDeviceId => updateSettings({ micDeviceId })}
    />
  )
}
