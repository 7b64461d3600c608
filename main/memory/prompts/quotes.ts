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

const NEGATION = /\b(?:not|never|no|cannot|nicht|nie|kein\w*|pas|jamais|nunca)\b|n't\b|ない|ません/

/** Nothing but what was said, run together. */
function spokenIn(text: string): string {
  return text.replace(FILLERS, '').replace(/[\s\p{P}]+/gu, '')
}

/** For finding a quote among many lines. */
export const spokenForm = (text: string) => spokenIn(normalizeQuoteText(text))

/** Whether the quote stands in the text word for word; a longer one may leave out fillers, and a few words at dots. */
export function quoteFoundIn(quote: string, text: string): boolean {
  const wanted = normalizeQuoteText(quote)
  if (wanted.length < 2) return false
  const source = normalizeQuoteText(text)
  if (source.includes(wanted)) return true
  const parts = quote
    .split(/\[?(?:\.{2,}|…)\]?/)
    .map(spokenForm)
    .filter(Boolean)
  // "I will … send it" is no quote of "I will not send it"
  const turnsRound = parts.length > 1 && NEGATION.test(source) && !NEGATION.test(wanted)
  if (turnsRound || parts.join('').length < LONG_QUOTE) return false
  const spoken = spokenIn(source)
  let end = 0
  return parts.every((part, i) => {
    const at = spoken.indexOf(part, end)
    const isNear = at >= 0 && (i === 0 || at - end <= LONGEST_GAP)
    end = at + part.length
    // nor is "500" one of "5,000"
    const isWhole =
      !/^\d\d$/.test(spoken.slice(at - 1, at + 1)) && !/^\d\d$/.test(spoken.slice(end - 1, end + 1))
    return isNear && isWhole
  })
}
