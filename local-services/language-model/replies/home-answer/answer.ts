/** The last of three steps to an answer: the statements that fit the question. */
import { dateInRange } from '../../../../common/questions/time-phrases.ts'
import type { ReplyForm } from '../../reply-forms.ts'
import { withoutEnd } from '../../spoken-lines.ts'
import { inLanguageOf } from '../../stand-in-notice.ts'
import { statedOps } from '../contacts.ts'
import { introductionOps } from '../introduction.ts'
import { type Prompt, readPrompt, type Statement } from './prompt.ts'
import { type Question, readQuestion, wordsIn } from './question.ts'

const MOST_FITTING = 5
const MOST_MEETINGS = 12
/** Of the best one's score. */
const LEAST_SCORE = 0.6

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
    const lines = recorded(question, prompt) ?? fitting(question, prompt.statements).map(lineOf)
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

/** What no meeting has to tell: who the user is, and when they last met somebody. */
function recorded(question: Question, { named, profile }: Prompt): string[] | null {
  const { matter, asksLastTime, asksAboutUser } = question
  const met = asksLastTime && matter.length === 0 ? named.filter(({ lastMet }) => lastMet) : []
  if (met.length > 0) return met.map(({ names, lastMet }) => `- ${names[0]}: ${lastMet}`)
  return asksAboutUser && profile.length > 0 ? profile.map(line => `- ${line}`) : null
}

export function fitting(question: Question, statements: Statement[]): Statement[] {
  const { kind, matter } = question
  if (kind === 'commitment') return promisesFor(question, statements)
  if (matter.length > 0) return closest(question, statements)
  const asked = ofPeopleAndDays(question, statements)
  if (kind === 'decision') return distinct(asked.filter(isDecision))
  return oneOfEachMeeting(asked).slice(0, question.days.length > 0 ? MOST_MEETINGS : MOST_FITTING)
}

const isDecision = ({ kind }: Statement) => kind === 'decision'

function promisesFor(question: Question, statements: Statement[]): Statement[] {
  const promises = statements.filter(({ kind }) => kind === 'commitment')
  // the memory tells them better than their quotes, and what became of them
  const remembered = promises.filter(({ isQuote }) => !isQuote)
  const asked = ofPeopleAndDays(question, remembered.length > 0 ? remembered : promises)
  const pending = asked.filter(each => each.state !== 'done')
  // "What did I promise Ben?" may be about what is done by now
  const wanted = {
    any: [pending, asked],
    open: [pending],
    late: [asked.filter(each => each.state === 'late')],
    done: [asked.filter(each => each.state === 'done')],
  }[question.state]
  const found = question.matter.length > 0 ? wanted.map(promises => closest(question, promises)) : wanted
  return found.find(promises => promises.length > 0) ?? []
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
  const during = days.map(range => asked.filter(({ day }) => !day || dateInRange(day, range)))
  const newest = asked
    .map(({ day }) => day)
    .sort()
    .at(-1)
  if (isLastMeeting) during.push(asked.filter(({ day }) => day === newest))
  return during.length > 0 ? (during.find(found => found.length > 0) ?? []) : asked
}

/** What was decided there, else the first that names something. */
function oneOfEachMeeting(statements: Statement[]): Statement[] {
  const quotes = statements.filter(({ isQuote }) => isQuote)
  return [...Map.groupBy(quotes, ({ day, passage }) => `${day} ${passage?.title}`).values()]
    .map(said => said.find(isDecision) ?? said.find(({ text }) => wordsIn(text).length > 1) ?? said[0]!)
    .sort((a, b) => Number(isDecision(b)) - Number(isDecision(a)))
}

/** Those that share most words with the question. A word counts less the more of them hold it. */
function closest({ matter, by, days, kind, sort }: Question, statements: Statement[]): Statement[] {
  const all = distinct(statements)
  // whoever is asked about answers what others say: "The tyres are dearer." "And a tenth of them had cracks."
  const around = new Map(
    all.map(({ passage }) => [passage, wordsIn(`${passage?.title} ${by.length > 0 ? passage?.text : ''}`)]),
  )
  const candidates = all.map(statement => {
    const said = wordsIn(`${statement.speaker} ${statement.text}`)
    return { statement, shared: matter.filter(word => said.includes(word)) }
  })
  const holders = Map.groupBy(
    candidates.flatMap(({ shared }) => shared),
    word => word,
  )
  const scored = candidates
    .map(({ statement, shared }, place) => {
      const { speaker, text, day, passage } = statement
      const nearby = matter.filter(word => !shared.includes(word) && around.get(passage)!.includes(word))
      const rarities = shared.map(word => Math.log(1 + all.length / holders.get(word)!.length))
      const words = rarities.reduce(
        (sum, rarity) => sum + rarity,
        kind === 'commitment' ? 0 : nearby.length / 2,
      )
      const fits = [
        by.includes(speaker),
        days.some(range => dateInRange(day, range)),
        sort?.test(text),
        kind && statement.kind === kind,
      ].filter(Boolean).length
      return { statement, score: words * 2 ** fits * (1 - (0.3 * place) / all.length) }
    })
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score)
  const theirs = scored.filter(({ statement }) => by.includes(statement.speaker))
  const best = theirs.length > 0 ? theirs : scored
  return best
    .filter(({ score }) => score >= LEAST_SCORE * best[0]!.score)
    .slice(0, MOST_FITTING)
    .map(({ statement }) => statement)
}

/** The memory and a passage may tell the same. */
const distinct = (statements: Statement[]) =>
  [...Map.groupBy(statements, ({ text }) => withoutEnd(text)).values()].map(([first]) => first!)

function lineOf({ text, speaker, isQuote, passage }: Statement): string {
  const said = isQuote ? `${speaker}: "${text}"` : text.startsWith(speaker) ? text : `${speaker}: ${text}`
  return `- ${said}${passage?.key ? ` [${passage.key}]` : ''}`
}
