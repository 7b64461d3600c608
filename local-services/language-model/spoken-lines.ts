import { applyRestarts } from '../../common/dictation/text/corrections.ts'
import { removeFillers } from '../../common/dictation/text/fillers.ts'
import { isWholeQuestion } from '../../common/dictation/text/questions.ts'
import { CJK } from '../../common/scripts.ts'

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

const GREETING = String.raw`(?:hi|hello|hey|good (?:morning|afternoon|evening)|thanks|thank you|bye)\b(?! to )`
/** What a sentence that goes on after small talk may begin with. */
const START = String.raw`(?:(?:i|we|you|he|she|it|they|this|that|there|let|can|could|would|will|today|tomorrow|yesterday)\b|the |my |our |please |so (?!much)|and |but )`
/** Whom a greeting names. */
const NAMES = String.raw`(?: (?!(?:so|for|see)\b|${START})[^\s,.!?]+){0,2}?`
const THANKS = `(?:thanks|thank you)(?: so much| very much| a lot)?${NAMES}`
const PAUSE = String.raw`[,.!?;:–—-]+\s*`

/** What people say before they come to the point. "No budget" and "right now" are the point. */
const openings = [
  /^(?:okay|ok|yes|yeah|uh|um(?=,))\b[\s,.!?;:–—-]*/i,
  new RegExp(`^(?:no|right|sure|great|well)(?:${PAUSE}|\\s+(?=${START}|${GREETING}))`, 'i'),
  new RegExp(`^${GREETING}${NAMES}(?:${PAUSE}|\\s+(?=${START}))`, 'i'),
  new RegExp(`^${THANKS} for (?:[^,.!?]+${PAUSE}|\\w+ing\\s+(?=${START}))`, 'i'),
  /^(?:はい|いいえ|ええと?|えっと|うん)(?:[、。！\s]+|(?=[\u30a0-\u30ff\u3400-\u9fff]))/,
  /^(?:こんにちは|おはよう|こんばんは|お疲れ|ありがとう)[^、。！\s]*[、。！\s]+/,
]
const smallTalk = new RegExp(
  `^(?:${GREETING}|can (?:you|everyone) hear\\b|こんにちは|おはよう|こんばんは|お疲れ|ありがとう|よろしく|聞こえ)`,
  'i',
)

function withoutOpening(sentence: string): string {
  let text = sentence
  for (;;) {
    const opening = openings.map(pattern => pattern.exec(text)?.[0]).find(Boolean)
    if (!opening) return text
    text = text.slice(opening.length)
  }
}

const ENGLISH =
  /\b(?:the|and|you|it|that|this|they|we|my|your|our|what|with|but|if|are|from|about|like|there|not|how|would|could|can|think|know|\w+['’](?:d|ll|m|re|s|t|ve))\b/i
/** Of languages in which "um" and "er" may be words. */
const OTHER =
  /[à-öø-ÿ]|\b(?:ich|ist|sind|das|der|und|wir|sie|zu|nicht|haben|een|het|dat|van|niet|zijn|det|og|vi|har|jeg|han|hun|que|uma|em|da|com|il|di|che|el|los|les|des|est)\b/i

export const isEnglish = (sentence: string) =>
  ENGLISH.test(sentence) && !OTHER.test(sentence) && !CJK.test(sentence)

/** "It was, it was", but not "after this, this is". Content isn't doubled by mistake, as in a telephone number. */
const DOUBLED =
  /\b(?!(?<=\w )(?:it|you|this|that|there),)((?:i|we|you|he|she|it|they|there|let|nobody|somebody|this|that|the|an?|my|our|your|and|but|so|if|to|of|in|on|at|for|from|with|about|what|who|how|when|where|is|was|are|have|can|will|would|do)(?:['’]\w+)?(?: [\w'’]+){0,3})(?:,? \1\b)+/gi

/** Without "um" and false starts. */
function fluent(sentence: string): string {
  const text = isEnglish(sentence) ? applyRestarts(removeFillers(sentence, ['en'])) : sentence
  return text.replace(/ {2,}/g, ' ').replace(DOUBLED, '$1').trim()
}

/** What says something: whole sentences without greetings, short replies and stammering. `said` is word for word. */
export const tellingSentences = (lines: SpokenLine[]) =>
  sentencesIn(lines).filter(({ text }) => isWhole(text))

export const isWhole = (sentence: string) =>
  CJK.test(sentence) ? sentence.length >= 8 : sentence.split(/\s+/).length >= 4

/** The same with short replies. */
export function sentencesIn(lines: SpokenLine[]) {
  const sentences = new Intl.Segmenter(undefined, { granularity: 'sentence' })
  return lines
    .flatMap(line =>
      // "Mr. Smith" goes on; a sign for a sign keeps the places
      [...sentences.segment(line.text.replace(/\b(Mrs?|Ms|Dr|Prof)\. /g, '$1, '))]
        .map(({ index, segment }) => line.text.slice(index, index + segment.length).trim())
        .map(said => ({ ...line, text: withoutOpening(fluent(said)), said })),
    )
    .filter(({ text }) => text && !smallTalk.test(text))
}

/** A recogniser may leave out question marks. */
export const isQuestion = (sentence: string) =>
  /[?？]$|[すたう]か。?$/.test(sentence) || isWholeQuestion(sentence)

export function withoutEnd(sentence: string): string {
  return sentence.replace(/(?<![.。!！?？,、\s])[.。!！?？,、\s]+$/, '')
}
