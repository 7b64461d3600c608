interface TranscriptionLanguage {
  /** ISO 639-1, lower case. */
  code: string
  label: string
  /** The language's own name. */
  native: string
}

const rows = `af Afrikaans Afrikaans|sq Albanian Shqip|ar Arabic العربية|az Azerbaijani Azərbaycanca|eu Basque Euskara
be Belarusian Беларуская|bn Bengali বাংলা|bs Bosnian Bosanski|bg Bulgarian Български|ca Catalan Català|zh Chinese 中文
hr Croatian Hrvatski|cs Czech Čeština|da Danish Dansk|nl Dutch Nederlands|en English English|et Estonian Eesti
fi Finnish Suomi|fr French Français|gl Galician Galego|de German Deutsch|el Greek Ελληνικά|gu Gujarati ગુજરાતી
he Hebrew עברית|hi Hindi हिन्दी|hu Hungarian Magyar|id Indonesian Bahasa Indonesia|it Italian Italiano|ja Japanese 日本語
kn Kannada ಕನ್ನಡ|kk Kazakh Қазақ|ko Korean 한국어|lv Latvian Latviešu|lt Lithuanian Lietuvių|mk Macedonian Македонски
ms Malay Bahasa Melayu|ml Malayalam മലയാളം|mr Marathi मराठी|no Norwegian Norsk|fa Persian فارسی|pl Polish Polski
pt Portuguese Português|pa Punjabi ਪੰਜਾਬੀ|ro Romanian Română|ru Russian Русский|sr Serbian Српски|sk Slovak Slovenčina
sl Slovenian Slovenščina|es Spanish Español|sw Swahili Kiswahili|sv Swedish Svenska|tl Tagalog Tagalog|ta Tamil தமிழ்
te Telugu తెలుగు|th Thai ไทย|tr Turkish Türkçe|uk Ukrainian Українська|ur Urdu اردو|vi Vietnamese Tiếng Việt|cy Welsh Cymraeg`

/** The languages that transcription knows, ordered by their English names. */
export const TranscriptionLanguages: readonly TranscriptionLanguage[] = rows.split(/[|\n]/).map(row => {
  const [code = '', label = '', ...native] = row.split(' ')
  return { code, label, native: native.join(' ') }
})

const codes = new Set(TranscriptionLanguages.map(language => language.code))

function isSupportedLanguage(code: unknown): code is string {
  return typeof code === 'string' && codes.has(code)
}

/** The known codes of the list, once each and in order; nothing when none is left. */
export function normalizeLanguageList(list: readonly unknown[] | null | undefined): string[] | undefined {
  const cleaned = (list ?? []).map(entry => (typeof entry === 'string' ? entry.trim().toLowerCase() : ''))
  const kept = [...new Set(cleaned.filter(isSupportedLanguage))]
  return kept.length ? kept : undefined
}

/** More hints than these make recognition worse, not better. */
const MAX_HINTS = 4

/** What the user probably speaks, by the interface and the system; nothing when that would be English alone. */
export function languageHintsFrom(
  uiLanguage: string | undefined,
  systemLanguages: readonly string[],
): string[] | undefined {
  const bases = [uiLanguage ?? '', ...systemLanguages, 'en'].map(baseLanguage)
  const hints = [...new Set(bases.filter(isSupportedLanguage))].slice(0, MAX_HINTS)
  return hints.length === 1 && hints[0] === 'en' ? undefined : hints
}

/** What older builds stored as one language and a mode. */
export function legacyPrimaryLanguages(mode: unknown, language: unknown): string[] {
  return mode === 'single' && isSupportedLanguage(language) ? [language] : []
}

/** "en" for "en-US"; empty for anything that is no text. */
export function baseLanguage(code: unknown): string {
  return typeof code === 'string' ? (code.trim().toLowerCase().split(/[-_]/)[0] ?? '') : ''
}

/** The language's name as readers of `uiLanguage` know it, else its code in capitals. */
export function languageDisplayName(code: unknown, uiLanguage: string): string {
  const base = baseLanguage(code)
  if (!base) return ''
  try {
    const names = new Intl.DisplayNames([baseLanguage(uiLanguage) || 'en', 'en'], { type: 'language' })
    const name = names.of(base)
    if (name && name.toLowerCase() !== base) return name
  } catch {
    // a code that is none, or a system without names
  }
  return base.toUpperCase()
}

/** For prompts, which are written in English. */
export function languageName(code: string): string {
  return languageDisplayName(code, 'en')
}
