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
export function tellingSentences(lines: SpokenLine[]) {
  const sentences = new Intl.Segmenter(undefined, { granularity: 'sentence' })
  return lines
    .flatMap(line =>
      // "Mr. Smith" goes on; a sign for a sign keeps the places
      [...sentences.segment(line.text.replace(/\b(Mrs?|Ms|Dr|Prof)\. /g, '$1, '))]
        .map(({ index, segment }) => line.text.slice(index, index + segment.length).trim())
        .map(said => ({ ...line, text: withoutOpening(fluent(said)), said })),
    )
    .filter(
      ({ text }) =>
        !smallTalk.test(text) && (CJK.test(text) ? text.length >= 8 : text.split(/\s+/).length >= 4),
    )
}

/** A recogniser may leave out question marks. */
export const isQuestion = (sentence: string) =>
  /[?？]$|[すたう]か。?$/.test(sentence) || isWholeQuestion(sentence)

/** Not what others said: "She said I'll send it". Only just before, since a recogniser may write no full stops. */
const FIRST_HAND =
  '(?<!["“].{0,100}|(?<!\\b(?:as|like) i (?:was )?)\\bsa(?:id|ys?|ying)\\b(?:(?! (?:so|but)\\b).){0,100})'
/** "We tried that last year, we decided to go on": old news. */
const PAST = "\\b(?:ago|last (?:year|time)|was(?:n['’]t)?|were)\\b"
/** "So we decided to", but not "if we decided to" or "the date we agreed on". */
const DECISION = new RegExp(
  [
    `(?:^|[,;:.] |\\b(?:so|and|but|then|okay|i think) )we${FIRST_HAND}(?<!${PAST}.{0,60})(?!.{0,60}${PAST})(?:['’]ve| have)?(?: all| also)? (?:decided|agreed) (?:not )?(?:to|on|that(?! ?['’]s| already)|we) \\w`,
    `\\b(?:we['’]ll|let['’]s)${FIRST_HAND} go with\\b`,
    "\\bit['’]s (?:decided|settled)[,:]",
    '決(?:め|まり)ました|に決(?:め|まり)|決定(?!してい?(?:ませ|な))|ことにしましょう',
  ].join('|'),
  'i',
)
export const isDecision = (sentence: string) => DECISION.test(sentence) && !isQuestion(sentence)

/** What has a time isn't done at once. "Today" is mostly said of the talk itself. */
const TIME = [
  '(?<!\\b(?:every|last) (?:single )?)(?:mon|tues|wednes|thurs|fri|satur|sun)day|tonight|tomorrow|the weekend',
  'this (?:morning|afternoon|evening|week|weekend|month)|next (?:week|weekend|month|time|meeting)',
  '(?:end of|after) (?:the )?(?:day|week|month|meeting|call)|(?:before|after|at|by|over) (?:lunch|dinner|noon|work|school)',
  "(?:before|after|at|by) (?:about |half )?(?:one|two|three|four|five|six|seven|eight|nine|ten|eleven|twelve|\\d\\d?)(?= ?[ap]\\.?m\\b| o['’]|[,.]| so\\b|$)",
].join('|')
/** Verbs of being and of the talk itself, and words that are none. */
const IDLE =
  '(?:be|hav|see|need|want|lik|know|think|start|begin|com|go|try|explain|talk|speak|catch|meet|join|say|tell|show|keep|stay|wait|stop|skip|miss|arriv|hear|hop|remember)(?:e|\\w?ing)?|just|not|never|always|\\w+[^p]ly'
const TIMED = `(?:just |definitely )?(?!(?:${IDLE})\\b)\\w+(?=.{0,80}\\b(?:${TIME})\\b)`
/** What is done after a meeting; "share the screen", "call the vote" and "bring in Ana" are done at once. */
const DEED = [
  'send|text|message|ring|phone|e-?mail|book|order|pay (?:it|for|the)|deliver|print|prepare|schedule|sort(?! of)|fix|chase|set up|draft|find out(?= \\w)|look into|pick (?:you|him|her|them) up',
  'ask (?:him|her|them)|follow up with|get back to (?:you|him|her|them)|put (?:you|them) in touch|have a word with|let (?!me|us)(?:\\w+ ){1,2}know|give (?!me|us)(?:\\w+ ){1,3}a (?:call|ring)',
  'write (?:to|up|you|the|an?)',
  'call(?! (?:that|this|it|on|out|for|an?|(?:the )?(?:meeting|vote|question|item|next|roll))\\b)',
  'bring(?!.{0,60} (?:in|up|back|attention|close|end)\\b)',
  '(?:share|review|update) (?:it|them|(?:the|your)(?! (?:agenda|screen|slides?|next|remainder|house|committee)\\b))',
  'check(?! (?:if|that you|the time))',
  '(?:talk|speak) to(?! (?:you|us|that|this|every\\w+)\\b)',
  'introduce (?:you|me|us) to(?! (?:the|our)\\b)',
].join('|')
/** Where something else begins. */
const END = '(?=,? (?:and|so|but|because)(?: then)? (?:(?:i|you|we|he|she|it|they|please)\\b|\\w+,)|$)'
const DEED_JA = '(?:送り|用意し|準備し|確認し|連絡し|作り|作成し|共有し|予約し|調べ)'
/** What somebody promises to do, in the first group if in English. */
export const PROMISE = new RegExp(
  `\\b(?<!\\b(?:what|if|when|hope|doubt|like,?|s?he goes,?|(?:told (?:me|us)|tell(?:s|ing) \\w+),?|(?:not|\\w+n['’]t) \\w+) )I(?:['’]ll| will| shall|(?: am|['’]m)(?: going to(?! (?:(?:the|an?|my)\\b|(?-i:[A-Z])))| gonna|(?= \\w+ing (?:it|that|th[eo]\\w*|him|her|my|your|an?)\\b)))${FIRST_HAND}(?: also| then)? ((?:${TIMED}|${DEED})\\b.*?)${END}|(?:${DEED_JA}|しておき|までに.{1,40}(?<!お願い(?:いた|致)?)し)ます(?!か)|${DEED_JA}ておきます`,
  'i',
)
/** What others are asked for, unless the question is how. */
export const REQUEST = new RegExp(
  `\\b(?:(?:could|can|would|will) you(?<!\\b(?:how|what|when|where|which|who|why)\\b[^,]{0,40})(?: please| just| also)?|please)${FIRST_HAND} ((?:ask(?! (?:me|us|you|that|this|it|for)\\b|.{0,20} (?:questions?|again)\\b)|${DEED})\\b.*?)${END}|${DEED_JA}てください|までに.*お願い(?:いた|致)?します`,
  'i',
)

export function withoutEnd(sentence: string): string {
  return sentence.replace(/(?<![.。!！?？,、\s])[.。!！?？,、\s]+$/, '')
}
