/*
 * Holds the interface language in React state and hands it, with a setter and a translate
 * function, to the components below the provider. The first render uses the language detected from
 * the system, and the stored setting replaces it once it arrives. The two hooks read the same
 * context, so their components render again when the language changes.
 */
import { createContext, type ReactNode, useContext, useEffect, useMemo, useState } from 'react'
import type { IpcResult } from '../../bridge/contract.ts'
import type { TextParams, UiLanguage } from '../../common/text-lookup.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import type { TextKey } from './dictionary.ts'
import { detectLanguage, setActiveUiLanguage, translateTo } from './translate.ts'

/** Each by its own name, for whoever can't read the current one. */
export const interfaceLanguages = [
  ['ja', '日本語'],
  ['en', 'English'],
] as const satisfies Array<[UiLanguage, string]>

export type Translate = (key: TextKey, params?: TextParams) => string

interface LanguageContextValue {
  lang: UiLanguage
  /**
   * Adopts the language here at once and keeps it for every window and the main process. When it can't be kept, the
   * earlier one comes back.
   */
  setLang: (language: UiLanguage) => Promise<IpcResult>
  t: Translate
}

/**
 * Without a provider, texts show as their keys and a change of language reports failure.
 */
const LanguageContext = createContext<LanguageContextValue>({
  lang: 'en',
  setLang: async () => ({ success: false }),
  t: key => key,
})

export function I18nProvider({ children }: { children: ReactNode }) {
  const [lang, setState] = useState(detectLanguage)
  // Set while rendering, not in an effect, so that children calling `translateNow` in this same
  // render already get the new language.
  setActiveUiLanguage(lang)

  useEffect(() => {
    let gone = false
    void bridge()
      ?.settings.get('uiLanguage')
      .then(result => {
        // An answer that arrives after unmounting must neither set state nor write the setting.
        if (gone) return
        const stored = result.success ? result.data : null
        if (stored === 'en' || stored === 'ja') return setState(stored)
        const detected = detectLanguage()
        setState(detected)
        void bridge()?.settings.set('uiLanguage', detected)
      })
    return () => {
      gone = true
    }
  }, [])

  useEffect(() => {
    document.documentElement.lang = lang
    document.documentElement.classList.toggle('lang-ja', lang === 'ja')
  }, [lang])

  const value = useMemo<LanguageContextValue>(
    () => ({
      lang,
      setLang: async language => {
        setState(language)
        const result = await resultOf(bridge()?.settings.set('uiLanguage', language))
        // `lang` belongs to the render that made this function, so this is the language from
        // before the change.
        if (!result.success) setState(lang)
        return result
      },
      t: (key, params) => translateTo(lang, key, params),
    }),
    [lang],
  )
  return <LanguageContext value={value}>{children}</LanguageContext>
}

export function useTranslate(): Translate {
  return useContext(LanguageContext).t
}

export function useLanguage(): Pick<LanguageContextValue, 'lang' | 'setLang'> {
  return useContext(LanguageContext)
}
