import { isQuestion, withoutEnd } from './spoken-lines.ts'

// What people promise, ask for and decide, by the words they use:
//
//   "He likes it, so I'll call you tomorrow, and could you check the price?"
//
// is cut where something else begins: "He likes it", "I'll call you tomorrow", "could you check the price". After
// "I'll" or "could you" comes a deed, "call you tomorrow", and the lists below tell whether it counts.

/** What somebody promises to do: an errand, or anything that has a time. A Japanese promise is the whole sentence. */
export function promised(sentence: string): string[] {
  if (PROMISE_JA.test(sentence)) return [withoutEnd(sentence)]
  return deeds(sentence, I_WILL).filter(deed => isErrand(deed) || TIMES.test(deed))
}

/** What somebody is asked to do: errands only, since much else is asked for and done within a talk. */
export function requested(sentence: string): string[] {
  if (REQUEST_JA.test(sentence)) return [withoutEnd(sentence)]
  return deeds(sentence, COULD_YOU).filter(isErrand)
}

const isErrand = (deed: string) => ERRANDS.test(deed) && (!TALK.test(deed) || TIMES.test(deed))

export function isDecision(sentence: string): boolean {
  if (isQuestion(sentence)) return false
  const isReported = announced(sentence, WE_DECIDED, UNDECIDED).length > 0 && !OLD_NEWS.test(sentence)
  return isReported || announced(sentence, LETS, UNDECIDED).length > 0 || DECISION_JA.test(sentence)
}

// The lists hold regular expressions in which "him/her" stands for either and "…" for one to four words.

/** Done for somebody after the talk. */
const ERRANDS = startingWith(`
  send, forward, email, e-mail, text, message, call, ring, phone, write to/up/you/the/a/an, drop you, let … know
  ask, talk/speak to, have a word with, follow up with, reach out to, get … to you, get back to him/her/them, give … a call/ring
  order, book, pay it/for/the, print, draft, prepare, schedule, deliver, set up, fix, sort, chase
  check, double-check, find out, look into, pick up, pick … up, put together, put … together, put … in touch
  bring(?!.* in\\b), share/review/update it/them/the/your, introduce you/me to
`)

/** What has a time isn't done at once. "Today" is mostly said of the talk itself. */
const TIMES = containing(
  `tomorrow, tonight, this morning/afternoon/evening/week/weekend/month, next week/weekend/month/time/meeting
  Monday/Tuesday/Wednesday/Thursday/Friday/Saturday/Sunday, the weekend, end of day/week/month
  end of the day/week/month, before/after/at/by/over lunch/dinner/noon/work/school, before/after this/the meeting/call
  two/three/four/five/six/seven/eight/nine/ten/eleven/twelve o’clock, \\d+ ?[ap]\\.?m, \\d+ o’clock
  before/at/by (?:about |half )?two/three/four/five/six/seven/eight/nine/ten/eleven/twelve(?=,|$), before \\d\\d?(?=,|$)`,
  'every, every single, last',
)

/** Like an errand, but part of the talk itself: none, unless it has a time. */
const TALK = startingWith(`
  ask you/me/us/that/this/it/a/another/again/everyone, ask … to speak/present/come, ask … question, check that/if you
  ask … to take/talk/walk/run you/us(?: \\S+){0,4} through, call that/out/for, call the/this vote/question/next/roll, bring in/up, bring … up, bring you in
  update the house/team/group/committee/board on the, pick up on, share my/your/the screen, share … now
`)

/** Nothing that anybody waits for. This beats all lists above. */
const NO_TASKS = startingWith(`
  start, begin, kick off, hand over to, hand you over/back, move on, pick up where, bring … to a close, call it, call the/this meeting
  explain, say, show, tell you/us, talk/speak about, talk/speak to you/us/that/this, take/walk/run you/us(?: \\S+){0,4} through, sort of
  let you/me/us go/get, catch you/up, be, go, leave for/on/at/tomorrow/tonight, leave it/that until/till/for/there, arrive, stay, fly
  see, meet, join, miss, make it, have to, need, know, think, bet, believe, forget, try, wait, quickly, not, never, usually, probably
  update the house/team/group/committee/board on how/where/what, let me know if you, call … to order$
`)

/** Before "I'll", "could you" and the like, with "$" right before it: others say it, it is in doubt, or a habit. */
const NOT_MEANT = containing(
  `said, say, says, saying, tells/telling …, always tell, goes,?$, told (?:me|us),?$, was/were like,?$
  maybe/perhaps/normally/usually/guess/hope/doubt/thought/whether$, you think$, no way$, not/\\S+n’t \\w+$
  how/what/when/where/which/who/why$, how/what/which \\w+$`,
  'as I, as I was, like I',
)

/** Nor is decided what hangs on something. */
const UNDECIDED = new RegExp(
  `${NOT_MEANT.source}|^(?:and |but |so )?if (?:I|it|he|she|we|they|the|my)(?! ?['’]s\\b|[\\w-])`,
  'i',
)

/** "I'm going to Spain" and "to the dentist" tell where, not what. */
const I_WILL =
  /\b(?:[Ii](?:['’]ll| will| shall|(?:['’]m| am) (?:gonna|going to(?! (?:the|an?|my)\b| [A-Z])))|[Ww]hat I['’]ll do is)(?: also| then)? /
const COULD_YOU = /\b(?:(?:could|can|would|will) you(?: please| just| also)?|please) /i
const LETS = /\b(?:(?:we['’]ll|let['’]s) go with|it['’]s (?:decided|settled)[,:]) /i
/** Not "the date we agreed on". */
const WE_DECIDED =
  /(?<=^|[,;:.] |\b(?:then|okay|I think) )we(?:['’]ve| have)?(?: all| also)? (?:decided|agreed) (?:to|not|on|that(?! ['’]s)|we) /i
/** It was decided before this talk. */
const OLD_NEWS = /\b(?:ago|last (?:year|time)|was(?:n['’]t)?|were)\b/i

const DEED_JA =
  '(?:(?:送り|作り|調べ)(?:(?:いた|致)?し)?|(?:用意|準備|確認|連絡|作成|共有|予約)(?:いた|致)?し)'
const PROMISE_JA = new RegExp(
  `(?:${DEED_JA}|しておき|までに.{1,40}(?<!お願い(?:いた|致)?)し)ます(?!か)|${DEED_JA}ておきます`,
)
const REQUEST_JA = new RegExp(`${DEED_JA}てください|までに.*お願い(?:いた|致)?します`)
const DECISION_JA = /決(?:め|まり)ました|に決(?:め|まり)|決定(?!してい?(?:ませ|な))|ことにしましょう/

const SOMEBODY = '(?:i|you|we|he|she|it|they|there)\\b'
const NEXT = new RegExp(
  `(?:^|,? )(?:because|(?:and|so|but|or)(?: then)? (?=${SOMEBODY}|(?:please|could|can|would|will|let)\\b))`,
  'i',
)
/** Isn't part of the deed: "call him, he knows it" and "call him, then", but not "send him, you know, a card". */
const REMARK = new RegExp(`, (?:then|${SOMEBODY}[^,]*)$`, 'i')

/** What follows the opening in each piece of a sentence, if the speaker means it. */
function announced(sentence: string, opening: RegExp, notMeant = NOT_MEANT): string[] {
  const own = sentence.replace(/["“][^"“”]*["”]?/g, quoted => (opening.test(quoted) ? '' : quoted))
  return own.split(NEXT).flatMap(piece => {
    const [before = '', ...found] = piece.split(opening)
    return found.filter((_, i) => !notMeant.test((found[i - 1] ?? before).trimEnd()))
  })
}

const deeds = (sentence: string, opening: RegExp) =>
  announced(sentence, opening)
    .map(deed => withoutEnd(withoutEnd(deed).replace(REMARK, '')))
    .filter(deed => !NO_TASKS.test(deed))

function startingWith(list: string): RegExp {
  return new RegExp(`^(?:${phrases(list)})(?! ?['’]s\\b|[\\w-])`, 'i')
}

function containing(list: string, unlessAfter: string): RegExp {
  return new RegExp(
    `(?<!\\b(?:${phrases(unlessAfter)}) )(?:\\b|^)(?:${phrases(list)})(?! ?['’]s\\b|[\\w-])`,
    'i',
  )
}

function phrases(list: string): string {
  return list
    .trim()
    .split(/, |\n\s*/)
    .map(phrase => phrase.replace(/[^\s$()?]+\/[^\s$()?]+/g, words => `(?:${words.replaceAll('/', '|')})`))
    .map(phrase => phrase.replace('…', '\\S+(?: \\S+){0,3}').replace('’', "['’]"))
    .join('|')
}
