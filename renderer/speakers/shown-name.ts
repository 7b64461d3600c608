import type { Translate } from '../texts/language.tsx'

/** What a meeting's files call its user, whatever the language. */
const ME = 'Me'

/** The files name people that have no name yet in English; the screen does it in the user's language. */
export function shownName(label: string, t: Translate): string {
  if (label === ME) return t('vault.me')
  const n = /^Speaker (\d+)$/.exec(label)?.[1]
  return n ? t('citations.speakerN', { n }) : label
}

/** The way back from the user's words for themselves, and for somebody who is to have no name again. */
export function storedName(name: string, t: Translate): string {
  if (name === t('vault.me')) return ME
  const unspaced = (text: string) => text.normalize('NFKC').replace(/\s/g, '')
  const n = /\d+$/.exec(unspaced(name))?.[0]
  return n && unspaced(name) === unspaced(t('citations.speakerN', { n })) ? `Speaker ${n}` : name
}
