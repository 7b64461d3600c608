import { JAPANESE } from '../../../common/scripts.ts'
import { tokenize, tokenOverlap } from '../../../common/search/tokenize.ts'
import { wordSet } from './phrase-list.ts'
import { LITTLE_WORDS } from './word-lists.ts'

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
  makes making brings bringing puts putting takes taking commits confirms checks follows receives arrives comes coming`)

const JA_STOP_WORDS =
  /送付|送信|提出|共有|準備|用意|作成|納品|約束|確認|連絡|対応|受領|到着|完了|延期|変更|予定|期限|締切|催促|遅延|[今来先][日週月]|[本明昨]日|以内|必要/g
const JA_GRAMMAR =
  'され|さん|さま|くん|ちゃん|もら|いただ|くださ|から|まで|より|でし|ます|ました|ません|こと|という|な|いる|[がをはにでとものへやかおごるりすしいきくけれたてばえせっ]'
const JA_GRAMMAR_BEFORE = new RegExp(`^(?:${JA_GRAMMAR})+`)
const JA_GRAMMAR_AFTER =
  /(?:から|まで|です|ます|ました|する|した|った|いた|もら|いただき|[がをはにでものへ])+$/

/** Pairs of characters from particles and endings would outnumber those of the thing itself. */
function withoutJapaneseGrammar(text: string): string {
  const rest = text
    .replace(/[\u3041-\u309f]+/g, kana => {
      const word = kana.replace(JA_GRAMMAR_BEFORE, '').replace(JA_GRAMMAR_AFTER, '')
      return word.length >= 3 ? ` ${word} ` : ' '
    })
    .replace(JA_STOP_WORDS, ' ')
  return tokenize(rest).length > 0 ? rest : text
}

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

/** What was promised, without who, when and the words that every promise has. */
export function promiseTerms(text: string, names: readonly string[]): string[] {
  const terms = tokenize(withoutJapaneseGrammar(text)).filter(
    token => token.length >= 2 && !PROMISE_STOP_WORDS.has(token) && !/^\d+(?:st|nd|rd|th)?$/.test(token),
  )
  return withoutNameTokens([...new Set(terms.map(stemOf))], nameTokenSet(names))
}

/** What a promise is about, without what is told of it: "the figures for the budget review" are no review. */
export const thingIn = (statement: string): string[] =>
  promiseTerms(
    statement
      .split(/ (?:for|of|from|on|about|after|before|at|in|with) /)[0]!
      .replace(JA_STOP_WORDS, '')
      .split(/の(?=.*[\p{Script=Han}\p{Script=Katakana}])/u)
      .at(-1)!,
    [],
  )

/** These don't count as terms, but tell what is to be done; "from", who does it. */
const VERB =
  /^(check|confirm|follow|remind|chase|ask|tell|mention|raise|agree|send|share|give|get|bring|take|put|set|make|prepare|provide|deliver|receive|from)s?$/
/** 払う and 受け取る have a single character, which is no term either. */
const JA_VERB =
  /送|(?<!\p{Script=Han})\p{Script=Han}(?=\p{Script=Hiragana})|\p{Script=Han}{2}(?=する|し)|(?<=[をて])もら/gu

/** 送付 is 送る, too. */
const verbsIn = (text: string) => [
  ...tokenize(text).flatMap(word => VERB.exec(word)?.[1] ?? []),
  // "sign the contract" isn't "send the signed contract"
  ...(/ will (\w+)/.exec(text)?.slice(1) ?? []),
  ...[JA_STOP_WORDS, JA_VERB].flatMap(verbs => text.match(verbs) ?? []).map(verb => verb[0]!),
]

/** Whether a task does something else with the thing, or only a part: "check the offer" doesn't send it. */
export function hasOtherVerb(task: string, promise: string): boolean {
  const [done, promised] = [verbsIn(task), verbsIn(promise)]
  const isPart = done.length > 0 && promised.some(verb => /^(?!from)[a-z]/.test(verb) && !done.includes(verb))
  // "will book" or "books"
  const words = tokenize(promise)
  return isPart || done.some(verb => !promised.includes(verb) && !words.includes(`${verb}s`))
}

/** Verbs that often stand for one another, without their endings. "The draft" and "das Schreiben" are none. */
const DEEDS = [
  [
    'sen[dt]|shar|giv|given|gave|hand|bring|brought|return|deliver|forward|submitt?|provid|e?mail',
    '(?:ver|zu|zurück|mit|weiter)?(?:zu|ge)?(?:schick|send|geb|gib|bring|brach|teil|leit|liefer)',
    '送|渡|共有|提出|配布',
  ],
  [
    'mak|made|prepar|writ|written|wrote|draft|creat|finish',
    '(?:vor|auf)?(?:zu|ge)?(?:bereit|schreib|schrieb|mach|erstell|verfass)',
    '作|準備|用意|書[くき]|仕上',
  ],
  [
    'check|review|read|proofread|confirm|look(?!\\w* (?:for|after)\\b)',
    '(?:über|durch)?(?:zu|ge)?(?:prüf|les|lies|schau)',
    '確認|読|見直',
  ],
].map(([english, german, japanese]) => {
  const latin = `(?<!(?:\\b(?:the|an?|his|her|their)|['’]s) .*)(?i:${english})(?:e?[sd]?|ing)|(?:${german})e?[nt]`
  return new RegExp(`(?<!\\p{L})(?:${latin})(?!\\p{L})|${japanese}`, 'gu')
})

/** Japanese ends with the verb. */
const deedIn = (statement: string) =>
  DEEDS.flatMap((verbs, deed) => [...statement.matchAll(verbs)].map(({ index }) => ({ deed, index })))
    .sort((a, b) => a.index - b.index)
    .at(JAPANESE.test(statement) ? -1 : 0)?.deed

/** A promise with its terms. */
type Told = readonly [statement: string, terms: readonly string[]]

const SAYS_NOTHING = nameTokenSet([LITTLE_WORDS])
const PARTICLE = /(?<= )(?:an|ab|auf|aus|ein|vor|mit|zu|zurück)(?=\.?$)/

/** The words of a promise without their endings: "pays" is "paying", "ruft … an" is "anrufen" and "anzurufen". */
function rootsOf([statement, terms]: Told): string[] {
  const roots = withoutNameTokens([...terms, ...(statement.match(JA_VERB) ?? [])], SAYS_NOTHING).map(term =>
    term
      .replace(/(?<=^(?:an|ab|auf|aus|ein|vor|mit))zu/, '')
      .replace(/(?<=...)(?:ing|e?s)$/, '')
      .replace(/([bdgmnpt])\1$/, '$1')
      .replace(/(?<=...)(?:e?[ntd]|i|y)$/, ''),
  )
  const particle = PARTICLE.exec(statement)?.[0]
  return particle ? [...roots, ...roots.map(root => particle + root)] : roots
}

/** Whether one promise does something else with the thing than the other: who checked the offer hasn't sent it. */
export function isOtherDeed(a: Told, b: Told): boolean {
  const [deed, other] = [deedIn(a[0]), deedIn(b[0])]
  if (deed !== undefined && other !== undefined) return deed !== other
  const [own, told] = [rootsOf(a), rootsOf(b)]
  return (
    (deed !== undefined || own.some(root => !told.includes(root))) &&
    (other !== undefined || told.some(root => !own.includes(root)))
  )
}

/** Whether both are about the same thing, whatever is done with it: "finish the report" and "send the report". */
export function nameSameThing(a: Told, b: Told): boolean {
  const [thing, other] = [a, b].map(([statement, terms]) =>
    thingIn(statement).findLast(term => terms.includes(term)),
  )
  const [all, others] = [a, b].map(([, terms]) => withoutNameTokens(terms, SAYS_NOTHING))
  return (
    thing !== undefined &&
    thing === other &&
    // the budget report is another one
    Math.abs(all!.length - others!.length) <= 1 &&
    (all!.every(term => others!.includes(term)) || others!.every(term => all!.includes(term)))
  )
}

/** Whether what both tell begins with the same thing; Japanese names it last. */
export function areAboutSameThing([a, terms]: Told, [b, others]: Told): boolean {
  const shared = [terms.filter(term => others.includes(term)), others.filter(term => terms.includes(term))]
  const [thing = '', other] = shared.map(each => each.at(JAPANESE.test(each.at(-1) ?? '') ? -1 : 0))
  return thing === other && thingIn(a).includes(thing) && thingIn(b).includes(thing)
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
