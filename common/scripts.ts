/**
 * Which script a text is in. The ranges differ because the questions do: a name, a search term and a space between two
 * words each need another answer.
 */

/** Kana and the common ideographs: "is this Japanese?" */
export const JAPANESE = /[\u3040-\u30ff\u4e00-\u9fff]/

export const KANA = /[\u3040-\u30ff]/

/**
 * Kana and all ideographs, with 々, 〆 and 〇: scripts without spaces between words. Hangul has spaces, so it is not among
 * them. Searches are indexed by this, so whoever changes it raises `WORDS_VERSION`.
 */
export const UNSPACED = /[\u3005-\u3007\u3040-\u30ff\u3400-\u9fff\uf900-\ufaff]/

/** Chinese, Japanese and Korean. */
export const CJK = /[\u3040-\u30ff\u3400-\u9fff\uac00-\ud7af]/

/** The same with full-width punctuation and half-width kana: no space stands beside these. */
export const CJK_OR_WIDE = /[\u3040-\u30ff\u3400-\u9fff\uac00-\ud7af\uff00-\uffef]/

/** As a pattern: the signs of a word in Latin script, which alone has edges that can be seen. */
export const IN_WORD = '[\\p{Script=Latin}\\p{M}\\p{N}_]'

/** Katakana becomes the hiragana of the same sound, so that both spellings compare as one. */
export function toHiragana(text: string): string {
  return text.replace(/[\u30a1-\u30f6]/g, katakana => String.fromCharCode(katakana.charCodeAt(0) - 0x60))
}
