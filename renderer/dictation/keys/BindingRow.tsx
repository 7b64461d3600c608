/*
 * Shows one dictation action with its trigger, its style and the conflicts of that trigger, and
 * lets the user change them. The trigger button switches capturing on, an effect then runs
 * captureKeys, and the captured trigger goes through the same change function as the select, the
 * reset and the clear button. What is drawn comes from the state prop, so a change shows once the
 * new settings arrive there. On Linux the row warns only of duplicates.
 */
import { RotateCcw, X } from 'lucide-react'
import { useEffect, useEffectEvent, useState } from 'react'
import {
  type BindingAction,
  type BindingStyle,
  bindingOf,
  changeBinding,
  defaultBindings,
  type HotkeyBinding,
  type HotkeyTrigger,
} from '../../../common/dictation/keys/bindings.ts'
import { findHotkeyConflicts, type HotkeyConflict } from '../../../common/dictation/keys/conflicts.ts'
import type { DictationStatus, SystemFacts } from '../../../common/dictation/status.ts'
import { keyLayoutOf } from '../../../common/dictation/types.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import { useBridgeQuery } from '../../bridge/query.ts'
import { Button } from '../../kit/Button.tsx'
import { linkClass, selectClass } from '../../kit/fields.ts'
import { IconButton } from '../../kit/IconButton.tsx'
import { usePassing } from '../../kit/passing.ts'
import { SettingsRow } from '../../kit/Section.tsx'
import { type Translate, useTranslate } from '../../texts/language.tsx'
import { updateSettings } from '../dictation-state.ts'
import { captureKeys } from './capture-keys.ts'
import styles from './keys.module.css'
import { useTriggerText } from './trigger-text.ts'

const FN_USES = { emoji: 'fnEmoji', input: 'fnInput', dictation: 'fnDictation' } as const

/**
 * Until the query has answered, the facts hold nothing but the key layout, which follows from the
 * platform.
 */
export function useSystemFacts(state: DictationStatus): SystemFacts {
  const { data } = useBridgeQuery(['dictation', 'systemFacts'], pellwyn => pellwyn.dictation.systemFacts())
  return data ?? { keyLayout: keyLayoutOf(state.platform) }
}

/**
 * The kinds of conflict carry different fields, so each value is passed only if its field exists;
 * spreading the false of a failed check adds nothing.
 */
export function conflictText(conflict: HotkeyConflict, t: Translate): string {
  return t(`dictation.conflicts.${conflict.kind}`, {
    ...('use' in conflict && { use: t(`dictation.conflicts.${FN_USES[conflict.use]}`) }),
    ...('action' in conflict && { action: t(`dictation.keys.${conflict.action}`) }),
    ...('app' in conflict && { app: conflict.app }),
  })
}

/**
 * A hold trigger can be replaced or reset but not cleared, and cancel and pauseRecording get no
 * choice of style.
 */
export function BindingRow({ action, state }: { action: BindingAction; state: DictationStatus }) {
  const t = useTranslate()
  const {
    platform: system,
    settings: { bindings },
  } = state
  const keyLayout = keyLayoutOf(system)
  // An action without a binding ends up with a null trigger, which is described as no key and
  // hides the clear button.
  const { trigger = null, style } = bindingOf(bindings, action) ?? {}
  const describe = useTriggerText(system)
  const [capturing, setCapturing] = useState(false)
  const [saved, flash] = usePassing<string>(2500)
  // The argument may be left undefined because reset passes whatever the defaults have for this
  // action, which can be nothing.
  const change = (changes?: Partial<HotkeyBinding>) =>
    updateSettings({ bindings: changeBinding(bindings, action, changes) })

  // The helper reports the keys only when it is ready on a Mac; in every other case the page's own
  // events have to do.
  const viaHelper = state.helper === 'ready' && keyLayout === 'darwin'
  // An effect event sees the latest bindings without being a dependency, so a settings update
  // neither restarts a running capture nor gets overwritten with old bindings. Null means the
  // capture was given up, and the old trigger stays.
  const onCaptured = useEffectEvent((next: HotkeyTrigger | null) => {
    setCapturing(false)
    if (!next) return
    change({ trigger: next })
    flash(t('dictation.keys.saved'))
  })
  // The function returned by captureKeys serves as the cleanup, so a second press of the button,
  // an unmount or a change of the helper's readiness stops the listening. In the last case a new
  // capture starts at once with the other source.
  useEffect(
    () => (capturing ? captureKeys(system, viaHelper, onCaptured) : undefined),
    [capturing, system, viaHelper],
  )

  const title = t(`dictation.keys.${action}`)
  const described = action === 'hold' && style === 'toggle' ? 'holdDescToggle' : (`${action}Desc` as const)
  // other programs are named once, above the rows; the system's own keys are those of a Mac or of Windows
  const conflicts = findHotkeyConflicts(action, trigger, bindings, useSystemFacts(state)).filter(
    ({ kind }) => kind === 'duplicate' || (kind !== 'otherApp' && system !== 'linux'),
  )
  return (
    <div className={styles.binding} data-testid={`binding-${action}`}>
      <SettingsRow title={title} description={t(`dictation.keys.${described}`)}>
        <Button
          variant={capturing ? 'accentSoft' : 'secondary'}
          size="sm"
          title={t('dictation.keys.change')}
          onClick={() => setCapturing(!capturing)}
        >
          {capturing ? t('dictation.keys.recording') : describe(trigger)}
        </Button>
        {action !== 'cancel' && action !== 'pauseRecording' && (
          <select
            className={selectClass}
            aria-label={title}
            value={style}
            onChange={({ target }) => change({ style: target.value as BindingStyle })}
          >
            <option value="hold">{t('dictation.keys.styleHold')}</option>
            <option value="toggle">{t('dictation.keys.styleToggle')}</option>
          </select>
        )}
        <IconButton
          icon={RotateCcw}
          label={t('dictation.keys.reset')}
          onClick={() => change(bindingOf(defaultBindings(keyLayout), action))}
        />
        {action !== 'hold' && trigger && (
          <IconButton icon={X} label={t('dictation.keys.clear')} onClick={() => change({ trigger: null })} />
        )}
      </SettingsRow>
      {(capturing || saved) && (
        <p role="status" className={styles.note}>
          {capturing ? t('dictation.keys.recordingHint') : saved}
        </p>
      )}
      {conflicts.map(conflict => (
        <p key={conflictText(conflict, t)} className={styles.warning}>
          {conflictText(conflict, t)}{' '}
          {conflict.kind === 'fnSystem' && (
            <button
              type="button"
              className={linkClass}
              onClick={() => bridge()?.dictation.openPermissionPane('keyboard')}
            >
              {t('dictation.conflicts.openKeyboard')}
            </button>
          )}
        </p>
      ))}
    </div>
  )
}
