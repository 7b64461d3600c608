import { PRODUCT_NAME } from '../product.ts'

// タヴリーン, with the kana that recognition hears in its place and the long vowels it adds or leaves out
const KANA = '[タた][ヴゔブぶプぷ][リり][ーｰ]?[ンんムむ][ーｰ]?'
// inside an address, a handle or a file name the spelling stays
const LATIN =
  '(?<![\\p{Script=Latin}\\d.@/-])Tavrin(?:ee|ie|e|i|y)(?![\\p{Script=Latin}\\d@/-]|\\.[\\p{Script=Latin}\\d])'
const PRODUCT_NAME_PATTERN = new RegExp(`${KANA}|${LATIN}`, 'giu')

/** Writes the product's name as it is spelled, whatever speech recognition made of it. */
export function normalizeProductName(text: string): string {
  return text.replace(PRODUCT_NAME_PATTERN, PRODUCT_NAME)
}
