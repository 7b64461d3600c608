import { isQuestion, withoutEnd } from './spoken-lines.ts'

// What people promise, ask for and decide.
//
// A sentence is cut where something else begins, as before ", and I". In each piece, words such as "I'll" announce a
// deed: "send you the offer tomorrow". It is a promise if it is one of the ERRANDS or has one of the TIMES, but none
// of NO_TASKS, and if it is neither quoted nor in doubt. Requests are the same with "could you", for errands only.
//
// In the lists, "him/her" stands for either and "…" for one to four words.

/** The deeds that somebody promises. A Japanese one is the whole sentence. */
export function promised(sentence: string): string[] {
  if (PROMISE_JA.test(sentence)) return [withoutEnd(sentence)]
  return deeds(sentence, PROMISE).filter(deed => ERRANDS.test(deed) || TIMES.test(deed))
}

/** The deeds that somebody is asked for. */
export function requested(sentence: string): string[] {
  if (REQUEST_JA.test(sentence)) return [withoutEnd(sentence)]
  return deeds(sentence, REQUEST).filter(deed => ERRANDS.test(deed))
}

export function isDecision(sentence: string): boolean {
  if (OLD_NEWS.test(sentence) || isQuestion(sentence)) return false
  return (
    DECISION_JA.test(sentence) || pieces(sentence).some(piece => DECISION.test(piece) && !QUOTED.test(piece))
  )
}

/** Done for somebody after the talk. */
const ERRANDS = anyOf(
  '^',
  `send, forward, email, e-mail, text, message, call, ring, phone, write to/up/you/the/a/an, drop you, let … know
  ask, talk/speak to, have a word with, follow up with, reach out to, get … to you, give … a call/ring
  order, book, pay it/for/the, print, draft, prepare, schedule, deliver, set up, fix, sort, chase, bring
  check, double-check, find out, look into, pick up, pick … up, put together, put … together, put … in touch
  share/review it/them/the/your, introduce you/me to`,
)

/** What has a time isn't done at once. "Today" is mostly said of the talk itself. */
const TIMES = anyOf(
  '(?<!every |every single |last )\\b',
  `tomorrow, tonight, this morning/afternoon/evening/week/weekend/month, next week/weekend/month/time/meeting
  Monday/Tuesday/Wednesday/Thursday/Friday/Saturday/Sunday, the weekend, end of day/week/month
  end of the day/week/month, before/after/at/by/over lunch/dinner/noon/work/school, after this/the meeting/call
  before/after/at/by two/three/four/five/six/seven/eight/nine/ten/eleven/twelve`,
)

/** Part of the talk itself, or nothing that anybody waits for. */
const NO_TASKS = anyOf(
  '^',
  `start, begin, kick off, hand over, hand you, move on, pick up on, bring in/up/back, bring … in, bring … to a close
  explain, say, show, tell you/us, talk/speak about, talk/speak to you/us/that/this, take/walk/run you/us
  ask you/me/us/that/this/it/for/a/another/again, ask … to come/speak/start, check that, share my/the screen
  call it/that/this/on/for/out, call the meeting/vote/question/next/roll, let you/me/us go/get, catch you/up
  be, go, leave, arrive, stay, fly, see, meet, join, miss, make it, have to, need, know, think, try, wait
  quickly, not, never, usually, probably`,
)

/** Somewhere before "I'll": somebody else said it, or it is a condition. */
const QUOTED = anyOf(
  '(?<!\\b(?:as|like) I )\\b',
  'said, say, says, saying, goes, told me/us, tells/telling …, was/were like, always, if',
)
/** Right before "I'll". */
const IN_DOUBT = anyOf(
  '\\b',
  `maybe, perhaps, guess, hope, doubt, thought, you/don’t/not think, can’t promise, don’t know if, no way
  whether, what, when, how, where, which, who, why`,
  ' $',
)

/** "I'm going to Spain" and "to the dentist" tell where, not what. */
const PROMISE =
  /\b(?:[Ii](?:['’]ll| will| shall|(?:['’]m| am) (?:gonna|going to(?! (?:the|an?|my)\b| [A-Z])))|[Ww]hat [Ii]['’]ll do is)(?: also| then)? /
const REQUEST = /\b(?:(?:could|can|would|will) you(?: please| just| also)?|please) /i
const DECISION =
  /(?:^|[,;:.] )(?:then |okay |I think )?(?:we(?:['’]ve| have)?(?: all| also)? (?:decided|agreed) (?:to|not|on|that|we)|(?:we['’]ll|let['’]s) go with|it['’]s (?:decided|settled)(?=[,:]))\b(?! ?['’]s)/i
const OLD_NEWS = /\b(?:ago|last (?:year|time)|was(?:n['’]t)?|were)\b/i

const DEED_JA = '(?:送り|用意し|準備し|確認し|連絡し|作り|作成し|共有し|予約し|調べ)'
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
const ASIDE = new RegExp(`, (?:then\\W*$|${SOMEBODY}.*)`, 'i')

/** "She said, 'I'll send it'", but not a title. */
const QUOTATION = /["“][^"”]*\b(?:I|we|you|please)\b[^"”]*["”]?/gi
const pieces = (sentence: string) => sentence.replace(QUOTATION, '').split(NEXT)

/** What stands behind each opening. */
function deeds(sentence: string, opening: RegExp): string[] {
  return pieces(sentence).flatMap(piece => {
    const [before = '', ...announced] = piece.split(opening)
    if (QUOTED.test(before)) return []
    return announced
      .filter((deed, i) => !NO_TASKS.test(deed) && !IN_DOUBT.test(announced[i - 1] ?? before))
      .map(deed => withoutEnd(deed.replace(ASIDE, '')))
  })
}

function anyOf(start: string, list: string, end = String.raw`(?! ?['’]s\b|[\w-])`): RegExp {
  const phrases = list
    .split(/,\s*|\n\s*/)
    .map(phrase => phrase.replace(/\S+\/\S+/g, words => `(?:${words.replaceAll('/', '|')})`))
    .map(phrase => phrase.replace('…', '\\S+(?: \\S+){0,3}').replace('’', "['’]"))
  return new RegExp(`${start}(?:${phrases.join('|')})${end}`, 'i')
}
