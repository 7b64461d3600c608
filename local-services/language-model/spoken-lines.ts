export interface SpokenLine {
  /** As the prompt numbers it, else its place in the transcript. */
  number: number
  speaker: string
  text: string
}

/** "[12] [04:31] Ana: …", with the number, the time or both. */
const LINE = /^(?=\[\d)(?:\[(\d+)\] ?)?(?:\[[\d:]+\] ?)?([^:]{1,80}): (.+)$/gm

/** The transcript that a prompt holds; a line that it repeats counts once. */
export function spokenLines(prompt: string): SpokenLine[] {
  const lines = new Map<number, SpokenLine>()
  for (const [, given, speaker = '', text = ''] of prompt.matchAll(LINE)) {
    const number = given ? Number(given) : lines.size + 1
    if (!lines.has(number)) lines.set(number, { number, speaker, text: text.trim() })
  }
  return [...lines.values()]
}

const smallTalk =
  /^(?:hi|hello|hey|good (?:morning|afternoon|evening)|thanks?|thank you|okay|ok|yes|yeah|no|right|sure|great|bye|can (?:you|everyone) hear)\b|^(?:こんにちは|おはよう|こんばんは|お疲れ|ありがとう|はい|いいえ|ええ|よろしく|聞こえ)/i

/** What says something: whole sentences without greetings and short replies. */
export function tellingSentences(lines: SpokenLine[]): SpokenLine[] {
  const sentences = new Intl.Segmenter(undefined, { granularity: 'sentence' })
  return lines
    .flatMap(line =>
      [...sentences.segment(line.text)].map(({ segment }) => ({ ...line, text: segment.trim() })),
    )
    .filter(
      ({ text }) => !smallTalk.test(text) && (isCjk(text) ? text.length >= 8 : text.split(/\s+/).length >= 4),
    )
}

export function isCjk(text: string): boolean {
  return /[\u3040-\u30ff\u3400-\u9fff\uac00-\ud7af]/.test(text)
}

export function withoutEnd(sentence: string): string {
  return sentence.replace(/(?<![.。!！?？,、\s])[.。!！?？,、\s]+$/, '')
}

export function capitalised(text: string): string {
  return text.charAt(0).toUpperCase() + text.slice(1)
}
