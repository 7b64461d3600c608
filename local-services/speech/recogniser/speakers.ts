import { speakersOfWords } from '../voices/speakers-of-words.ts'
import type { Span } from './words.ts'

/** Of each person, this many samples of speech are remembered. */
const REMEMBERED = 25 * 16_000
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
    const kept = new Map<number, number>()
    this.#remembered = all
      .toReversed()
      .filter(({ speaker, sound }) => {
        const length = kept.get(speaker) ?? 0
        kept.set(speaker, length + sound.length)
        return length < REMEMBERED
      })
      .reverse()
    return all.slice(before.length).map(({ speaker }) => speaker)
  }

  /** A voice is the person whose remembered words it has most of, and nobody has two voices. */
  #peopleOf(voices: number[]): Map<number, number> {
    const shared = Map.groupBy(this.#remembered, ({ speaker }, i) => `${voices[i]} ${speaker}`)
    const people = new Map<number, number>()
    for (const [pair] of [...shared].sort(([, a], [, b]) => b.length - a.length)) {
      const [voice, person] = pair.split(' ').map(Number) as [number, number]
      if (!people.has(voice) && ![...people.values()].includes(person)) people.set(voice, person)
    }
    for (const voice of voices) if (!people.has(voice)) people.set(voice, this.#count++)
    return people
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
