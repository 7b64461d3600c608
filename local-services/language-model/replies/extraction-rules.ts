/*
 * Turns one spoken or written sentence into the entries of an extraction reply by matching
 * patterns, in English and partly in Japanese. findEntries tries employment, then promises, then
 * plain statements, and stops at the first that doesn't return null; a project or an introduced
 * person is added on top. Promises are worded as somebody else would tell them, with a due date
 * counted from the sentence's day. Chases and deliveries are linked to open promises by the words
 * they share. Nothing is kept between calls.
 */
import { DAY_MS, weekdayOf } from '../../../common/clock.ts'
import { wordsOf } from '../embeddings.ts'
import { isDecision, promised } from '../promises.ts'
import { isQuestion, withoutEnd } from '../spoken-lines.ts'

export interface Sentence {
  line: number
  text: string
  /** Word for word. */
  said: string
  /** Who says it, as a reply refers to them, and their name for statements. */
  speaker: string
  name: string
  /**
   * Null if it isn't clear who is addressed; a promise then has no counterparty, and "you" becomes
   * "them".
   */
  listener: string | null
  listenerName: string | null
  /** Whom "he" and "she" mean in a note. */
  about?: string | null
  day: string
  openPromises: Array<{ key: string; text: string }>
}

export interface Entry {
  list: 'items' | 'relations' | 'people' | 'projects' | 'completions' | 'reminders'
  fields: Record<string, unknown>
}

const NAME = String.raw`\p{Lu}[\p{L}\d&'-]*(?: \p{Lu}[\p{L}\d&'-]*){0,3}`
const JOB = new RegExp(
  `(?<who>${NAME})(?:['’]m| am| is) (?:now )?(?:the|an?) (?<role>[\\p{L} ]{2,40}?) at (?<org>${NAME})`,
  'u',
)
const EMPLOYER = new RegExp(
  `(?<who>${NAME}) (?:now )?works? (?:at|for) (?<org>${NAME})(?: as (?:the |an? )?(?<role>[\\p{L} ]{2,40}))?`,
  'u',
)
const INTRODUCTION = new RegExp(`(?:[Mm]y name is|[Pp]lease meet) (${NAME})`, 'u')
/**
 * The first group keeps the word, as in "Project Aurora"; the second takes just "Aurora" from "the
 * Aurora project".
 */
const PROJECT = new RegExp(`\\b(Project ${NAME})|\\bthe (${NAME}) project\\b`, 'u')
const DELIVERY =
  /\bI(?: have|['’]ve)?(?: just| already)? (?:sent|shared|finished|delivered)\b|(?:送り|共有し|提出し|完了し)ました/i
const CHASE = /\bstill waiting\b|\bhaven['’]t (?:received|got|seen)\b|まだ届いて/i
const PLAIN_KINDS: Array<[kind: string, pattern: RegExp]> = [
  ['price', /[$¥€]\s?\d|\d\s?(?:dollars|euros|yen|万?円)/i],
  ['objection', /\b(?:I['’]m|I am) (?:worried|concerned)\b|\bmy concern\b|懸念/i],
  ['preference', /\b(?:I|we)(?:['’]d| would)?(?: really| all)? prefer\b|\bprefers\b/i],
]
const PREFERS = new RegExp(`(?<!['’])\\b(${NAME}) prefers\\b`, 'u')
/** Sentences may begin with one. */
const NO_NAME =
  /^(?:And|But|So|Because|Also|Then|Today|Now|Here|Usually|He|She|It|Who|Everybody|Everyone|Nobody)\b ?/
/**
 * Sunday comes first so that an index equals what getUTCDay returns.
 */
const WEEKDAYS = [
  ['sunday', '日曜'],
  ['monday', '月曜'],
  ['tuesday', '火曜'],
  ['wednesday', '水曜'],
  ['thursday', '木曜'],
  ['friday', '金曜'],
  ['saturday', '土曜'],
] as const

export function findEntries(sentence: Sentence): Entry[] {
  const { text, said, line } = sentence
  const [, named, described] = PROJECT.exec(text) ?? []
  const project = named ?? described ?? null
  const person = INTRODUCTION.exec(text)?.[1]
  // Only null passes the sentence on, so a job isn't read again as a plain statement. Each of the
  // three returns a fresh array, which the next lines may extend.
  const entries = employment(sentence) ?? promises(sentence) ?? plainStatement(sentence)
  if (project) entries.push({ list: 'projects', fields: { name: project } })
  if (person) entries.push({ list: 'people', fields: { name: person } })
  const evidence = [{ u: line, quote: said.slice(0, 200) }]
  return entries.map(({ list, fields }) => ({
    list,
    fields: { ...fields, project, confidence: 0.8, evidence },
  }))
}

function employment({ text, speaker, name, about }: Sentence): Entry[] | null {
  const { who, role, org } = (JOB.exec(text) ?? EMPLOYER.exec(text))?.groups ?? {}
  if (!who || !org || /^(?:It|This|That|There|We|They|You)$/.test(who)) return null
  // The name pattern takes along a capitalised word before it, as in "And I", so only the end is
  // compared.
  const own = /\bI$/.test(who)
  // "He" and "She" need `about`; without it the sentence is left to the later rules.
  const subject = own ? speaker : /^(?:He|She)$/.test(who) ? about : who
  if (!subject) return null
  const entries: Entry[] = [{ list: 'relations', fields: { from: subject, to: org, type: 'works_at', role } }]
  if (role) {
    // The subject may be "self", so the sentence uses the name instead: "Dana is CFO at Norvale".
    const statement = `${own ? name : subject} is ${role} at ${org}`
    entries.push({
      list: 'items',
      fields: { kind: 'fact', subject, predicate: 'role', object: role, statement },
    })
  }
  return entries
}

function promises(sentence: Sentence): Entry[] | null {
  const { text, speaker, name, listener, listenerName } = sentence
  const statement = withoutEnd(text)
  // A chase counts only if it fits an open promise; else the sentence may still be a delivery or a
  // new promise. A delivery is kept even when its commitment is null.
  const missed = CHASE.test(text) && promiseMeant(sentence)
  if (missed) return [{ list: 'reminders', fields: { statement, commitment: missed } }]
  if (DELIVERY.test(text)) {
    return [
      { list: 'completions', fields: { statement, owner: speaker, commitment: promiseMeant(sentence) } },
    ]
  }
  const deeds = promised(text)
  if (deeds.length === 0) return null
  // With the deed "send you my notes", said by Dana to Peter, the statement is "Dana will send
  // Peter their notes".
  return deeds.map(deed => ({
    list: 'items',
    fields: {
      kind: 'commitment',
      subject: speaker,
      owner: speaker,
      counterparty: listener,
      predicate: 'deliverable',
      statement:
        deed === statement
          ? deed
          : `${name} will ${reported(lasting(deed, sentence.day), name, listenerName)}`,
      // "on Monday" may stand before it, unless it belongs to another of several
      due: dueDate({ ...sentence, text: deed }) ?? (deeds.length > 1 ? null : dueDate(sentence)),
    },
  }))
}

/** "Tomorrow" would be another day whenever it is read. */
function lasting(deed: string, day: string): string {
  // An unreadable day gives NaN, which is falsy, and the deed stays as it is.
  const next = Date.parse(day) + DAY_MS
  return next ? deed.replace(/\btomorrow\b/g, weekdayOf(new Date(next).toISOString().slice(0, 10))) : deed
}

/** As somebody else tells it: "send you my notes" becomes "send Peter their notes". */
function reported(deed: string, speaker: string, listener: string | null): string {
  const words: Record<string, string> = {
    you: listener ?? 'them',
    your: listener ? `${listener}’s` : 'their',
    me: speaker,
    my: 'their',
  }
  // One pass over the text, so an inserted name isn't replaced in turn. The lookahead leaves
  // "you'll" alone.
  return deed.replace(/\b(?:you|your|me|my)\b(?!['’])/gi, word => words[word.toLowerCase()]!)
}

function plainStatement({ text, speaker, about }: Sentence): Entry[] {
  // A decision goes before the patterns. In a note about somebody, what matches nothing becomes a
  // fact.
  const kind = isDecision(text)
    ? 'decision'
    : (PLAIN_KINDS.find(([, pattern]) => pattern.test(text))?.[0] ?? (about ? 'fact' : null))
  if (!kind || isQuestion(text)) return []
  // "And Peter prefers" leaves "Peter"; "He prefers" leaves an empty name, and the speaker becomes
  // the subject.
  const named = !about && PREFERS.exec(text)?.[1]?.replace(NO_NAME, '')
  const subject = named || (about && !/^(?:I|We)\b/.test(text) ? about : speaker)
  return [{ list: 'items', fields: { kind, subject, predicate: kind, statement: withoutEnd(text) } }]
}

/**
 * Gives the key of the best fitting open promise, or null. Two shared words are the least, so a
 * single common word links nothing.
 */
function promiseMeant({ text, openPromises }: Sentence): string | null {
  const said = new Set(wordsOf(text))
  const promises = openPromises.map(({ key, text }) => ({
    key,
    shared: [...new Set(wordsOf(text))].filter(word => said.has(word)),
  }))
  // whose it is, many promises to one person tell alike
  const rarity = (word: string) => 1 / promises.filter(({ shared }) => shared.includes(word)).length
  // A word counts 1 divided by the number of promises that share it. "Peter" in three and "offer"
  // in one make 1/3 + 1 = 1.33, while "Peter" and "send", both in three, make 0.67.
  const fit = ({ shared }: { shared: string[] }) => shared.reduce((sum, word) => sum + rarity(word), 0)
  return promises.sort((a, b) => fit(b) - fit(a)).find(({ shared }) => shared.length >= 2)?.key ?? null
}

/** Only a day that is named alone: which one "next Wednesday" is, speakers themselves disagree on. */
function dueDate({ text, day }: Sentence): string | null {
  const date = new Date(day)
  const hasDeadline = /\b(?:by|until|before) \w+[nsir]day\b/i.test(text)
  // In "meet Tom on Monday and send it by Friday", findIndex would stop at Monday, which is
  // earlier in the list, so days with "on" are removed once there is a deadline.
  const told = hasDeadline ? text.replace(/\bon \w+day\b/gi, '') : text
  const weekday = WEEKDAYS.findIndex(([en, ja]) =>
    new RegExp(`\\b(?:by|on|until|before) ${en}\\b(?! (?:after|in|next|week))|(?<![週の])${ja}`, 'i').test(
      told,
    ),
  )
  const isTomorrow = /(?<!after )\btomorrow\b|明日/i.test(text)
  // A weekday lies 1 to 7 days ahead: from Wednesday (3), Friday (5) gives (5 - 3 + 6) % 7 + 1 =
  // 2, and Wednesday itself gives 7. So 0 is free to mean that no day was named.
  const days = weekday >= 0 ? ((weekday - date.getUTCDay() + 6) % 7) + 1 : Number(isTomorrow)
  return days ? new Date(date.getTime() + days * DAY_MS).toISOString().slice(0, 10) : null
}
