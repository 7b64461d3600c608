import type { Token } from '../recognition.ts'
import { FRAME_MS, type Frame, loudFrames } from './cepstra.ts'
import { voicesOf } from './voices.ts'

/** Of each person, the newest frames of so much speech are remembered. */
const REMEMBERED = 60_000 / FRAME_MS
/** Of many people less: every comparison holds up the other streams. */
const REMEMBERED_IN_ALL = 120_000 / FRAME_MS
/** By then people are told apart, and one who sounds like somebody before is the same. */
const ACQUAINTED = 60_000 / FRAME_MS

type Word = Pick<Token, 'start_ms' | 'end_ms'>

interface HeardFrame extends Frame {
  speaker: number
}

/** Tells who speaks: what comes new is compared with the newest speech of everybody heard so far. */
export class Speakers {
  #remembered: HeardFrame[] = []
  #count = 0

  /** The speakers of these words, from 0 in the order in which they were first heard. The sound begins with the first. */
  of(sound: Int16Array, words: readonly Word[]): number[] {
    const frames = loudFrames(sound).map(({ ms, cepstrum }) => ({ ms: ms + words[0]!.start_ms, cepstrum }))
    const voices = voicesOf([...this.#remembered, ...frames])
    const newVoices = voices.slice(this.#remembered.length)
    const saying = atWords(words, frames, newVoices)
    const people = this.#peopleOf(voices, saying)
    const heard = frames.flatMap((frame, i): HeardFrame[] => {
      const speaker = people.get(newVoices[i]!)
      return speaker === undefined ? [] : [{ ...frame, speaker }]
    })
    const most = Math.min(REMEMBERED, REMEMBERED_IN_ALL / this.#count)
    const kept = new Map<number, number>()
    this.#remembered = [...this.#remembered, ...heard]
      .reverse()
      .filter(({ speaker }) => {
        kept.set(speaker, (kept.get(speaker) ?? 0) + 1)
        return kept.get(speaker)! <= most
      })
      .reverse()
    return saying.map(voice => people.get(voice)!)
  }

  /**
   * A voice is the person whose remembered speech it has most of, and at first nobody has two. What says no word, as
   * music does, isn't somebody new.
   */
  #peopleOf(voices: readonly number[], saying: readonly number[]): Map<number, number> {
    const shared = Map.groupBy(this.#remembered, ({ speaker }, i) => `${voices[i]} ${speaker}`)
    const pairs = [...shared]
      .sort(([, a], [, b]) => b.length - a.length)
      .map(([pair, { length }]) => {
        const [voice, person] = pair.split(' ').map(Number) as [number, number]
        return { voice, person, length }
      })
    const people = new Map<number, number>()
    for (const { voice, person } of pairs)
      if (!people.has(voice) && ![...people.values()].includes(person)) people.set(voice, person)
    for (const voice of new Set(saying)) {
      if (people.has(voice)) continue
      const known = pairs.find(pair => pair.voice === voice)
      const isKnown =
        known &&
        this.#remembered.length > ACQUAINTED &&
        known.length > voices.filter(each => each === voice).length / 3
      people.set(voice, isKnown ? known.person : this.#count++)
    }
    return people
  }
}

/** The voice in the middle of each word. */
function atWords(words: readonly Word[], frames: readonly Frame[], voices: readonly number[]): number[] {
  let at = 0
  return words.map(({ start_ms, end_ms }) => {
    const distance = (i: number) => Math.abs(frames[i]!.ms - (start_ms + end_ms) / 2)
    while (at + 1 < frames.length && distance(at + 1) <= distance(at)) at++
    return voices[at] ?? 0
  })
}
