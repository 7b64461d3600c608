/** The second of three steps to an answer: what the question asks for, by lists of words. */
import { comingDays, DAY_MS } from '../../../../common/clock.ts'
import { parseTimePhrase, type TimeRange } from '../../../../common/questions/time-phrases.ts'
import { CJK } from '../../../../common/scripts.ts'
import { lightStem } from '../../../../common/search/full-text.ts'
import { tokenize } from '../../../../common/search/tokenize.ts'
import { escapeRegExp } from '../../../../common/values.ts'
import { telltaleWords } from '../../embeddings.ts'
import type { Contact, Prompt, Statement } from './prompt.ts'

export type Question = ReturnType<typeof readQuestion>

// The lists tell how people ask, never what about. They need no "current" for "What are my current tasks?": a word that no
// promise has only describes them.

const PROMISES =
  anyOf(`promise, commit, committed, commitment, owe, task, to-do, todo, actions, action item, action point, open item, next step,
  follow-up, follow up, I have to, I need to(?! know), I should(?! know), should I(?! know), must I, have to do, need to do, gotta, I(?:['’]?ve)? got to(?! (?:know|the)),
  supposed to, I(?:['’]?m| am)? meant to, on the hook, I agreed? to, I would do, I['’]?d do, my plate, my list, 約束, タスク, 宿題, やること, べき, しなければ`)
const PROMISED = /\b(?:promised?|owe[sd]?)\b|約束し/i
const DECISIONS = anyOf('decide, decision, agree, 決め, 決ま, 決定事項, 決定')

const LATE = anyOf('overdue, late, behind, 期限切れ, 期限を過ぎ, 遅れ')
const OPEN = anyOf(
  'open, left, still, yet, next, soon, due, pending, outstanding, unfinished, waiting (?:on|for) me, remain(?:ing)?, coming up, to do, doing, まだ, 次',
)
const DONE = anyOf('finish, completed, done, keep, kept, delivered, 完了した, 終わった, 終えた, 守った')
/** "What isn't done?" and "Have I finished all?" ask for the others. */
const NOT_DONE = anyOf(
  `not, never, (?:is|are|has|have|did)n['’]?t, should, need, have to, to be, ^(?:is|are|am|has|have)`,
)
/** For whom or when any task may be. */
const ANY_TASK = anyOf('work, list, client, customer, tomorrow, \\w+day(?!s)')
/** These ask when a promise was made, others when it is to be kept. */
const MADE = anyOf('did, promised, made, from, 約束し, 約束は')

const AMOUNT =
  anyOf(`how much, how many, how high, how big, how large, expensive, cost, price, pay, budget, fee,
  いくら, 価格, 料金, 費用, 金額, 予算`)
const HAS_AMOUNT =
  /\d{3}|[$€£¥]|\b(?:two|three|four|five|six|seven|eight|nine|ten|eleven|twelve|(?:twen|thir|for|fif|six|seven|eigh|nine)ty|hundred|thousand|million|dollars|euros|pounds|percent)\b|[\d万]円/i
const TIME = anyOf('when, what time, which day, date, deadline, いつ, 何時, 何日')
const HAS_TIME =
  /\d(?:st|nd|rd|th|:\d\d| ?[ap]m)\b|\b(?:\w+day|tomorrow|tonight|noon|week|month|january|february|march|april|may|june|july|august|september|october|november|december)\b|[日月年時]/i
const ABOUT_USER =
  /^(?:who am I|where do I work|what do I do|what .* about me|what(?:['’]s| is) my (?:job|role|company|name)|私は誰.*|私の(?:会社|仕事|役職|名前)は.*)\W*$/i
const SAID = anyOf(`say, said, tell, told, mention, think, thought, want, expect, explain, suggest, propose,
  言[いっ], 話し, 思っ`)

/** "Who is Ben?" and "Who works with Ben?" are about himself. */
const WHO = anyOf('who(?! (?:is|are|do|works)\\b), anybody, anyone')

const GENERAL =
  anyOf(`working, meet, met, see, saw, speak, spoke, made, show, remind, ^list, list of, else, anybody, anyone, somebody, someone,
  round to, happen, so far, exactly, miss, important, main, key(?!s), new, latest, update, summary, result, topic, point, item, mrs, prof,
  会議, 打ち合わせ, 教え, 一覧, 話題, 内容, 要約, 要点, 概要, 重要, 最後, 前回, 最近, 全部, 何, 誰, 他, (?<= )様`)

/** Asked for promises, decisions or a time, these say nothing. "The deposit is 900 euros altogether" does. */
const ALTOGETHER = anyOf('altogether, overall(?!s), in total, already, until')

const IN_QUESTIONS = [DECISIONS, LATE, OPEN, DONE, SAID, GENERAL]
const IN_PROMISES = [PROMISES, ...IN_QUESTIONS, NOT_DONE, ANY_TASK]

/** Whom an earlier question of the chat named, unless this one names them first. */
const THEY = anyOf('he, she(?!d\\b), they, him, her, his, them, their, 彼')
/** These go on from what was told before. */
const BACK = anyOf('else, it, these, those, 他に')
/** "What did he promise?" */
const THEY_PROMISE = /\b(?:he|she|they) (?:promis|owe|commit|agree)/i

/** What stands before a name, or in Japanese after it. */
const ABOUT = /\babout (?:the )?$|^さん?について/i
const WHOM = /\b(?:to|promised?|owes?|makes?|made|tell|told|gave|give) (?:the )?$|^(?:さん|様|氏)?[にへ]/i
const WITH = /\b(?:with|for|between) (?:the )?$|^(?:さん|様|氏)?と/i
/** "Tasks *for the boat*", "*Zoe*'s tasks" and 「*船*について」, but not "pending tasks". */
const POINTED_AT =
  /(?<=\b(?:about|for|with|to the|tasks? of)\s).*|(?<=\S )[A-Z][a-z]+|.*(?=について|(?<!まで)に)/g

/** `isForTasks`: of the user, whatever its words are. */
export function readQuestion(asked: string, prompt: Prompt, isForTasks = false) {
  // "I've finished the plan. What do I have to do? Thanks!"
  const sentences = asked
    .normalize('NFKC')
    .replace(/\b(?:hey|pls)\b ?|(?<=\b(?:what|when|where|who|how))s\b/gi, '')
    .trim()
    .split(/(?<=[。!?])\s*(?=\S)|(?<=\w{4}\.)(?<!Prof\.)\s+(?=\S)/)
  const questions = sentences.filter(each => each.endsWith('?'))
  const text = (questions.length > 0 ? questions : sentences).join(' ')
  const has = (...lists: RegExp[]) => lists.some(list => list.test(text))

  const time = parseTimePhrase(text, prompt.today)
  const phrase = time.matched ?? ''
  // "in May" names nobody
  const timeless = phrase ? text.replace(new RegExp(escapeRegExp(phrase), 'i'), ' ') : text
  const sort = has(AMOUNT) ? HAS_AMOUNT : has(TIME) ? HAS_TIME : null
  // "What is left?" asks for promises, "Which seats are left?" doesn't
  const isHowFar = has(LATE, OPEN) || (has(DONE) && (has(NOT_DONE) || (/\bI\b/.test(text) && !phrase)))
  const asksHowFar = isHowFar && !has(DECISIONS) && !sort
  const { rest, names, ...people } = peopleIn(timeless, prompt, isForTasks || has(PROMISES) || asksHowFar)
  const isForPromises =
    isForTasks || has(PROMISES) || (asksHowFar && names.length + wordsWithout(IN_PROMISES, rest).length === 0)
  const kind = isForPromises ? 'commitment' : has(DECISIONS) ? 'decision' : null
  const state = stateIn(text)

  // "What have I promised on Friday?"
  const looksBack = /\b(?:did|was|were|(?!promised)\w+ed|\w+day['’]s)\b|た/i
  const looksAhead = (time.mayBeNext || time.month) && !looksBack.test(text)
  // the memory knows when something was promised, not when it was done
  const isAnyDay = looksAhead || (isForPromises && (!has(MADE) || state === 'done')) || !time.range
  // on a Thursday "last Wednesday" is yesterday or a week before
  const isWeekday = /^last \w+day/.test(phrase)
  const other = isWeekday ? parseTimePhrase(phrase.replace('last', 'last week'), prompt.today) : time

  const general = [...(isForPromises ? IN_PROMISES : IN_QUESTIONS), ...(kind || phrase ? [ALTOGETHER] : [])]
  const all = looksAhead ? `${rest} ${phrase}` : rest
  // "What did the plumber promise?"
  const pointedAt = has(PROMISED) ? rest : isForPromises ? (rest.match(POINTED_AT) ?? []).join(' ') : ''
  const pointed = wordsWithout(general, pointedAt)
  const words = wordsWithout(general, all)
  const things = wordsWithout([...general, AMOUNT, TIME], all)
  const matter = [pointed, things].find(some => some.length > 0) ?? words
  return {
    text,
    kind,
    /** Of promises; "any" prefers what isn't done. */
    state,
    /** The days on which they are due. */
    due: /\bdue\b/i.test(text) ? dueDays(text, prompt.today) : null,
    /** Who said it (`by`), `to` whom, and who was on either side (`with`). */
    ...people,
    /** Whom an earlier question named, if what was promised to them comes first. */
    earlier: /promis|約束/i.test(text) ? people.earlier : [],
    /** "What did we decide with Jonas?" or "… with him?", but not what was decided at all. */
    isWithSomebody: people.with.length > 0 && (names.length > 0 || has(THEY)),
    asksWho: has(WHO),
    asksWhatWasSaid: has(SAID),
    asksWhatWasPromised: has(PROMISED),
    /** When it was said: as most people mean it, then as some do. None: at any time. */
    days: isAnyDay ? [] : [[time.meant!, other.meant!], [time.range!]],
    isLastMeeting: time.lastTime,
    /** The words that are left without names, days and general words; "Where is the key?" has nothing else. */
    matter: matter.length > 0 || kind || phrase || time.lastTime || names[0] ? matter : wordsIn(all),
    /** Also "budget" and "date", which tell too little unless nothing else fits. */
    words,
    isPointedAt: pointed.length > 0,
    /** "What have I got left to sort out?" */
    mayBeForTasks:
      /\b(?:I|im|me|my)\b/i.test(text) &&
      has(LATE, OPEN, DONE) &&
      !sort &&
      !/\babout\b/.test(text) &&
      names.length === 0,
    names,
    /** What an answer has in it. */
    sort,
    asksLastTime: /\blast\b|最後/i.test(text) && has(TIME),
    asksAboutUser: has(ABOUT_USER),
  } as const
}

function stateIn(text: string): Statement['state'] | 'any' {
  if (LATE.test(text)) return 'late'
  if (OPEN.test(text) || NOT_DONE.test(text)) return 'open'
  return DONE.test(text) ? 'done' : PROMISED.test(text) ? 'any' : 'open'
}

/** The next "Friday", or a week. */
function dueDays(text: string, today: string): TimeRange | null {
  const days = comingDays(today).split(', ')
  const named = days.find(day => new RegExp(`\\b${day.slice(0, 3)}\\w*day\\b`, 'i').test(text))
  const day = /today/i.test(text) ? today : (/tomorrow/i.test(text) ? days[0] : named)?.slice(4)
  return day ? { from: day, to: day } : weekIn(text, today)
}

/** "This week" or "next week", from Monday to Sunday, or the "next Tuesday" of the latter. */
export function weekIn(text: string, today: string): TimeRange | null {
  const [, which, name = ''] =
    /\b(this(?= week)|next) (week|(?:mon|tues|wednes|thurs|fri|satur|sun)day)\b/i.exec(text) ?? []
  if (!which || !today) return null
  const sunday = Date.parse(today) + ((7 - new Date(today).getUTCDay()) % 7) * DAY_MS
  const end = which.toLowerCase() === 'next' ? sunday + 7 * DAY_MS : sunday
  const place = ['mon', 'tue', 'wed', 'thu', 'fri', 'sat', 'sun'].indexOf(name.slice(0, 3).toLowerCase())
  const [first, last] = place < 0 ? [0, 6] : [place, place]
  const [from, to] = [first, last].map(nth => new Date(end - (6 - nth) * DAY_MS).toISOString().slice(0, 10))
  return { from, to }
}

const wordsWithout = (lists: RegExp[], text: string) =>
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
  for (const word of ['i', 'im', '私', '僕'])
    known.set(word, asksForPromises || SAID.test(text) ? [user] : [])
  for (const word of ['for me', 'assigned to me', 'with me', 'me', 'my', 'mine', '自分'])
    known.set(word, asksForPromises ? [user] : [])
  /** Whom earlier questions named. */
  const before: string[] = []
  let firstName = text.length
  for (const contact of [...named, ...others]) {
    const isNamed = named.includes(contact)
    const called = nameIn(text, contact, isNamed)?.toLowerCase()
    const people = [contact.names[0]!, ...contact.staff]
    if (called) known.set(called, [...(known.get(called) ?? []), ...people])
    else if (isNamed) before.push(...people)
    if (called) firstName = Math.min(firstName, text.toLowerCase().indexOf(called))
  }
  const namesNobody = firstName === text.length
  const earlier = namesNobody ? before : []
  if (namesNobody && THEY_PROMISE.test(text)) roles.by.push(...before)
  else if (THEY.test(text.slice(0, firstName)) || (namesNobody && (!asksForPromises || BACK.test(text))))
    roles.with.push(...before)
  let role: keyof typeof roles = 'by'
  const names = roles.by.flatMap(wordsIn)
  const places = wholeWords([...known.keys()].sort((a, b) => b.length - a.length).map(escapeRegExp), 'gi')
  const rest = text.replace(places, (name, at: number) => {
    const [before, after] = [text.slice(0, at), text.slice(at + name.length)]
    const isAt = (place: RegExp) => place.test(before) || place.test(after)
    if (isAt(ABOUT)) return name
    // "What did I promise my boss?"
    if (/^my$/i.test(name) && roles.by.length > 0) return ' '
    // "Ben and Clara" have the same, and "my Lumo tasks" are mine
    if (!/(?:\band|,|\bor) $/i.test(before))
      role = isAt(WHOM) ? 'to' : isAt(WITH) || roles.by.length > 0 ? 'with' : 'by'
    const people = known.get(name.toLowerCase()) ?? []
    if (!/\b(?:show|tell|give|make|remind) me$/i.test(before + name)) roles[role].push(...people)
    if (people.length > 0 && !people.includes(user)) names.push(...wordsIn(name))
    return ' '
  })
  // Japanese leaves out "I"
  if (CJK.test(text) && roles.to.length > 0 && roles.by.length === 0) roles.by.push(user)
  // "What happened to Ben?" is about him, whoever says it
  if (!asksForPromises && !SAID.test(text))
    return { by: [], to: [], with: Object.values(roles).flat(), names, earlier, rest }
  return { ...roles, names, earlier, rest }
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

/** Words and phrases, which may hold patterns, also with -s, -d and -ed. */
function anyOf(list: string): RegExp {
  return wholeWords(list.split(/,\s*/), 'i', '(?:s|e?d)?')
}

/** Japanese has no spaces between them. */
function wholeWords(words: string[], flags?: string, ending = ''): RegExp {
  const whole = words.map(word => (CJK.test(word) ? word : `(?<![\\w'’-])(?:${word})${ending}(?![\\w-])`))
  return new RegExp(whole.join('|'), flags)
}
