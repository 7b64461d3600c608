/** The last of three steps to an answer: the statements that fit the question. */
import type { TimeRange } from '../../../../common/memory/search.ts'
import { dateInRange } from '../../../../common/questions/time-phrases.ts'
import type { ReplyForm } from '../../reply-forms.ts'
import { withoutEnd } from '../../spoken-lines.ts'
import { inLanguageOf } from '../../stand-in-notice.ts'
import { statedOps } from '../contacts.ts'
import { introductionOps } from '../introduction.ts'
import { detailsAskedFor } from './details.ts'
import { type Prompt, readPrompt, type Statement } from './prompt.ts'
import { type Question, readQuestion, weekIn, wordsIn } from './question.ts'

const MOST_FITTING = 5
const MOST_MEETINGS = 12
/** Of the best one's score. */
const LEAST_SCORE = 0.6
const I_WILL = /\bI(?:['’]ll| will)\b/

/** Lists or quotes what fits, with the keys. What the user states about somebody is recorded. */
export const homeAnswer: ReplyForm = {
  name: 'homeAnswer',
  asks: ({ system }) => system.startsWith('You are Tavrine Home'),
  isProse: () => true,
  reply: ({ system, user }) => {
    const introduction = introductionOps(user)
    const ops = introduction.length > 0 ? introduction : statedOps(user)
    if (ops.length > 0)
      return `${inLanguageOf(user, 'Understood.', '承知しました。')}\n\n\`\`\`vault-ops\n${JSON.stringify(ops)}\n\`\`\``
    const prompt = readPrompt(system)
    const question = readQuestion(user, prompt)
    const found = fitting(question, prompt)
    // nobody said what the user still has "on the hook", so the question only describes tasks
    const isForTasks = found.length === 0 && question.mayBeForTasks
    const fits = isForTasks ? fitting(readQuestion(user, prompt, true), prompt) : found
    const known = recorded(question, prompt)
    const lines = known ?? fits.map(each => lineOf(each, prompt.today))
    if (
      !known &&
      question.kind === 'decision' &&
      isOfSomeMeetings(question) &&
      fits.length > 0 &&
      !fits.some(isDecision)
    )
      lines.unshift(
        inLanguageOf(
          user,
          'No clear decision was found, but this was said:',
          'はっきりとした決定は見つかりませんでしたが、次の話がありました。',
        ),
      )
    return (
      lines.join('\n') ||
      inLanguageOf(
        user,
        'Nothing in the searched meetings covers that.',
        '検索した会議には、それについての発言がありません。',
      )
    )
  },
}

/** What no meeting has to tell: who the user is, when they last met somebody, and what the contacts' cards hold. */
function recorded({ text, matter, asksLastTime, asksAboutUser }: Question, prompt: Prompt) {
  const { named, profile } = prompt
  const met = asksLastTime && matter.length === 0 ? named.filter(({ lastMet }) => lastMet) : []
  if (met.length > 0) return met.map(({ names, lastMet }) => `- ${names[0]}: ${lastMet}`)
  const details = asksAboutUser ? profile : detailsAskedFor(text, prompt)
  return asksAboutUser || details.length > 0 ? details.map(line => `- ${line}`) : null
}

/** `isPart`: other parts of the meetings may tell more. */
export function fitting(question: Question, { statements, isSure }: Prompt, isPart = false): Statement[] {
  const { kind, matter, names, days, isLastMeeting, asksWhatWasSaid } = question
  if (kind === 'commitment') return promisesFor(question, statements)
  const isOfTime = days.length > 0 || isLastMeeting
  const isAboutSomebody = names.length > 0 && !isOfTime && !kind && !asksWhatWasSaid
  if (matter.length > 0 || isAboutSomebody) {
    const decided = kind === 'decision' ? closest(question, statements.filter(isDecision)) : []
    // "Who will call Ben?"
    const others = statements.filter(({ speaker }) => !question.with.includes(speaker))
    const theirs = isAboutSomebody && question.asksWho && matter.length === 0 ? closest(question, others) : []
    const found = [decided, theirs, closest(question, statements)].find(some => some.length > 0) ?? []
    // that nobody said "takeaways" doesn't matter if the search found the meetings of that time
    if (found.length > 0 || !(isAboutSomebody || (isSure && isOfTime))) return found
  }
  // "Thank you!"
  if (!kind && !isSure && !isOfTime && names.length === 0) return []
  const asked = ofPeopleAndDays(question, statements)
  if (kind !== 'decision') return ofEachMeeting(asked, isOfTime, false)
  const decided = distinct(asked.filter(isDecision))
  // hardly anybody says "we decided", so of a day, or with somebody, whatever was said is quoted
  return decided.length > 0 || isPart || !isOfSomeMeetings(question)
    ? decided
    : ofEachMeeting(asked, isOfTime, true)
}

const isOfSomeMeetings = ({ days, isLastMeeting, isWithSomebody, matter }: Question) =>
  days.length > 0 || isLastMeeting || (isWithSomebody && matter.length === 0)

const isIn = (day: string, ranges: TimeRange[]) => ranges.some(range => dateInRange(day, range))

const isDecision = ({ kind }: Statement) => kind === 'decision'

function promisesFor(question: Question, statements: Statement[]): Statement[] {
  const promises = statements.filter(({ kind }) => kind === 'commitment')
  // the memory tells them better than their quotes, and what became of them
  const remembered = promises.filter(({ isQuote }) => !isQuote)
  const all = remembered.length > 0 ? remembered : promises
  const asked = ofPeopleAndDays(question, all).filter(
    ({ due, text, day }) => !question.due || isIn(due || (weekIn(text, day)?.to ?? ''), [question.due]),
  )
  const isWanted = ({ state }: Statement) =>
    question.state === 'late' || question.state === 'done' ? state === question.state : state !== 'done'
  // "What did I promise Ben?" may be about what is done by now
  const wanted = [asked.filter(isWanted), ...(question.state === 'any' ? [asked] : [])]
  const isKnown = question.matter.length > 0 && closest(question, asked).length > 0
  // not every promise is remembered
  const quotes = statements.filter(({ isQuote, text }) => isQuote && I_WILL.test(text))
  const quoted = isKnown ? [] : closest(question, ofPeopleAndDays(question, quotes))
  if (isKnown || (!question.isPointedAt && (quoted.length === 0 || question.matter.length === 0))) {
    // a word that none has only describes them: "pending"
    const lists = wanted.map(some => (isKnown ? closest(question, some) : theirsFirst(question, some)))
    return lists.find(some => some.length > 0) ?? (question.state === 'any' ? quoted : [])
  }
  return quoted.length > 0 || question.asksWhatWasPromised ? quoted : closest(question, statements)
}

/** After a question about Laura, "What did I promise?" begins with what was promised to her. */
function theirsFirst(question: Question, promises: Statement[]): Statement[] {
  const theirs = ofPeopleAndDays({ ...question, with: question.earlier }, promises)
  return [...new Set([...theirs, ...promises])]
}

function ofPeopleAndDays(
  { by, to, with: either, days, isLastMeeting }: Question,
  statements: Statement[],
): Statement[] {
  const asked = statements.filter(
    ({ speaker, to: listeners }) =>
      (by.length === 0 || by.includes(speaker)) &&
      (to.length === 0 || (!to.includes(speaker) && listeners.some(name => to.includes(name)))) &&
      (either.length === 0 || [speaker, ...listeners].some(name => either.includes(name))),
  )
  const during = days.map(ranges => asked.filter(({ day }) => !day || isIn(day, ranges)))
  const newest = asked
    .map(({ day }) => day)
    .sort()
    .at(-1)
  if (isLastMeeting) during.push(asked.filter(({ day }) => day === newest))
  return during.length > 0 ? (during.find(found => found.length > 0) ?? []) : asked
}

/** One line of each: what was decided there, else the first that names something. A single meeting has several. */
function ofEachMeeting(statements: Statement[], isOfTime: boolean, isInDetail: boolean): Statement[] {
  const quotes = distinct(statements.filter(({ isQuote }) => isQuote))
  const meetings = [...Map.groupBy(quotes, ({ day, passage }) => `${day} ${passage?.title}`).values()]
  const most = isOfTime || isInDetail ? MOST_MEETINGS : MOST_FITTING
  const lines = isInDetail ? Math.ceil(most / meetings.length) : meetings.length === 1 ? MOST_FITTING : 1
  return meetings
    .flatMap(said => {
      const telling = said.filter(({ text }) => wordsIn(text).length > 1)
      const best = [...new Set([...said.filter(isDecision), ...telling, ...said])].slice(0, lines)
      return said.filter(each => best.includes(each))
    })
    .sort((a, b) => Number(isDecision(b)) - Number(isDecision(a)))
    .slice(0, most)
}

/** What shares most words with the question, best first. A word counts less the more statements hold it. */
function closest(question: Question, statements: Statement[]): Statement[] {
  const { matter, names, days, sort, with: either } = question
  const quoted = question.asksWhatWasSaid ? question.by : []
  const all = distinct(statements)
  const words = all.map(({ speaker, answers, text }) => new Set(wordsIn(`${speaker} ${answers} ${text}`)))
  // "The price list" isn't about a price
  const isTold = all.some(({ text }, i) => sort?.test(text) && matter.every(word => words[i]!.has(word)))
  const isMatter = isTold || !sort || question.isPointedAt || question.words.length === 0
  const asked = matter.length === 0 ? names : isMatter ? matter : question.words
  // whoever is asked about answers what others say: "The tyres are dearer." "And a tenth of them had cracks."
  const nearby = new Map(
    all.map(({ passage }) => [
      passage,
      wordsIn(`${passage?.title} ${quoted.length > 0 ? passage?.text : ''}`),
    ]),
  )
  const titles = new Map(all.map(({ passage }) => [passage, wordsIn(`${passage?.title}`)]))
  /** What a meeting's title says holds for all its lines. */
  const linesWith = (word: string) =>
    all.filter(({ passage }, i) => words[i]!.has(word) || titles.get(passage)!.includes(word))
  const rarity = new Map(
    [...asked, ...names].map(word => [word, Math.log(1 + all.length / linesWith(word).length)]),
  )
  const scored = all.map((statement, place) => {
    const { speaker, text, day, passage } = statement
    const weigh = (some: string[]) =>
      some.reduce((sum, word) => sum + (words[place]!.has(word) ? rarity.get(word)! : 0), 0)
    const isNear = (word: string) => !words[place]!.has(word) && nearby.get(passage)!.includes(word)
    const near = asked.filter(isNear)
    // a title tells more than any line that is near
    const shared = weigh(asked) + near.length / (quoted.length > 0 ? 2 : 1)
    const fits = [
      quoted.includes(speaker),
      isIn(day, days.flat()),
      sort?.test(text),
      either.includes(speaker) || weigh(names) > 0,
    ].filter(Boolean).length
    // what something else costs is no answer
    const isAbout = matter.length === 0 || matter.some(word => words[place]!.has(word) || isNear(word))
    const worth = isAbout ? shared && (shared + weigh(names) / 3) * 2 ** fits : 0
    return { statement, worth, score: worth * (1 - (0.3 * place) / all.length) }
  })
  const found = scored.filter(({ score }) => score > 0)
  const theirs = found.filter(({ statement }) => quoted.includes(statement.speaker))
  const best = (theirs.length > 0 ? theirs : found).sort((a, b) => b.score - a.score)
  return (
    best
      .filter(({ score }) => score >= LEAST_SCORE * best[0]!.score)
      .slice(0, MOST_FITTING)
      // of what tells the same, the newest comes first
      .sort((a, b) => b.worth - a.worth || b.statement.day.localeCompare(a.statement.day))
      .map(({ statement }) => statement)
  )
}

/** What the memory and a passage tell alike is quoted. */
function distinct(statements: Statement[]): Statement[] {
  const quotes = statements.filter(({ isQuote }) => isQuote)
  const quoted = new Set(quotes.flatMap(({ sentences }) => sentences.map(withoutEnd)))
  const told = statements.filter(({ isQuote, text }) => isQuote || !quoted.has(withoutEnd(text)))
  return [...Map.groupBy(told, ({ answers, text }) => answers + text).values()].map(([first]) => first!)
}

export function lineOf({ text, speaker, isQuote, due, state, passage }: Statement, today: string): string {
  const said = isQuote ? `${speaker}: "${text}"` : text.startsWith(speaker) ? text : `${speaker}: ${text}`
  // "I'll call him today" has no date in the memory, which never calls it late
  const isDue = state === 'late' || (due.length > 7 && due < today) ? 'was due' : 'due'
  const until =
    due && state !== 'done'
      ? inLanguageOf(text, ` (${isDue} ${dayIn('en-GB', due)})`, `（期限：${dayIn('ja', due)}）`)
      : ''
  return `- ${said}${until}${passage?.key ? ` [${passage.key}]` : ''}`
}

/** "1 January", or of a month alone "January". */
const dayIn = (language: string, date: string) =>
  new Date(date).toLocaleDateString(language, {
    month: 'long',
    day: date.length > 7 ? 'numeric' : undefined,
    timeZone: 'UTC',
  })
