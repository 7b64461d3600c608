/** The first of three steps to an answer: what the prompt holds, in one shape. */
import { withoutBoxes } from '../../../../common/notes/note-text.ts'
import { CJK } from '../../../../common/scripts.ts'
import { escapeRegExp } from '../../../../common/values.ts'
import { telltaleWords } from '../../embeddings.ts'
import { isDecision, promised } from '../../promises.ts'
import {
  isQuestion,
  isWhole,
  type SpokenLine,
  sentencesIn,
  spokenLines,
  withoutEnd,
} from '../../spoken-lines.ts'

const MOST_QUOTED = 120

export interface Prompt {
  today: string
  user: string
  /** "Role: Designer" */
  profile: string[]
  /** Whom the question names, as the application found. */
  named: Contact[]
  /** Everybody else. */
  others: Contact[]
  cards: Card[]
  statements: Statement[]
  /** The search is sure that the passages answer the question. */
  isSure: boolean
}

export interface Contact {
  /** The full one first. */
  names: string[]
  staff: string[]
  lastMet: string
}

/** What is recorded of a contact. */
export interface Card {
  names: string[]
  job: string
  /** Each with its key, as in "phone: 0123". */
  details: string[][]
}

/** What somebody said, as the memory tells it or word for word. */
export interface Statement {
  text: string
  /** As the memory keeps them, without "Okay" and "um". */
  sentences: string[]
  /** Who said it, and owes it if it is a promise. */
  speaker: string
  /** Whom it was said to. */
  to: string[]
  day: string
  kind: string
  state: 'open' | 'late' | 'done'
  /** When it is due. */
  due: string
  isQuote: boolean
  /** The question right before it. */
  answers: string
  passage: Passage | undefined
}

interface Passage {
  /** Empty where the prompt has whole transcripts instead. */
  key: string
  day: string
  title: string
  speakers: string[]
  text: string
}

export function readPrompt(prompt: string): Prompt {
  const profile = section(prompt, 'ABOUT THE USER').match(/^\w+: .+$/gm) ?? []
  const [, user = 'The user'] =
    /^Name: (.+)/.exec(profile[0] ?? '') ?? /(?:\| |, |\] )([^|,\]\n]+) \(the user\)/.exec(prompt) ?? []
  const nameOf = (name: string) =>
    /^(?:You|あなた|The user)$/.test(name) ? user : name.replace(/ \(the user\)$/, '')

  const passages = passagesIn(prompt, nameOf)

  // a project is no person, but what the question is about
  const linesIn = (title: string) => section(prompt, title).match(/^- (?![^:;]+ \(project[:)]).+$/gm) ?? []
  const contactsIn = (title: string) => linesIn(title).map(contactOf)
  const named = contactsIn('PEOPLE NAMED')
  const unlisted = new Set([
    ...(/^KNOWN NAMES: (.*)/m.exec(prompt)?.[1]?.split(', ') ?? []),
    ...passages.flatMap(({ speakers }) => speakers),
  ])
  for (const name of [user, ...named.map(({ names }) => names[0]!)]) unlisted.delete(name)
  const others = [
    ...contactsIn('OTHER CONTACTS'),
    ...[...unlisted].map(name => ({ names: [name], staff: [], lastMet: '' })),
  ]

  const known = [...new Set([...named, ...others].flatMap(({ names, staff }) => [names[0]!, ...staff]))]
  const items = itemsIn(section(prompt, 'MEMORY ITEMS'), passages, nameOf, known)
  const outdated = new Set(items.filter(({ isOver }) => isOver).map(({ text }) => text))
  const quotes = passages.flatMap(passage => quotesIn(passage, nameOf, outdated))
  return {
    today: /TODAY(?: IS|:) \w+, ([\d-]+)/.exec(prompt)?.[1] ?? new Date().toISOString(),
    user,
    profile,
    named,
    others,
    cards: [
      ...linesIn('PEOPLE NAMED').map(line => cardOf(line, true)),
      ...linesIn('OTHER CONTACTS').map(line => cardOf(line, false)),
    ],
    isSure: !/^Status: (?!matches found)/m.test(prompt),
    statements: [
      ...items.filter(({ isOver }) => !isOver),
      // nobody answers a question with one
      ...quotes.filter(({ text }) => !isQuestion(text)),
    ],
  }
}

const section = (prompt: string, title: string) =>
  new RegExp(`^=== ${title}.*\\n([\\s\\S]*?)(?=^=== |$(?![\\s\\S]))`, 'm').exec(prompt)?.[1] ?? ''

/** "- Ben Ito: Lumo; last met 2026-12-28; also called Benny" and "- Lumo; Ben Ito (works at Lumo)" */
function contactOf(line: string): Contact {
  const [, name = ''] = /^- (.+?)(?: \([^)]*\))?(?=[:;]|$)/.exec(line) ?? []
  return {
    names: [name, ...(/ also called ([^;]+)/.exec(line)?.[1]?.split(', ') ?? [])],
    staff: Array.from(line.matchAll(/[:;] ([^:;(]+) \(works at /g), ([, name = '']) => name),
    lastMet: /; last met ([\d-]+)/.exec(line)?.[1] ?? '',
  }
}

/** "- Ben Ito: CFO at Lumo; last met 2026-12-28; role: CFO; org: Lumo; phone: 0123"; others have no job before it. */
function cardOf(line: string, isNamed: boolean): Card {
  const [first = '', ...rest] = line.replace(/(?<=[:;] )note: .*/, '').split('; ')
  const told = first.replace(/^- .+?(?: \([^)]*\))?(?:: |$)/, '')
  const details = (isNamed ? rest : [told, ...rest]).flatMap(each => {
    const [, key, value] = /^([^:]+): (.+)/.exec(each) ?? []
    return key && value ? [[key, value]] : []
  })
  const job = details.flatMap(([key, value]) => (/^(?:role|org)$/.test(key!) ? value! : []))
  // the text before the details also tells of a newer job that waits for review
  return { names: contactOf(line).names, job: isNamed ? told : job.join(', '), details }
}

/** "[S1] 2026-12-28 (Monday) | Roof | 00:00 | Ada (the user), Ben Ito", and what was said; or whole meetings. */
function passagesIn(prompt: string, nameOf: (name: string) => string): Passage[] {
  const passages = prompt.matchAll(
    /(?:^\[[SN]\d+\] (.*)\n)?<data kind="(?:transcript|note)" id="([^"]*)">\n([\s\S]*?)\n<\/data>/gm,
  )
  const meetings = section(prompt, 'MEETINGS IN FULL').matchAll(
    /^### (.*)()\n([\s\S]*?)(?=^### |$(?![\s\S]))/gm,
  )
  return Array.from([...passages, ...meetings], ([, header = '', key = '', text = '']) => {
    const [day = '', title = '', , speakers = ''] = header.split(' | ')
    return { key, day: day.slice(0, 10), title, speakers: speakers.split(', ').map(nameOf), text }
  })
}

/** "[I1] Ben Ito: Ben Ito will call (2026-12-28) [commitment, fact, inferred, open, to Ada] said in [S1]" */
function itemsIn(block: string, passages: Passage[], nameOf: (name: string) => string, known: string[]) {
  const items = block.matchAll(
    /^\[I\d+\] ([^:]+): (.+?)(?: \(([\d-]+)\))? \[(\w+)([^\]]*)\](?: said in \[(S\d+))?/gm,
  )
  return Array.from(items, ([, owner = '', text = '', day = '', kind = '', traits = '', key]) => {
    const passage = passages.find(each => each.key === key)
    const speaker = nameOf(owner)
    const [, to] = /, to (?!be replaced)([^,]+)/.exec(traits) ?? []
    const present = (passage?.speakers ?? []).filter(name => name !== speaker)
    const called = namesIn(text, known, present).filter(name => name !== speaker)
    const meant = called.filter(name => present.includes(name))
    const heard = to ? [nameOf(to)] : meant.length > 0 ? meant : present
    return {
      text,
      sentences: [text],
      speaker,
      // whoever heard it, and those whom it is for: "send Clara the invoice"
      to: [...heard, ...called.filter(name => !present.includes(name))],
      day: day || passage?.day || '',
      kind,
      state: stateIn(traits),
      // not "the notes from today's workshop"
      due: /, due ([\d-]+)/.exec(traits)?.[1] ?? (/(?<!from )\btoday\b(?!['’]s)/i.test(text) ? day : ''),
      isQuote: false,
      answers: '',
      passage,
      isOver: /, (?:wrong according to the user|superseded|cancelled)\b/.test(traits),
    }
  })
}

/** Whom a text calls by the whole name, or by the first one if only one of them has it or was `present`. */
function namesIn(text: string, known: string[], present: string[]): string[] {
  const whole = known.filter(name => text.includes(name))
  const rest = whole.reduce((left, name) => left.replaceAll(name, ' '), text)
  const short = (name: string) => (CJK.test(name) ? name.slice(0, 2) : name.split(' ')[0]!)
  const called = known.filter(name => {
    const first = escapeRegExp(short(name))
    const isCalled = CJK.test(name) ? `${first}(?:さん|様|氏)` : `(?<![\\p{L}'’-])${first}(?![\\p{L}-])`
    return new RegExp(isCalled, 'u').test(rest)
  })
  const isOnly = (name: string) => called.filter(other => short(other) === short(name)).length === 1
  return [...whole, ...called.filter(name => isOnly(name) || present.includes(name))]
}

function stateIn(traits: string): Statement['state'] {
  if (/, (?:done|delivered)\b/.test(traits)) return 'done'
  return /, overdue\b/.test(traits) ? 'late' : 'open'
}

function quotesIn(passage: Passage, nameOf: (name: string) => string, outdated: Set<string>): Statement[] {
  return linesOf(passage).flatMap((written, i, lines) => {
    const line = { ...written, text: withoutBoxes(written.text) }
    const before = lines[i - 1]?.text ?? ''
    // not what the user has corrected
    const said = sentencesIn([line]).map(({ text }) => text)
    return inOneGo(said.filter(text => !outdated.has(withoutEnd(text)))).map(({ text, sentences }) => ({
      text,
      sentences,
      speaker: nameOf(line.speaker),
      to: passage.speakers,
      day: passage.day,
      kind: kindOf(sentences),
      // a ticked task of a note
      state: written.text.startsWith('[x] ') ? 'done' : 'open',
      due: '',
      isQuote: true,
      answers: isQuestion(before) ? before : '',
      passage,
    }))
  })
}

/** "No balloons then. They end up in the fields." A long speech is quoted by the sentence. */
function inOneGo(said: string[]): Pick<Statement, 'text' | 'sentences'>[] {
  // not "Mm-hmm."
  const isTelling = (text: string) => telltaleWords(text.replace(/\b[hmu]+\b/gi, '')).length > 0
  const sentences = said.slice(said.findIndex(isTelling))
  const text = sentences.join(CJK.test(sentences[0] ?? '') ? '' : ' ')
  const isShort = text.length <= MOST_QUOTED && !isQuestion(text)
  const quotes = isShort
    ? [{ text, sentences }]
    : sentences
        .filter(each => text.length <= MOST_QUOTED || isWhole(each))
        .map(each => ({ text: each, sentences: [each] }))
  return quotes.filter(quote => isTelling(quote.text))
}

function kindOf(sentences: string[]): string {
  if (sentences.some(isDecision)) return 'decision'
  return sentences.some(each => promised(each).length > 0) ? 'commitment' : ''
}

function linesOf({ key, text }: Passage): SpokenLine[] {
  if (key.startsWith('N')) return text.split('\n').map(text => ({ number: 0, speaker: 'Your note', text }))
  if (key) return spokenLines(text)
  const lines = text.matchAll(/^(?:\[[\d:]+\] )?([^:#\n]{1,80}): (.+)$/gm)
  return Array.from(lines, ([, speaker = '', text = '']) => ({ number: 0, speaker, text }))
}
