/** The second of three steps to an answer: what the question asks for, by lists of words. */
import type { TimeRange } from '../../../../common/memory/search.ts'
import { parseTimePhrase } from '../../../../common/questions/time-phrases.ts'
import { CJK } from '../../../../common/scripts.ts'
import { lightStem } from '../../../../common/search/full-text.ts'
import { tokenize } from '../../../../common/search/tokenize.ts'
import { escapeRegExp } from '../../../../common/values.ts'
import { telltaleWords } from '../../embeddings.ts'
import type { Contact, Prompt, Statement } from './prompt.ts'

export interface Question {
  kind: 'commitment' | 'decision' | null
  /** Of promises; "any" prefers what isn't done. */
  state: Statement['state'] | 'any'
  /** Who said it, to whom, and who was on either side. */
  by: string[]
  to: string[]
  with: string[]
  /** When it was said: as most people mean it, then as some do. None: at any time. */
  days: TimeRange[]
  isLastMeeting: boolean
  /** The words that are left without names, days and general words. */
  matter: string[]
  /** What an answer has in it. */
  sort: RegExp | null
  asksLastTime: boolean
  asksAboutUser: boolean
}

const PROMISES = anyOf(`promises?, promised, commitments?, owes?, owed, tasks, to-?dos?, overdue, due(?! to),
  (?:have|need|got) to do(?! with), should I do, have I (?:finished|completed), 約束, タスク, やること`)
/** Not "tasks", which are to be done. */
const PROMISED = anyOf('promised?, 約束し')
const DECISIONS = anyOf('decided?, decisions?, agreed?, 決め, 決ま, 決定')

const LATE = anyOf('overdue, late, 期限切れ, 期限を過ぎ, 遅れ')
const DONE = anyOf('finished, completed, done, kept, delivered, 完了した, 終わった, 終えた, 守った')
/** "Which tasks should have been finished?" and "Have I finished all?" ask for the others. */
const NOT_DONE = anyOf('should, not, left, still, nobody, never, open, unfinished, ^have, ^has, 未完了')

/** These ask when a promise was made, unless the others ask when it is to be kept. */
const MADE = anyOf('did, promised, made, 約束し, 約束は')
const DUE = anyOf('to do, due, by, until, まで')
const DUE_DAYS = anyOf('tomorrow, (?:mon|tues|wednes|thurs|fri|satur|sun)day, 明日')

const AMOUNT = anyOf(
  'how much, how many, costs?, prices?, pay, budget, fees?, いくら, 価格, 料金, 費用, 金額, 予算',
)
const HAS_AMOUNT = /\d{3}|[$€£¥]|\b(?:hundred|thousand|million|dollars|euros|pounds|percent)\b|[\d万]円/i
const TIME = anyOf('when, what time, which day, date, deadline, いつ, 何時, 何日')
const HAS_TIME =
  /\d(?:st|nd|rd|th|:\d\d| ?[ap]m)\b|\b(?:\w+day|tomorrow|tonight|noon|week|month|january|february|march|april|may|june|july|august|september|october|november|december)\b|[日月年時]/i
const LAST = anyOf('last, 最後')
const ABOUT_USER =
  /^(?:who am I|where do I work|what do I do|what(?:['’]s| is) my (?:job|role|company|name)|私は誰.*|私の(?:会社|仕事|役職|名前)は.*)\W*$/i

const GENERAL =
  anyOf(`task, working, meet, met, see, saw, open, show, made?, make, lists?, happen(?:s|ed)?, across,
  summary, overview, recap, catch, miss(?:ed)?, news, updates?, highlights?, topics?, key, main, points?, team, group,
  会議, 教え, 一覧, 話し, 話題, 出来事, 内容, 最後, 言[いっ], 何, 誰`)

/** What stands before a name, or in Japanese after it. */
const ABOUT = /\babout $|^さん?について/i
const WHOM = /\b(?:to|promised?|owes?|makes?|made|tell|told|gave|give) $|^(?:さん|様|氏)?[にへ]/i
const WITH = /\b(?:with|for|between) $|^(?:さん|様|氏)?と/i

export function readQuestion(asked: string, prompt: Prompt): Question {
  // "I've finished the plan. What do I have to do?"
  const sentences = asked.normalize('NFKC').split(/(?<=[。!?])\s*(?=\S)|(?<=\w{4}\.)\s+(?=\S)/)
  const text = sentences.at(-1)!.trim()
  const kind = PROMISES.test(text) ? 'commitment' : DECISIONS.test(text) ? 'decision' : null

  const time = parseTimePhrase(text, prompt.today)
  const phrase = time.matched ?? ''
  // "What have I promised on Friday?"
  const looksBack = kind === 'commitment' ? /\bdid\b|た/i : /\b(?:did|was|were|\w+ed)\b|た/i
  const looksAhead = (time.mayBeNext || time.month) && !looksBack.test(text)
  const asksWhenDue = kind === 'commitment' && (!MADE.test(text) || DUE.test(text))

  // "in May" names nobody
  const { rest, ...people } = peopleIn(text.replace(new RegExp(escapeRegExp(phrase), 'i'), ' '), prompt)
  const general = [PROMISES, DECISIONS, LATE, DONE, NOT_DONE, GENERAL]
  if (kind === 'commitment') general.push(DUE_DAYS)
  const wordsWithout = (lists: RegExp[]) => {
    const all = looksAhead ? `${rest} ${phrase}` : rest
    return wordsIn(lists.reduce((left, list) => left.replace(new RegExp(list, 'gi'), ' '), all))
  }
  const matter = wordsWithout([...general, AMOUNT, TIME])
  const isNarrow = kind || phrase || time.lastTime || Object.values(people).flat().length > 0
  return {
    kind,
    state: stateIn(text),
    ...people,
    days: looksAhead || asksWhenDue ? [] : [time.meant, time.range].filter(range => range !== null),
    isLastMeeting: time.lastTime,
    // "What is our budget?" and "Where is the key?" have nothing else
    matter: [...new Set(matter.length > 0 ? matter : wordsWithout(isNarrow ? general : []))],
    sort: AMOUNT.test(text) ? HAS_AMOUNT : TIME.test(text) ? HAS_TIME : null,
    asksLastTime: LAST.test(text) && TIME.test(text),
    asksAboutUser: ABOUT_USER.test(text),
  }
}

function stateIn(text: string): Question['state'] {
  if (LATE.test(text)) return 'late'
  if (NOT_DONE.test(text)) return 'open'
  return DONE.test(text) ? 'done' : PROMISED.test(text) ? 'any' : 'open'
}

/** The stems of the words that tell something. */
export const wordsIn = (text: string) =>
  tokenize(text)
    .filter(word => telltaleWords(word).length > 0 && !/^[ぁ-ん]+$/.test(word))
    .map(word => lightStem(word).slice(0, 6))

/** Who is named, in which role, and the question without them. */
function peopleIn(text: string, { user, named, others }: Prompt) {
  const roles = { by: [] as string[], to: [] as string[], with: [] as string[] }
  const known = new Map<string, string[]>()
  const asksForOwn = PROMISES.test(text) || /\bI (?:say|said|tell|told)\b/i.test(text)
  for (const word of ['i', 'me', 'my', 'mine', '私', '自分', '僕']) known.set(word, asksForOwn ? [user] : [])
  for (const contact of [...named, ...others]) {
    const isNamed = named.includes(contact)
    const called = nameIn(text, contact, isNamed)?.toLowerCase()
    const people = [contact.names[0]!, ...contact.staff]
    if (called) known.set(called, [...(known.get(called) ?? []), ...people])
    else if (isNamed) roles.with.push(...people)
  }
  let role: keyof typeof roles = 'by'
  const names = [...known.keys()].sort((a, b) => b.length - a.length)
  const rest = text.replace(new RegExp(wholeWords(names.map(escapeRegExp)), 'gi'), (name, at: number) => {
    const [before, after] = [text.slice(0, at), text.slice(at + name.length)]
    const isAt = (place: RegExp) => place.test(before) || place.test(after)
    if (isAt(ABOUT)) return name
    // "Ben and Clara" have the same
    if (!/(?:\band|,|\bor) $/.test(before)) role = isAt(WHOM) ? 'to' : isAt(WITH) ? 'with' : 'by'
    if (!/\b(?:show|tell|give|remind) me$/i.test(before + name))
      roles[role].push(...(known.get(name.toLowerCase()) ?? []))
    return ' '
  })
  // Japanese leaves out "I"
  if (CJK.test(text) && roles.to.length > 0 && roles.by.length === 0) roles.by.push(user)
  return { ...roles, rest }
}

/** How the question calls somebody: "Ben Ito" is Ben, and 佐藤健 is 佐藤さん. */
function nameIn(text: string, { names }: Contact, isNamed: boolean): string | undefined {
  const words = names.flatMap(name => (CJK.test(name) ? [name.slice(0, 2), name[0]!] : name.split(/[ ,]+/)))
  if (isNamed)
    return [...names, ...words.sort((a, b) => b.length - a.length)].find(part => isIn(text, part, 'i'))
  // "Will we …" names nobody
  return [names[0]!, words[0]!].find(part => part.length > 1 && isIn(text.slice(1), part))
}

const isIn = (text: string, name: string, flags?: string) =>
  wholeWords([escapeRegExp(name)], flags).test(text)

/** Words and phrases, which may hold patterns. */
function anyOf(list: string): RegExp {
  return wholeWords(list.split(/,\s*/), 'i')
}

/** Japanese has no spaces between them. */
function wholeWords(words: string[], flags?: string): RegExp {
  const whole = words.map(word => (CJK.test(word) ? word : `(?<![\\w'’-])(?:${word})(?![\\w-])`))
  return new RegExp(whole.join('|'), flags)
}
