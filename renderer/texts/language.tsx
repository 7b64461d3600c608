import { createContext, type ReactNode, useContext, useEffect, useMemo, useState } from 'react'
import { interpolate, type TextParams, type UiLanguage } from '../../common/text-lookup.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { lookupText, type TextKey } from './dictionary.ts'
import { detectLanguage, setActiveUiLanguage } from './translate.ts'

export type Translate = (key: TextKey, params?: TextParams) => string

interface LanguageContextValue {
  lang: UiLanguage
  /** Adopts the language here at once and keeps it for every window and the main process. */
  setLang: (language: UiLanguage) => void
  t: Translate
}

const LanguageContext = createContext<LanguageContextValue>({ lang: 'en', setLang: () => {}, t: key => key })

export function I18nProvider({ children }: { children: ReactNode }) {
  const [lang, setState] = useState(detectLanguage)
  setActiveUiLanguage(lang)

  useEffect(() => {
    let gone = false
    void bridge()
      ?.settings.get('uiLanguage')
      .then(answer => {
        if (gone) return
        const stored = answer.success ? answer.data : null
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
      setLang: language => {
        setState(language)
        void bridge()?.settings.set('uiLanguage', language)
      },
      t: (key, params) => interpolate(lookupText(lang, key), params),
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
