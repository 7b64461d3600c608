import { neutralizeQuoted } from '../../ai/data-block.ts'

/** The form in which a quote and its source are compared. The model saw the neutralised source. */
export function normalizeQuoteText(text: string): string {
  return neutralizeQuoted(text)
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[‘’ʼ`]/g, "'")
    .replace(/[“”]/g, '"')
    .replace(/\s+/g, ' ')
    .replace(/([、。,.!?])[、。,.!?]+/g, '$1')
    .trim()
}

/** Whether the quote stands in the text word for word; a longer one may begin or end with dots. */
export function quoteFoundIn(quote: string, text: string): boolean {
  const wanted = normalizeQuoteText(quote)
  if (wanted.length < 2) return false
  const source = normalizeQuoteText(text)
  const bare = wanted.replace(/^\.+|(?<!\.)\.+$/g, '')
  return source.includes(wanted) || (bare.length >= 12 && source.includes(bare))
}
