/** A stretch of samples, counted from the connection's first. */
export interface Span {
  from: number
  to: number
}

export interface Word extends Span {
  text: string
}

/** The model tells no times: words are spread by their letters over the speech, which leaves pauses out. */
export function spreadWords(text: string, speech: readonly Span[]): Word[] {
  const words = text.split(/\s+/).filter(Boolean)
  const perLetter = lengthOf(speech) / words.join('').length
  let letters = 0
  return words.map(word => {
    const from = placeIn(speech, letters * perLetter, false)
    letters += word.length
    return { text: word, from, to: placeIn(speech, letters * perLetter, true) }
  })
}

export function lengthOf(speech: readonly Span[]): number {
  return speech.reduce((sum, { from, to }) => sum + to - from, 0)
}

/** Where so much was spoken; at a pause, its beginning is an end and its end a beginning. */
function placeIn(speech: readonly Span[], spoken: number, isEnd: boolean): number {
  let left = Math.round(spoken)
  for (const { from, to } of speech) {
    if (left < to - from || (isEnd && left === to - from)) return from + left
    left -= to - from
  }
  return speech.at(-1)!.to
}
