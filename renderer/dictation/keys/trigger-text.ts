import { type BindingAction, bindingOf, type HotkeyTrigger } from '../../../common/dictation/keys/bindings.ts'
import { describeTrigger } from '../../../common/dictation/keys/key-names.ts'
import type { DictationStatus } from '../../../common/dictation/status.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import { useLanguage, useTranslate } from '../../texts/language.tsx'

export function useTriggerText(system: string): (trigger: HotkeyTrigger | null | undefined) => string {
  const t = useTranslate()
  const { lang } = useLanguage()
  return trigger => {
    const text = describeTrigger(trigger, system, {
      none: t('dictation.keys.none'),
      doubleTap: key => t('dictation.keys.doubleTap', { key }),
      mouse: n => t('dictation.keys.mouse', { n }),
    })
    return lang === 'ja' ? text.replace(/\bLeft (?!Arrow)/g, '左').replace(/\bRight (?!Arrow)/g, '右') : text
  }
}

/** Null for an action without a key. */
export function useBindingLabel(status: DictationStatus | null): (action: BindingAction) => string | null {
  const describe = useTriggerText(status?.platform ?? 'darwin')
  return action => {
    const trigger = bindingOf(status?.settings.bindings ?? [], action)?.trigger
    return trigger ? describe(trigger) : null
  }
}

/** Texts about the dictation key have a twin for a key that is pressed rather than held. */
export function holdVariant(status: DictationStatus): '' | 'Toggle' {
  return bindingOf(status.settings.bindings, 'hold')?.style === 'hold' ? '' : 'Toggle'
}

/** The texts name the paste keys of a Mac. */
export function withPasteKeys(text: string): string {
  return bridge()?.platform === 'darwin' ? text : text.replace('⌘V', 'Ctrl+V')
}
