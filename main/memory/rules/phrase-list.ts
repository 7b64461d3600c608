const alternatives = (list: string) =>
  list
    .trim()
    .split(/\s*(?:\n|, )\s*/)
    .join('|')

/** `\b` takes "ü" and "é" for no letters. */
const WORD_START = String.raw`(?<![\p{Script=Latin}\p{N}_])`
const WORD_END = String.raw`(?![\p{Script=Latin}\p{N}_])`

/**
 * A pattern for any phrase of two lists, whose entries are patterns parted by line breaks or ", ".
 * English ones match as whole words in any case, Japanese ones anywhere.
 */
export function phraseList(english: string, japanese = ''): RegExp {
  const parts = [
    english && `${WORD_START}(?:${alternatives(english)})${WORD_END}`,
    japanese && alternatives(japanese),
  ]
  return new RegExp(parts.filter(Boolean).join('|'), 'iu')
}

/** One sentence often tells of two things: the old job and the new one, what was sent and what is still to come. */
export const clausesOf = (text: string) =>
  text.split(/[,;。、！？!?]|\.\s|\s(?:and|but|then|so)\s/i).map(clause => clause.trim())

export const wordSet = (words: string): ReadonlySet<string> => new Set(words.trim().split(/\s+/))
