import { speakersOfWords } from '../voices/speakers-of-words.ts'
import { lengthOf, type Span } from './words.ts'

/** Of each person, this many samples of speech are remembered. */
const REMEMBERED = 25 * 16_000
/** Of many people less: comparing more would hold up every stream for seconds. */
const REMEMBERED_IN_ALL = 4 * REMEMBERED
/** A pause between words, as the comparison has to hear it. */
const PAUSE = 0.25 * 16_000

interface SpokenWord extends Span {
  sound: Int16Array
}

/** Tells who speaks in a live stream: new words are compared with the newest ones of everybody heard so far. */
export class Speakers {
  #remembered: (SpokenWord & { speaker: number })[] = []
  #count = 0

  /** From 0, in the order in which they were first heard. */
  of(words: SpokenWord[]): number[] {
    const before = this.#remembered
    const voices = voicesOf([...before, ...words])
    const people = this.#peopleOf(voices)
    const all = [...before, ...words].map((word, i) => ({ ...word, speaker: people.get(voices[i]!)! }))
    const most = Math.min(REMEMBERED, REMEMBERED_IN_ALL / this.#count)
    const kept = new Map<number, number>()
    this.#remembered = all
      .toReversed()
      .filter(({ speaker, sound }) => {
        const length = kept.get(speaker) ?? 0
        kept.set(speaker, length + sound.length)
        return length < most
      })
      .reverse()
    return all.slice(before.length).map(({ speaker }) => speaker)
  }

  /** A voice is the person whose remembered words it has most of, and at first nobody has two voices. */
  #peopleOf(voices: number[]): Map<number, number> {
    const shared = Map.groupBy(this.#remembered, ({ speaker }, i) => `${voices[i]} ${speaker}`)
    const pairs = [...shared]
      .sort(([, a], [, b]) => b.length - a.length)
      .map(([pair]) => pair.split(' ').map(Number) as [number, number])
    const people = new Map<number, number>()
    for (const [voice, person] of pairs)
      if (!people.has(voice) && ![...people.values()].includes(person)) people.set(voice, person)
    for (const voice of voices) {
      if (people.has(voice)) continue
      const known = this.#isKnown(voice, voices) ? pairs.find(([each]) => each === voice)?.[1] : undefined
      people.set(voice, known ?? this.#count++)
    }
    return people
  }

  /** Now and then somebody's voice falls into two, and a long meeting would gather dozens of people. */
  #isKnown(voice: number, voices: number[]): boolean {
    const isVoice = (each: number) => each === voice
    const before = voices.slice(0, this.#remembered.length).filter(isVoice).length
    return lengthOf(this.#remembered) > REMEMBERED && before > voices.filter(isVoice).length / 3
  }
}

function voicesOf(words: readonly SpokenWord[]): number[] {
  let length = 0
  const places = words.map(({ from, sound }, i) => {
    if (i > 0 && from - words[i - 1]!.to >= PAUSE) length += PAUSE
    length += sound.length
    return { start_ms: (length - sound.length) / 16, end_ms: length / 16 }
  })
  const joined = new Int16Array(length)
  for (const [i, { sound }] of words.entries()) joined.set(sound, places[i]!.start_ms * 16)
  return speakersOfWords(joined, places)
}
