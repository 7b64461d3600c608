import { DAY_MS } from '../../../common/clock.ts'
import type { TimeRange } from '../../../common/memory/search.ts'
import { dateInRange, parseTimePhrase } from '../../../common/questions/time-phrases.ts'
import type { ReplyForm } from '../reply-forms.ts'
import { isQuestion, tellingSentences, withoutEnd } from '../spoken-lines.ts'
import { inLanguageOf } from '../stand-in-notice.ts'
import { bestMatches, type Quote, quotesIn } from './best-quotes.ts'
import { statedOps } from './contacts.ts'
import { introductionOps } from './introduction.ts'

const MOST_ITEMS = 5
const OWN_PROMISES =
  /\b(?:to-?dos?|(?:have|need|got) to do(?! with| about)|tasks?|promise[ds]?|owe|overdue)\b/i
/** One's own: not "who promised?", nor what is done. Others are mostly about one matter or person. */
const JAPANESE_PROMISES =
  /^(?!.*誰が)(?=.*(?:私|自分)).*(?:(?<!(?:完了し|終え|終わっ|守っ)た)(?:約束|タスク(?!管理|フォース))|やること)/s
/** "What did I promise Tom last week?", and nothing more: in other questions, promises are to be kept then. */
const ASKS_WHEN_MADE =
  /^[Ww]h(?:at|ich)(?: promises)? (?:did|ha(?:ve|s|d)) \S+(?: \p{Lu}\S*)? (?:promised?|ma[dk]e)(?: (?:to )?\p{Lu}\S*)*(?: (?:any\w+|him|her|them|you|us))?(?: (?:in|on|since|during|the))* $/u
/** Whole questions only: "Which tasks have I finished, and what is left?" asks for open ones, too. */
const KEPT_PROMISES =
  /^(?:what|which)(?: (?:of (?:my|our|the) )?(?:tasks|promises|to-?dos))? (?:are|have (?:I|we|been)|had I|has (?!nobody)\S+)(?: already)? (?:kept|finished|completed)(?: (?:this|last) \w+| today| so far)?\W*$/i

/** Quotes the best of what it was given, with the keys. What the user states about somebody is recorded. */
export const homeAnswer: ReplyForm = {
  name: 'homeAnswer',
  asks: ({ system }) => system.startsWith('You are Tavrine Home'),
  isProse: () => true,
  reply: ({ system, user }) => {
    const introduction = introductionOps(user)
    const ops = introduction.length > 0 ? introduction : statedOps(user)
    if (ops.length > 0)
      return `${inLanguageOf(user, 'Understood.', '承知しました。')}\n\n\`\`\`vault-ops\n${JSON.stringify(ops)}\n\`\`\``
    const wanted = KEPT_PROMISES.test(user) ? 'done' : undefined
    const asksPromises = wanted === 'done' || OWN_PROMISES.test(user) || JAPANESE_PROMISES.test(user)
    const remembered = rememberedItems(system)
    const asksDeeds = asksPromises || /\b(?:have|need|got) to do about\b/i.test(user)
    const period = asksPromises && !wanted ? daysOfPromise(user, system) : null
    const days = passageDays(system)
    const isAskedDay = (day = '') => !day || dateInRange(day, period)
    const known = remembered.filter(
      ({ isOver, end, day, saidIn }) =>
        !isOver &&
        !(asksDeeds && end !== wanted) &&
        [day, ...saidIn.map(key => days.get(key))].some(isAskedDay),
    )
    const fitting = bestMatches(known, user, MOST_ITEMS)
    const over = new Set(remembered.filter(({ isOver }) => isOver).map(({ text }) => text))
    // nobody answers a question with one, or with what the user has corrected
    const quotes = [...quotesIn(system), ...wholeTranscripts(system)].filter(
      ({ text, key }) => !isQuestion(text) && !over.has(withoutEnd(text)) && isAskedDay(days.get(key)),
    )
    const best = bestMatches(quotes, user, fitting.length > 0 ? 1 : 3)
    // a question in general words, such as "What happened this week?", fits all that was found for it
    const isSure = !/^Status: (?!matches found)/m.test(system)
    const isGeneral = !asksPromises && fitting.length === 0 && best.length === 0 && isSure
    const listed = known.filter(({ kind, owner }) =>
      asksPromises
        ? kind === 'commitment' && isAskedAbout(owner, user, system)
        : isGeneral && kind !== 'commitment',
    )
    const all = [...new Set([...bestMatches(listed, user, listed.length), ...listed])]
    const items = all.length > 0 ? all.slice(0, asksPromises ? all.length : MOST_ITEMS) : fitting
    const lines = [
      ...items.map(({ text, saidIn: [key] }) => `- ${text}${key ? ` [${key}]` : ''}`),
      ...(isGeneral && items.length === 0 ? firstOfEach(quotes).slice(0, MOST_ITEMS) : best).map(
        ({ speaker, text, key }) => `- ${speaker}: "${text}"${key && ` [${key}]`}`,
      ),
    ]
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

/** When the promises were made that a question asks for. Null if it tells nothing, or when they are due. */
function daysOfPromise(question: string, system: string): TimeRange | null {
  const { meant, matched, mayBeNext, month } = parseTimePhrase(
    question,
    /^TODAY IS \w+, ([\d-]+)/m.exec(system)?.[1] ?? '',
  )
  const asked = question.normalize('NFKC')
  const at = matched ? asked.toLowerCase().indexOf(matched) : -1
  const isAll = /^\W*$/.test(asked.slice(at + (matched?.length ?? 0)))
  // "What have I promised on Friday?" looks ahead
  const isAhead = (mayBeNext || month) && !/ did /.test(asked)
  if (!meant?.from || !isAll || isAhead || !ASKS_WHEN_MADE.test(asked.slice(0, at))) return null
  if (!/^last \w+day$/.test(matched ?? '')) return meant
  // people mean this week's or the one before
  return { ...meant, from: new Date(Date.parse(meant.from) - 7 * DAY_MS).toISOString().slice(0, 10) }
}

/** Whose promises a question means: the user's, those of the people it names, else everybody's. */
function isAskedAbout(owner: string, question: string, system: string): boolean {
  if (
    /\b(?:am|do|did|ha(?:ve|d)|must|should|what) I\b|\bmy (?:\w+ )?(?:to-?do|task|promise)/i.test(question) ||
    // not "we", "to me", "my boss Sato's" or "Sato's own"
    /(?:私|(?<!(?:さん|氏)[はが])自分)(?![た達にへで]|の(?:(?!約束|タスク|やること).)*さん[のはが])/.test(
      question,
    )
  )
    return owner === (/^Name: (.+)$/m.exec(system)?.[1] ?? 'You')
  const named = /^=== PEOPLE NAMED .*\n([\s\S]*?)^=== /m.exec(system)?.[1] ?? ''
  const names = Array.from(named.matchAll(/^- (.+?)(?: \([^)]*\))?(?=[:;]|$)/gm), ([, name]) => name)
  return names.length === 0 || /\bwe\b/i.test(question) || names.includes(owner)
}

/** What each speaker of each passage says first. */
const firstOfEach = (quotes: Quote[]): Quote[] =>
  [...Map.groupBy(quotes, ({ key, speaker }) => `${key} ${speaker}`).values()].map(([first]) => first!)

/** When each passage was said. */
const passageDays = (system: string) =>
  new Map(Array.from(system.matchAll(/^\[([SN]\d+)\] ([\d-]+)/gm), ([, key = '', day]) => [key, day]))

/** What the memory brings for the question, with the passage in which it was said. */
function rememberedItems(system: string) {
  const block = /^=== MEMORY ITEMS.*\n([\s\S]*?)^=== /m.exec(system)?.[1] ?? ''
  const items = block.matchAll(
    /^\[I\d+\] ([^:]+): (.+?)(?: \(([\d-]+)\))? \[(\w*)([^\]]*)\](?: said in (.+))?/gm,
  )
  return Array.from(items, ([, owner = '', text = '', day = '', kind = '', traits = '', said = '']) => ({
    owner,
    text,
    day,
    kind,
    isOver: /, (?:wrong according to the user|superseded)\b/.test(traits),
    end: /, (done|cancelled)\b/.exec(traits)?.[1],
    saidIn: said.match(/S\d+/g) ?? [],
  }))
}

/** Without the memory, the prompt holds plain transcripts and no keys. */
function wholeTranscripts(system: string): Quote[] {
  const transcripts = /^=== MEETINGS IN FULL.*\n([\s\S]*?)^=== /m.exec(system)?.[1] ?? ''
  const lines = [...transcripts.matchAll(/^(?:\[[\d:]+\] )?([^:#\n]{1,80}): (.+)$/gm)].map(
    ([, speaker = '', text = '']) => ({ number: 0, speaker, text }),
  )
  return tellingSentences(lines).map(line => ({ ...line, key: '' }))
}
