import { withPlainDates } from '../../../common/memory/months.ts'
import { JAPANESE, UNSPACED } from '../../../common/scripts.ts'
import { tokenize, tokenOverlap } from '../../../common/search/tokenize.ts'
import { grammarOf, wordsOf } from './grammar-words.ts'
import { wordSet } from './phrase-list.ts'

const PROMISE_STOP_WORDS = wordSet(`
  the a an and or of for to by on in at with from about into this that these those it its his her their our my
  your he she they we i you me him them us will would shall should can could may might must is are was were be
  been being has have had do does did not no yet never still also again back send sent share shared give gave
  provide provided prepare prepared deliver delivered set up get got make made bring brought put take took promise
  promised promises commit committed commitment said says say told tell asked ask agreed agree confirm confirmed
  check checked follow received receive arrived arrive come came waiting forget forgot sorry soon today tomorrow
  week weeks month months next end right away raised raise mentioned mention pointed out noted complained complain
  reminded remind chased chase wants want overdue due january february march april june july august september
  october november december monday tuesday wednesday thursday friday project projects self user
  sends sending shares sharing gives giving provides providing prepares preparing delivers delivering gets getting
  makes making brings bringing puts putting takes taking commits confirms checks follows receives arrives comes coming
  送付 送信 提出 共有 準備 用意 作成 納品 確認 連絡 対応 受領 到着 完了 延期 変更 期限 締切 催促 遅延 以内 必要
  仕上げる 发送 提交 分享 准备 今日 今週 今月 来週 来月 先日 先週 先月 明日 本日 昨日`)

/** From this similarity on, two statements are about the same promise. */
export const SAME_PROMISE = 0.6

/** "Orders the windows" and "the window was ordered" have the same words. */
export function stemOf(token: string): string {
  const stem = token.replace(/(?<!s)s$/, '').replace(/(?:ing|ed|e)$/, '')
  return stem.length >= 4 ? stem : token
}

export const nameTokenSet = (names: readonly string[]) =>
  new Set(names.flatMap(tokenize).flatMap(token => [token, stemOf(token)]))

export function withoutNameTokens(terms: readonly string[], nameTokens: ReadonlySet<string>): string[] {
  return terms.filter(term => !nameTokens.has(term))
}

const LITTLE = /^\p{Script=Hiragana}{1,2}$/u

/** Pairs of characters from particles and endings would outnumber those of the thing itself. */
const withoutParticles = (text: string) => {
  const words = wordsOf(text)
  const isGrammar = grammarOf(words)
  return words
    .filter(word => !isGrammar(word) && !PROMISE_STOP_WORDS.has(word) && !LITTLE.test(word))
    .map(word => word.replace(/(?<=\p{Script=Han})\p{Script=Hiragana}+$/u, ''))
    .join(' ')
}

/** What was promised, without who, when and the words that every promise has. */
export function promiseTerms(text: string, names: readonly string[]): string[] {
  const terms = tokenize(JAPANESE.test(text) ? withoutParticles(text) : text).filter(
    token => token.length >= 2 && !PROMISE_STOP_WORDS.has(token) && !/^\d+(?:st|nd|rd|th)?$/.test(token),
  )
  return withoutNameTokens([...new Set(terms.map(stemOf))], nameTokenSet(names))
}

/** "Anzurufen" is "anrufen", and "geprüft" "prüft". */
const ZU = /(?<=^(?:an|ab|auf|aus|ein|vor|mit|zurück)?)(?:zu(?!rück)|ge)+(?=\p{L}{4})/u
const JA_ENDING = /(?<=\p{Script=Han})\p{Script=Hiragana}+$/u
const rootOf = (word: string) => word.replace(ZU, '').replace(JA_ENDING, 'る').normalize('NFD')

/** Verbs that often stand for one another. They only keep a promise from standing there twice. */
const LIKE_VERBS = [
  `send sent share provide give gave hand bring brought deliver forward email submit circulate return receive schicken
  zuschicken verschicken senden geben teilen bringen 送る 送付 送信 渡す 提出 共有 配布`,
  'make made prepare write wrote draft finish create schreiben schrieben erstellen vorbereiten 作る 作成 準備 用意 仕上げる 書く',
  'check review read look prüfen lesen liest 確認 見直す',
  'set setting schedule arrange organise organize book reserve buchen reservieren',
].map(words => words.split(/\s+/).map(verb => rootOf(verb).replace(/(?:en|e)$/, '')))

/** "Form" isn't "forward", nor "find" "finish". */
const likeVerbs = (word: string) =>
  LIKE_VERBS.find(verbs => verbs.some(verb => word.startsWith(verb) && word.length - verb.length <= 3))

/** Whether two words differ in their endings only, if at all. */
function areAlike(a: string, b: string): boolean {
  const shorter = Math.min(a.length, b.length)
  let shared = 0
  while (shared < shorter && a[shared] === b[shared]) shared++
  const isEnding = shorter - shared <= 2 && Math.max(a.length, b.length) - shared <= 4
  return a === b || (shared >= 3 && isEnding && shared * 3 >= shorter * 2)
}

const areLikeVerbs = (a: string) => (b: string) => likeVerbs(a) !== undefined && likeVerbs(a) === likeVerbs(b)

const isSameWord = (a: string) => (b: string) => areAlike(a, b) || areLikeVerbs(a)(b)

/** "ruft … an" is "anrufen". */
const PARTICLE = /(?<= )(?:an|ab|auf|aus|ein|vor|mit|zu|zurück)(?=\.?$)/
/** 送った is cut into 送, っ and た, and 送っておく begins so. */
const JA_VERB = /(?<!\p{Script=Han})(\p{Script=Han})(?!を)\p{Script=Hiragana}+。?$/u
/** Japanese and Korean end with the verb. */
const VERB_LAST = /[\p{Script=Hiragana}\p{Script=Hangul}]/u

/** What statements tell, without names and grammar; the verb comes first where the language allows it. */
function wordsThatTell(
  statements: readonly string[],
  names: ReadonlySet<string>,
  /** "The team meeting" isn't the client's, but "the team decided" tells nothing of what. */
  isPromise = true,
): string[][] {
  const told = statements.map(each => withoutNameTokens(wordsOf(each), names))
  const isGrammar = grammarOf(told.flat())
  const isVerbLast = VERB_LAST.test(statements.join(' '))
  return told.map((all, i) => {
    const words = all.filter(
      word => (isPromise && word === 'team') || (!isGrammar(word) && !LITTLE.test(word)),
    )
    const [first = '', ...rest] = isVerbLast ? words.reverse() : words
    const particle = PARTICLE.exec(statements[i]!)?.[0] ?? ''
    const ending = JA_VERB.exec(statements[i]!)?.[1] === first ? 'る' : ''
    return first ? [particle + first + ending, ...rest].map(rootOf) : []
  })
}

/** Whether each of two statements says something that the other doesn't. "The email" and "the delivery" are no verbs here. */
export function isOtherMatter(a: string, b: string, names: ReadonlySet<string>): boolean {
  const [own = [], other = []] = wordsThatTell([a, b], names, false)
  const lacked = (words: readonly string[]) => (word: string) => !words.some(each => areAlike(each, word))
  return own.some(lacked(other)) && other.some(lacked(own))
}

/** Dates, also as `withPlainDates` writes them, and numbers, but not class 7b. */
const NUMBER = /#\d+#\d+|(?:\d+月)?\d+日|(?<![\p{L}\d])\d[\d.,/-]*(?:st|nd|rd|th)?(?![\p{L}\d])/gu

/** The same of promises, which may also do another deed: "check the offer", and "send the offer". */
export function isOtherPromise(a: string, b: string, names: ReadonlySet<string>, thing = ''): boolean {
  // whether these are the same is asked elsewhere
  const plain = [a, b, thing].map(each =>
    /\d/.test(each) ? withPlainDates(each).text.replace(NUMBER, ' ') : each,
  )
  const [own = [], other = [], called = []] = wordsThatTell(plain, names)
  // "sends the kitchen prices" may stand for "sends the offer", if both are filed as "offer"
  const isReworded = saysMore(called, own) || saysMore(called, other)
  if (isReworded && [own, other].every(([verb = '']) => likeVerbs(verb) === LIKE_VERBS[0])) return false
  return bothSayMore(own, other) || wasDone(own, other) || wasDone(other, own)
}

const lackedBy = (words: readonly string[]) => (word: string) => !words.some(isSameWord(word))

/** Each word stands for one other: in "set up the booking page", the booking is no second verb. */
function saysMore(words: readonly string[], than: readonly string[]): boolean {
  const left = new Set(than)
  const takesOne = (isSame: (other: string) => boolean) => {
    const taken = [...left].find(isSame)
    return taken !== undefined && left.delete(taken)
  }
  return [...new Set(words)]
    .filter(word => !left.delete(word))
    .filter(word => !takesOne(other => areAlike(word, other)))
    .some(word => !takesOne(areLikeVerbs(word)))
}

const bothSayMore = (a: readonly string[], b: readonly string[]) => saysMore(a, b) && saysMore(b, a)

/** Whether a line names what the first promise has beyond the other: "finish the slides and send them" promises both. */
export function isSaidToo(
  line: string,
  [a, b]: readonly [string, string],
  names: ReadonlySet<string>,
): boolean {
  const [own = [], other = [], said = []] = wordsThatTell([a, b, line], names)
  return saysMore(other, own) && own.filter(lackedBy(other)).some(word => !lackedBy(said)(word))
}

/** "Review the contract", but "send the reviewed contract", or "the contract after the review". */
function wasDone(words: readonly string[], told: readonly string[]): boolean {
  // both may begin with a name that isn't known as one
  if (words.length > 0 && words[0] === told[0]) return wasDone(words.slice(1), told.slice(1))
  const [at = -1, thingAt = -1] = words.slice(0, 2).map(word => told.findIndex(isSameWord(word)))
  const isOrderOther = thingAt > 0 && thingAt < at
  return at > 0 && saysMore(told.slice(0, 1), words) && (told[at] !== words[0] || isOrderOther)
}

/** Whether the shorter one names the first thing of the other; Japanese names it last. */
export function areAboutSameThing(a: readonly string[], b: readonly string[]): boolean {
  const [fewer = [], more = []] = [a, b]
    .map(terms => terms.filter(term => !likeVerbs(term)))
    .map(terms => (UNSPACED.test(terms.join('')) ? terms.reverse() : terms))
    .sort((one, other) => one.length - other.length)
  // "update the prices on the website" isn't "update the website", but other deeds may be done with one thing
  const hasVerb = fewer.length > 1 && (fewer[0] === more[0] || fewer[1] === more[1])
  const thing = more[Number(hasVerb)]
  return thing !== undefined && fewer.includes(thing)
}

const isStrongToken = (token: string) => token.length >= 4 || JAPANESE.test(token)

export function sharesStrongTerm(a: readonly string[], b: readonly string[]): boolean {
  return a.some(term => isStrongToken(term) && b.includes(term))
}

export function jaccardScore(a: readonly string[], b: readonly string[]): number {
  const shared = a.filter(term => b.includes(term)).length
  return shared && shared / (a.length + b.length - shared)
}

/** How well the report of a delivery fits a promise, from 0 to 1. Both without names and the words that every promise has. */
export function deliveryScore(delivered: readonly string[], promised: readonly string[]): number {
  return Math.max(tokenOverlap(delivered, promised), tokenOverlap(promised, delivered))
}
