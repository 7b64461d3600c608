/*
 * Spells kana in Latin letters and, separately, folds Latin spellings into one form for
 * comparison. romanizeKana keeps a list of syllables whose last entry a following small kana may
 * rewrite. Its result is not folded: さとう gives "satou", which normalizeRomaji turns into "sato".
 */
import { words } from './word-lists.ts'

/**
 * The position of a character here is the position of its syllable in HEPBURN, so both must be
 * changed together.
 */
const KATAKANA =
  'アイウエオカキクケコサシスセソタチツテトナニヌネノハヒフヘホマミムメモヤユヨラリルレロワヲンガギグゲゴザジズゼゾダヂヅデドバビブベボパピプペポヰヱヴヮ'
const HEPBURN =
  words(`a i u e o ka ki ku ke ko sa shi su se so ta chi tsu te to na ni nu ne no ha hi fu he ho ma mi
  mu me mo ya yu yo ra ri ru re ro wa o n ga gi gu ge go za ji zu ze zo da ji zu de do ba bi bu be bo pa pi pu pe
  po i e vu wa`)
const SMALL_Y: Record<string, string> = { ャ: 'a', ュ: 'u', ョ: 'o' }
const SMALL_VOWELS: Record<string, string> = { ァ: 'a', ィ: 'i', ゥ: 'u', ェ: 'e', ォ: 'o' }

const toKatakana = (text: string) =>
  text.replace(/[\u3041-\u3096]/g, hiragana => String.fromCharCode(hiragana.charCodeAt(0) + 0x60))

/** Modified Hepburn without long-vowel marks; undefined when a character is no kana. */
export function romanizeKana(kana: string): string | undefined {
  const syllables: string[] = []
  let doubled = false
  for (const character of toKatakana(kana).replaceAll('ー', '')) {
    const previous = syllables.at(-1) ?? ''
    const glide = SMALL_Y[character]
    const vowel = SMALL_VOWELS[character]
    if (character === 'ッ') doubled = true
    else if (glide && /.i$/.test(previous)) {
      // しゃ: "shi" loses its i and becomes "sha"; きゃ: "ki" becomes "kya".
      const stem = syllables.pop()!.slice(0, -1)
      syllables.push(stem + (/(?:sh|ch|j)$/.test(stem) ? '' : 'y') + glide)
    } else if (glide) syllables.push(`y${glide}`)
    else if (vowel) {
      // ファ turns "fu" into "fa", and ウィ turns "u" into "wi". With no syllable before it, the small
      // vowel stands alone.
      syllables.pop()
      syllables.push((previous === 'u' ? 'w' : previous.replace(/[aeiou]$/, '')) + vowel)
    } else {
      const syllable = HEPBURN[KATAKANA.indexOf(character)]
      if (!syllable) return undefined
      // The ッ waits for the next full kana: っち gives "tchi". Before a vowel or an n it adds
      // nothing.
      const onset = syllable.startsWith('ch') ? 't' : (/^[bcdfghjkmpqrstvwz]/.exec(syllable)?.[0] ?? '')
      syllables.push((doubled ? onset : '') + syllable)
      doubled = false
    }
  }
  return syllables.join('')
}

/** The form in which "Satō", "Satou" and "Sato" are the same. */
export function normalizeRomaji(latin: string): string {
  // The "oh" step must come before blanks are removed: in "Satoh Ando" the h would otherwise stand
  // before a vowel and stay.
  return latin
    .normalize('NFKD')
    .replace(/[\u0300-\u036F]/g, '')
    .toLowerCase()
    .replace(/oh(?![aeiouy])/g, 'o')
    .replace(/[^a-z]/g, '')
    .replace(/o[ou]/g, 'o')
    .replace(/uu/g, 'u')
    .replace(/m(?=[bmp])/g, 'n')
    .replace(/tch/g, 'cch')
}
