/*
 * Writes meeting notes as a headline and topics with bullets, while the meeting runs and once it
 * is over. Both forms reduce the transcript to telling sentences, which `topics` cuts into
 * stretches and `marker` labels as decision or action. If no sentence is left, the reply is "NO
 * CHANGE".
 */
import { isDecision, promised, requested } from '../promises.ts'
import type { ReplyForm } from '../reply-forms.ts'
import { isQuestion, type SpokenLine, spokenLines, tellingSentences, withoutEnd } from '../spoken-lines.ts'
import { subjectOfAll } from './title.ts'

const BULLETS_PER_TOPIC = 5
const MAX_TOPICS = 6

/**
 * The order decides: a decision that also holds a promise is marked as a decision. A promise
 * belongs to its speaker, a request to nobody yet.
 */
function marker({ speaker, text }: SpokenLine): string {
  if (isDecision(text)) return 'DECISION: '
  if (promised(text).length) return `ACTION @${speaker}: `
  return requested(text).length ? 'ACTION @Unassigned: ' : ''
}

/** Cuts the talk into stretches and quotes from each what sounds like a decision or a task, then the longest. */
function topics(all: SpokenLine[], count: number, prefix: string): string[] {
  // most questions are answered a moment later
  const told = all.filter(each => marker(each) || !isQuestion(each.text))
  const sentences = told.length ? told : all
  // With 6 topics, 50 sentences make stretches of 9 and so 6 topics, but 12 sentences make
  // stretches of 5 and just 3 topics.
  const size = Math.max(BULLETS_PER_TOPIC, Math.ceil(sentences.length / count))
  // The 1000 lifts marked sentences above shorter unmarked ones. Equal weights keep their order,
  // as the sort is stable.
  const weight = (sentence: SpokenLine) => (marker(sentence) ? 1000 : sentence.text.length)
  return Array.from({ length: Math.ceil(sentences.length / size) }, (_, i) => {
    const stretch = sentences.slice(i * size, (i + 1) * size)
    const ranked = stretch.toSorted((a, b) => weight(b) - weight(a))
    const best = ranked.slice(0, BULLETS_PER_TOPIC)
    // Filters the stretch instead of using `best` itself, so that the bullets stay in the order in
    // which they were said.
    const bullets = stretch
      .filter(each => best.includes(each))
      .map(each => `- ${marker(each)}${each.text} [${each.number}]`)
    return [`## ${prefix}${subjectOfAll(ranked)}`, ...bullets].join('\n')
  })
}

const headline = (sentences: SpokenLine[]) => `HEADLINE: ${withoutEnd(subjectOfAll(sentences))}`

export const rollingNotes: ReplyForm = {
  name: 'rolling-notes',
  asks: ({ user }) => user.includes('\nNEW TRANSCRIPT (lines '),
  reply: ({ user }) => {
    const firstNew = Number(/NEW TRANSCRIPT \(lines (\d+)/.exec(user)?.[1])
    // Lines before the first new number are dropped, so they are not noted twice. A count of 1
    // below then puts all that is left into one topic.
    const sentences = tellingSentences(spokenLines(user).filter(({ number }) => number >= firstNew))
    if (sentences.length === 0) return 'NO CHANGE'
    return [
      ...(user.includes('(no notes yet)') ? [headline(sentences)] : []),
      ...topics(sentences, 1, 'NEW | '),
    ].join('\n')
  },
}

export const finalNotes: ReplyForm = {
  name: 'final-notes',
  asks: ({ user }) => user.startsWith('SPEAKERS: ') && user.includes('\nFULL TRANSCRIPT:'),
  reply: ({ user }) => {
    const sentences = tellingSentences(spokenLines(user))
    return sentences.length
      ? [headline(sentences), ...topics(sentences, MAX_TOPICS, '')].join('\n')
      : 'NO CHANGE'
  },
}
