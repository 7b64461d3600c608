/**
 * Decides whether quick input is a person's name or details to extract. Whitespace is tidied
 * first, empty input stops there, and a manual choice outranks the guess. The guess looks for
 * signs of a statement, then at the length.
 */
export interface QuickInputRoute {
  route: 'empty' | 'directPerson' | 'extractDetails'
  input: string
}

const sentencePunctuationPattern = /[\n\r,.!?;:，。！？；：、]/
const emojiPattern = /\p{Extended_Pictographic}/u
/**
 * Compared with whole lowercase words, so "Hassan" is not caught by "has".
 */
const statementVerbs = new Set(
  `am are be been being è era erano gestisce gestiscono guidato guida had has have incontrato is joined joins know
  knows lavora lavorano lead leads manage manages met said says sono speak speaks spoke was were work works`.split(
    /\s+/,
  ),
)
const japaneseEnding =
  /(?:です|でした|ます|ました|している|してる|働いている|働く|会った|知り合った|所属する|担当する|務めている|務める|率いる|だった|である)$/
const japaneseTitleStatement = /.[はが].+(?:部長|社長|役員|担当|勤務|所属|同僚|顧客|取引先|友人)$/

/** Whether a short text is a person's name, or details for the language model to read. */
export function routeQuickInput(
  text: string,
  { manualRoute }: { manualRoute?: 'directPerson' | 'extractDetails' | null } = {},
): QuickInputRoute {
  const input = text.trim().replace(/\s+/g, ' ')
  if (!input) return { route: 'empty', input }
  return { route: manualRoute ?? (hasNameShape(input) ? 'directPerson' : 'extractDetails'), input }
}

function hasNameShape(input: string): boolean {
  const words = input.normalize('NFKC').toLowerCase().match(/\S+/g) ?? []
  const isStatement =
    [sentencePunctuationPattern, emojiPattern, japaneseEnding, japaneseTitleStatement].some(pattern =>
      pattern.test(input),
    ) || words.some(word => statementVerbs.has(word))
  // "Ada Lovelace" passes with two words; four words do not. A single word may have up to 16
  // characters, which also limits text written without spaces.
  return !isStatement && words.length <= 3 && (words.length > 1 || [...words.join('')].length <= 16)
}
