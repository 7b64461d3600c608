/*
 * Names what a talk is about in a few words, for titles and for the headings of other reply forms.
 * Pairs of neighbouring words that come back are preferred; without any, one informative sentence
 * is shortened by `subjectOf`, with separate rules for Japanese. The pairs are for mostly English
 * talk, as they rely on its words and spaces.
 */
import { CJK } from '../../../common/scripts.ts'
import { capitalised } from '../../../common/values.ts'
import { telltaleWords, wordsOf } from '../embeddings.ts'
import type { ReplyForm } from '../reply-forms.ts'
import {
  isEnglish,
  isQuestion,
  type SpokenLine,
  spokenLines,
  tellingSentences,
  withoutEnd,
} from '../spoken-lines.ts'

/** What comes back most, else the subject of the first sentence that has one. */
export const title: ReplyForm = {
  name: 'title',
  asks: ({ user }) => user.startsWith('Transcript:'),
  reply: ({ user }) => {
    const lines = spokenLines(user)
    const sentences = tellingSentences(lines)
    return subjectOfAll(sentences.length ? sentences : lines)
  },
}

/** What many sentences are about, as a heading. */
export function subjectOfAll(sentences: SpokenLine[]): string {
  const subjects = oftenMentioned(sentences).slice(0, 2).join(', ')
  const telling = informative(sentences)
  // Somebody's introduction names a person rather than a subject, so it is used only when all the
  // telling sentences are introductions.
  const first = telling.find(({ text }) => !INTRODUCTION.test(text)) ?? telling[0]
  return subjects ? capitalised(subjects) : subjectOf(first?.text ?? '')
}

/** These tell a search something, but are said in any meeting. */
const idle = new Set(
  `actually already always around away back basically between big bit cent come comes different down enough etcetera
  far few getting goes great guys hundred idea looking many million minute minutes new next often ones percent person
  pretty put second sense someone start stuff thousand through together using whole within works years three four
  five six seven eight nine ten eleven twelve thirty fourteen forty fifteen fifty sixteen sixty twenty ninety`
    .split(/\s+/)
    .flatMap(wordsOf),
)
const namingWords = (text: string) => telltaleWords(text).filter(word => !idle.has(word))

/** "I'm Ana", "I'm the designer" and "This is Ana Lima from Northwind", but not "This is Project Atlas". */
const INTRODUCTION =
  /^(?:[Ss]o |[Aa]nd )?(?:(?:I['’]m|I am|[Mm]y name(?: is|['’]s)) (?:\p{Lu}|the )|(?:[Tt]his is|[Ii]t['’]s) (?:\p{Lu}\S* )+(?:from|here|speaking|calling|and I)\b)/u

/** The sentences that name something; all when none does. */
export function informative(sentences: SpokenLine[]): SpokenLine[] {
  const best = sentences.filter(({ text }) => namingWords(text).length > 1 && !isQuestion(text))
  return best.length ? best : sentences
}

/** Pairs of words that come back, first those whose words are said most: "remote control", "rubber button". */
export function oftenMentioned(sentences: SpokenLine[]): string[] {
  // Half is enough: 2 English sentences of 4 go on, 1 of 3 gives no pairs.
  if (sentences.filter(({ text }) => isEnglish(text)).length * 2 < sentences.length) return []
  // The empty word after each sentence keeps its last word from pairing with the first of the
  // next. Punctuation marks are entries of their own, so words on both sides of a comma are no
  // neighbours either.
  const words = sentences
    .flatMap(({ text }) => [...(text.match(/[\p{L}\p{N}'’-]+|\S/gu) ?? []), ''])
    .map(word => ({ word, key: /['’](?!s$)|\d/.test(word) ? '' : namingWords(word).join(' ') }))
  const mentions = Map.groupBy(words, ({ key }) => key)
  const pairs = words.flatMap((second, i) => {
    const first = words[i - 1]
    // An empty key marks what cannot be part of a pair, such as idle words and those with digits.
    // A word repeated at once is no pair.
    if (!first?.key || !second.key || first.key === second.key) return []
    const keys = [first.key, second.key]
    const said = keys.reduce((sum, key) => sum + mentions.get(key)!.length, 0)
    return { keys, said, text: `${first.word} ${second.word.replace(/['’]s$/, '')}` }
  })
  // A pair said 3 times whose words occur 4 and 5 times scores 3 * 9 = 27, ahead of one said twice
  // with 5 and 6, at 22. Then a pair goes if it shares a word with any higher one, even one that
  // was dropped itself. The first mention gives the spelling.
  return [...Map.groupBy(pairs, ({ keys }) => keys.join(' ')).values()]
    .filter(({ length }) => length > 1)
    .sort((a, b) => b.length * b[0]!.said - a.length * a[0]!.said)
    .map(([pair]) => pair!)
    .filter(
      ({ keys }, i, all) => !all.slice(0, i).some(better => better.keys.some(key => keys.includes(key))),
    )
    .map(({ text }) => text)
}

export function subjectOf(sentence: string): string {
  return CJK.test(sentence) ? japaneseSubject(sentence) : englishSubject(sentence)
}

/**
 * The article at the end is required: "So let's talk about the new budget" becomes "new budget",
 * but "So let's talk about budgets" stays whole.
 */
const opening =
  /^(?:(?:so|okay|ok|well|and|today|now|first|alright|everyone|all)[, ]+)*(?:(?:let's|let us|i|we|i'll|we'll|i'd|we're|this is)\b(?: (?:here|going|need|want|like|have|should|will|would|to))* (?:talk|speak|discuss|go|review|look|start|begin|plan)(?:ing)?(?: (?:about|over|through|at|with|on))? )?(?:the|a|an|our)\b ?/i
const danglingWord =
  /(?: (?:the|a|an|of|for|to|from|and|or|but|in|on|at|about|until|with|by|if|when|because|is|are|we|i|our|that))+$/i

function englishSubject(sentence: string): string {
  // The introduction has to go first, because `opening` matches just at the start of what is left.
  const subject = withoutEnd(sentence)
    .replace(/^[Tt]his is (?:(?:\p{Lu}\S*|from) )+and /u, '')
    .replace(opening, '')
  // Cutting at seven words can end in mid-phrase: "new budget for the office until the end of May"
  // is cut after "until the", and `danglingWord` then removes both words.
  return capitalised(withoutEnd(subject.split(/\s+/).slice(0, 7).join(' ').replace(danglingWord, '')))
}

/**
 * "今日は予算について話します。" loses its opening, ends at the full stop and keeps what stands before "について":
 * "予算". The limit counts characters, as there are no spaces to count words by.
 */
function japaneseSubject(sentence: string): string {
  const [clause = ''] = sentence.replace(/^(?:では|それでは|今日は|本日は|まず|、)+/, '').split(/[、。]/)
  const [subject = ''] = clause.split(/について|に関して|の件/)
  return subject.slice(0, 20)
}
