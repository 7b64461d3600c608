/** The second of three steps to an answer: what the question asks for, by lists of words. */
import { comingDays } from '../../../../common/clock.ts'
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
  /** The day on which they are due. */
  due: string
  /** Who said it, to whom, and who was on either side. */
  by: string[]
  to: string[]
  with: string[]
  asksWho: boolean
  asksWhatWasSaid: boolean
  /** When it was said: as most people mean it, then as some do. None: at any time. */
  days: TimeRange[]
  isLastMeeting: boolean
  /** The words that are left without names, days and general words; apart from them "price" and the like, and names. */
  matter: string[]
  /** "About the boat", not "pending". */
  isPointedAt: boolean
  asksForPromised: boolean
  sortWords: string[]
  names: string[]
  /** What an answer has in it. */
  sort: RegExp | null
  asksLastTime: boolean
  asksAboutUser: boolean
}

/** What asks for promises. */
const PROMISES =
  anyOf(`promises?, promised, commit(?:ted)?, commitments?, owes?, owed, (?:tasks?|to[- ]?do['’]?s?)(?: lists?)?,  actions?, next steps?,
  (?:action|open) (?:items?|points?), follow-ups?, I (?:have|need|got|ought) to, gotta, should I, must I, supposed to,
  約束, タスク, 宿題, やること, やるべき, すべき, しなければ, すればいい`)
/** Not "tasks", which are to be done. */
const PROMISED = anyOf('promised?, owes?, owed, 約束し')
const DECISIONS = anyOf('decided?, decisions?, agreed?, 決め, 決ま, 決定事項, 決定')

/** How far something is. They ask for promises if the question has no matter: "What is left?" */
const LATE = anyOf('overdue, late, 期限切れ, 期限を過ぎ, 遅れ')
const OPEN = anyOf(
  `open, left, next, still, pending, outstanding, unfinished, remain(?:s|ing)?, due, not, never, nobody, (?:have|has|is|are|did)n['’]?t,
  needs?, should, to (?:be|do|finish), ^have, ^has, 未完了, 残っ, 残り, まだ, 次`,
)
const DONE = anyOf(
  'finish(?:ed)?, completed, done, kept, keep, delivered, 完了した, 終わった, 終えた, 守った',
)

/** These ask when a promise was made, unless the others ask when it is to be kept. */
const MADE = anyOf('did, promised, made, from, 約束し, 約束は')
const DUE = anyOf('to do, due, by, until, まで')
const DUE_DAY = anyOf('today, tomorrow, (?:mon|tues|wednes|thurs|fri|satur|sun)day, 今日, 明日')

const AMOUNT =
  anyOf(`how much, how many, how (?:high|big|large), expensive, costs?, prices?, pay, budget, fees?,
  いくら, 価格, 料金, 費用, 金額, 予算`)
const HAS_AMOUNT =
  /\d{3}|[$€£¥]|\b(?:two|three|four|five|six|seven|eight|nine|ten|eleven|twelve|(?:twen|thir|for|fif|six|seven|eigh|nine)ty|hundred|thousand|million|dollars|euros|pounds|percent)\b|[\d万]円/i
const TIME = anyOf('when, what time, which day, date, deadline, いつ, 何時, 何日')
const HAS_TIME =
  /\d(?:st|nd|rd|th|:\d\d| ?[ap]m)\b|\b(?:\w+day|tomorrow|tonight|noon|week|month|january|february|march|april|may|june|july|august|september|october|november|december)\b|[日月年時]/i
const LAST = anyOf('last, 最後')
const ABOUT_USER =
  /^(?:who am I|where do I work|what do I do|what .* about me|what(?:['’]s| is) my (?:job|role|company|name)|私は誰.*|私の(?:会社|仕事|役職|名前)は.*)\W*$/i
const SAID =
  anyOf(`says?, said, tells?, told, mention(?:ed)?, think, thought, want(?:s|ed)?, expect(?:s|ed)?, explain(?:ed)?, suggest(?:ed)?,
  propose[sd]?, 言[いっ], 話し, 思っ`)

/** "Who is Ben?" and "Who works with Ben?" are about himself. */
const WHO = anyOf('who(?! (?:is|are|do|works)\\b), anybody, anyone')

/** How a question asks, whatever it is about. */
const GENERAL =
  anyOf(`working, meet, met, see, saw, speak, spoke, show, remind, brief, made?, make, ^list, (?:you|please) list, list of, else,
  happen(?:s|ed)?, across, so far, catch, miss(?:ed)?, (?:any|some|every)(?:body|one|thing), anything new, is new, important, urgent, main, key, latest,
  summary, overview, recap, news, updates?, highlights?, takeaways?, outcomes?, results?, topics?, points?,
  会議, 打ち合わせ, 教え, 一覧, 話題, 出来事, 内容, 要約, 要点, 概要, 重要, 大事, 最後, 前回, 最近, 何, 誰, 他`)

/** What stands before a name, or in Japanese after it. */
const ABOUT = /\babout (?:the )?$|^さん?について/i
const WHOM = /\b(?:to|promised?|owes?|makes?|made|tell|told|gave|give) (?:the )?$|^(?:さん|様|氏)?[にへ]/i
const WITH = /\b(?:with|for|between) (?:the )?$|^(?:さん|様|氏)?と/i
/** What follows these is the matter: "promised to paint the boat". Japanese says it before them. */
const POINTED_AT = /\b(?:about|for|with|promised?|owes?)\b(.*)|(.*)(?:について|(?<!まで)に)/i

const GENERALS = [PROMISES, DECISIONS, LATE, DONE, OPEN, SAID, GENERAL]

export function readQuestion(asked: string, prompt: Prompt): Question {
  // "I've finished the plan. What do I have to do? Thanks!"
  const sentences = asked
    .normalize('NFKC')
    .trim()
    .split(/(?<=[。!?])\s*(?=\S)|(?<=\w{4}\.)\s+(?=\S)/)
  const questions = sentences.filter(each => each.endsWith('?'))
  const text = (questions.length > 0 ? questions : sentences)
    .join(' ')
    .replace(/\b(what|who|where|when|how)s\b/gi, "$1's")
  const time = parseTimePhrase(text, prompt.today)
  const phrase = time.matched ?? ''
  const sort = AMOUNT.test(text) ? HAS_AMOUNT : TIME.test(text) ? HAS_TIME : null
  // "in May" names nobody
  const timeless = text.replace(new RegExp(escapeRegExp(phrase), 'i'), phrase && ' ')
  const asksHowFar = [LATE, OPEN, DONE].some(list => list.test(text)) && !sort
  const kind = PROMISES.test(text)
    ? 'commitment'
    : DECISIONS.test(text)
      ? 'decision'
      : asksHowFar && wordsWithout(peopleIn(timeless, prompt, true).rest, ...GENERALS, DUE_DAY).length === 0
        ? 'commitment'
        : null

  // "What have I promised on Friday?"
  const looksBack = kind === 'commitment' ? /\bdid\b|た/i : /\b(?:did|was|were|\w+ed)\b|た/i
  const looksAhead = (time.mayBeNext || time.month) && !looksBack.test(text)
  const asksWhenDue = kind === 'commitment' && (!MADE.test(text) || DUE.test(text))

  const { rest, names, ...people } = peopleIn(timeless, prompt, kind === 'commitment')
  const all = looksAhead ? `${rest} ${phrase}` : rest
  const general = kind === 'commitment' ? [...GENERALS, DUE_DAY] : GENERALS
  const pointedAt =
    kind === 'commitment' ? wordsWithout(POINTED_AT.exec(rest)?.slice(1).join('') ?? '', ...general) : []
  const matter = pointedAt.length > 0 ? pointedAt : wordsWithout(all, ...general, AMOUNT, TIME)
  const sortWords = wordsWithout(all, ...general).filter(word => !matter.includes(word))
  const isGeneral = kind || phrase || time.lastTime || names.length > 0
  return {
    kind,
    state: stateIn(text),
    due: /\bdue\b/i.test(text) ? comingDay(DUE_DAY.exec(text)?.[0], prompt.today) : '',
    ...people,
    asksWho: WHO.test(text),
    asksWhatWasSaid: SAID.test(text),
    days: looksAhead || asksWhenDue ? [] : [time.meant, time.range].filter(range => range !== null),
    isLastMeeting: time.lastTime,
    // "Where is the key?" has nothing else
    matter: matter.length + sortWords.length > 0 || isGeneral ? matter : wordsIn(all),
    isPointedAt: pointedAt.length > 0,
    asksForPromised: PROMISED.test(text),
    sortWords,
    names,
    sort,
    asksLastTime: LAST.test(text) && TIME.test(text),
    asksAboutUser: ABOUT_USER.test(text),
  }
}

function stateIn(text: string): Question['state'] {
  if (LATE.test(text)) return 'late'
  if (OPEN.test(text)) return 'open'
  return DONE.test(text) ? 'done' : PROMISED.test(text) ? 'any' : 'open'
}

/** The next "Friday" as a date. */
function comingDay(name = '', today: string): string {
  if (/today/i.test(name)) return today
  const weekday = /tomorrow/i.test(name) ? '' : name.slice(0, 3)
  return (name && new RegExp(`${weekday}\\S* ([\\d-]+)`, 'i').exec(comingDays(today))?.[1]) || ''
}

const wordsWithout = (text: string, ...lists: RegExp[]) =>
  wordsIn(lists.reduce((left, list) => left.replace(new RegExp(list, 'gi'), ' '), text))

/** The stems of the words that tell something, each once. */
export function wordsIn(text: string): string[] {
  const words = tokenize(text).filter(word => telltaleWords(word).length > 0 && !/^[ぁ-ん]+$/.test(word))
  return [...new Set(words.map(word => lightStem(word).slice(0, 6)))]
}

/** Who is named, in which role, and the question without them. */
function peopleIn(text: string, { user, named, others }: Prompt, asksForPromises: boolean) {
  const roles = { by: [] as string[], to: [] as string[], with: [] as string[] }
  const known = new Map<string, string[]>()
  for (const word of ['i', '私', '僕']) known.set(word, asksForPromises || SAID.test(text) ? [user] : [])
  for (const word of ['for me', 'me', 'my', 'mine', '自分']) known.set(word, asksForPromises ? [user] : [])
  for (const contact of [...named, ...others]) {
    const isNamed = named.includes(contact)
    const called = nameIn(text, contact, isNamed)?.toLowerCase()
    const people = [contact.names[0]!, ...contact.staff]
    if (called) known.set(called, [...(known.get(called) ?? []), ...people])
    else if (isNamed) roles.with.push(...people)
  }
  let role: keyof typeof roles = 'by'
  const names: string[] = []
  const places = wholeWords([...known.keys()].sort((a, b) => b.length - a.length).map(escapeRegExp), 'gi')
  const rest = text.replace(places, (name, at: number) => {
    const [before, after] = [text.slice(0, at), text.slice(at + name.length)]
    const isAt = (place: RegExp) => place.test(before) || place.test(after)
    if (isAt(ABOUT)) return name
    // "Ben and Clara" have the same, and "my Lumo tasks" are mine
    if (!/(?:\band|,|\bor) $/i.test(before))
      role = isAt(WHOM) ? 'to' : isAt(WITH) || roles.by.length > 0 ? 'with' : 'by'
    const people = known.get(name.toLowerCase()) ?? []
    if (!/\b(?:show|tell|give|remind) me$/i.test(before + name)) roles[role].push(...people)
    if (people.length > 0 && !people.includes(user)) names.push(...wordsIn(name))
    return ' '
  })
  // Japanese leaves out "I"
  if (CJK.test(text) && roles.to.length > 0 && roles.by.length === 0) roles.by.push(user)
  // "What happened to Ben?" is about him, whoever says it
  if (!asksForPromises && !SAID.test(text))
    return { by: [], to: [], with: Object.values(roles).flat(), names, rest }
  return { ...roles, names, rest }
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
