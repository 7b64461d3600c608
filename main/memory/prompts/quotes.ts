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

const LONG_QUOTE = 12
const LONGEST_GAP = 80
/** Models leave them out of a quote, like commas. */
const FILLERS =
  /(?<![\p{L}'-])(?:u+h+m*|u+m+|e+r+m*|h+m+|m+m+)(?![\p{L}'-])|えーっ?と|えっと|ええと|あのー|えー/gu

/** Nothing but what was said, run together. */
function spokenIn(text: string): string {
  return text.replace(FILLERS, '').replace(/[\s\p{P}]+/gu, '')
}

/** Whether the quote stands in the text word for word; a longer one may leave out fillers, and a few words at dots. */
export function quoteFoundIn(quote: string, text: string): boolean {
  const wanted = normalizeQuoteText(quote)
  if (wanted.length < 2) return false
  const source = normalizeQuoteText(text)
  if (source.includes(wanted)) return true
  const parts = quote
    .split(/\[?(?:\.{2,}|…)\]?/)
    .map(part => spokenIn(normalizeQuoteText(part)))
    .filter(Boolean)
  if (parts.join('').length < LONG_QUOTE) return false
  const spoken = spokenIn(source)
  let end = 0
  return parts.every((part, i) => {
    const at = spoken.indexOf(part, end)
    const isNear = at >= 0 && (i === 0 || at - end <= LONGEST_GAP)
    end = at + part.length
    return isNear
  })
}
