export interface QuickInputRoute {
  route: 'empty' | 'directPerson' | 'extractDetails'
  input: string
  wordCount: number
  reason:
    | 'empty'
    | 'manual'
    | 'sentencePunctuation'
    | 'emoji'
    | 'verb'
    | 'tooManyWords'
    | 'longUnbrokenText'
    | 'nameShape'
}

const sentencePunctuationPattern = /[\n\r,.!?;:，。！？；：、]/
const emojiPattern = /\p{Extended_Pictographic}/u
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
  if (!input) return { route: 'empty', input, wordCount: 0, reason: 'empty' }
  const words = splitInputWords(input)
  const wordCount = words.length
  if (manualRoute) return { route: manualRoute, input, wordCount, reason: 'manual' }
  const reason = reasonFor(input, words)
  return { route: reason === 'nameShape' ? 'directPerson' : 'extractDetails', input, wordCount, reason }
}

function reasonFor(input: string, words: string[]): QuickInputRoute['reason'] {
  if (sentencePunctuationPattern.test(input)) return 'sentencePunctuation'
  if (emojiPattern.test(input)) return 'emoji'
  if (hasStatementVerb(input, words)) return 'verb'
  if (words.length > 3) return 'tooManyWords'
  if (words.length === 1 && [...words.join('')].length > 16) return 'longUnbrokenText'
  return 'nameShape'
}

function splitInputWords(input: string): string[] {
  return input.normalize('NFKC').toLowerCase().match(/\S+/g) ?? []
}

function hasStatementVerb(input: string, words: string[]): boolean {
  return (
    words.some(word => statementVerbs.has(word)) ||
    japaneseEnding.test(input) ||
    japaneseTitleStatement.test(input)
  )
}
