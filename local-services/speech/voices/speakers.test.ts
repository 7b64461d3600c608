/*
 * Runs the speaker labelling end to end on sound made on the spot: speech synthesised by the flite
 * command, pure tones and a chord pattern. Each test builds 16 kHz samples and word times that fit
 * them, then checks the numbers that come back. The command must be installed, as nothing replaces
 * it.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { Speakers } from './speakers.ts'

const WORDS = 14
const sentences = [
  'We should move the meeting to next week because the report is not ready.',
  'I agree with you and I will call the customer in the morning to explain it.',
  'Please send me the numbers for the last quarter before you leave the office.',
  'That is no problem and you will have them on your desk this afternoon.',
  'The new office in the city will open in the spring and we need ten more people there.',
  'Our budget for this year is almost gone so we have to ask the board for more money.',
]

function spoken(voice: string, text: string): Int16Array {
  const folder = mkdtempSync(join(tmpdir(), 'tavrine-speakers-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'a.wav')
  execFileSync('flite', ['-voice', voice, '-t', text, '-o', file])
  // Skips the 44 bytes of WAV header. The copy into a new Uint8Array gives a buffer that holds
  // just the samples; the buffer behind a subarray would still include the header.
  return new Int16Array(new Uint8Array(readFileSync(file).subarray(44)).buffer)
}

test('two people stay two, however long they talk', () => {
  // the same sound again would be likest to itself
  const backwards = sentences.map(text => text.split(' ').reverse().join(' '))
  const said = [...sentences, ...backwards].map((text, i) => spoken(i % 2 ? 'slt' : 'rms', text))
  const speakers = new Speakers()
  let now = 0
  const heard = said.map(sound => {
    // 16 samples make a millisecond, and the sound is cut into 14 equal words whatever the
    // sentence really holds.
    const length = sound.length / 16 / WORDS
    const words = Array.from({ length: WORDS }, (_, i) => ({
      start_ms: now + i * length,
      end_ms: now + (i + 1) * length,
    }))
    now += sound.length / 16 + 1000
    return [...new Set(speakers.of(sound, words))]
  })
  // Only the second half is checked, when both voices have been heard several times. Even turns
  // are rms and odd ones slt, hence 0 and 1 in turn.
  expect(heard.slice(sentences.length)).toEqual([[0], [1], [0], [1], [0], [1]])
})

test('several voices that are all too short to be told apart are one', () => {
  const pitches = [200, 500, 1200, 3000]
  // Four blocks of 2 s, each 1.75 s of one tone and then 0.25 s of silence.
  const sound = Int16Array.from({ length: 4 * 32_000 }, (_, i) =>
    i % 32_000 < 28_000 ? 8000 * Math.sin((2 * Math.PI * pitches[Math.floor(i / 32_000)]! * i) / 16_000) : 0,
  )
  const words = pitches.map((_, i) => ({ start_ms: i * 2000, end_ms: i * 2000 + 1700 }))
  expect(new Speakers().of(sound, words)).toEqual([0, 0, 0, 0])
})

test('music between two people is nobody', () => {
  const music = Int16Array.from(
    { length: 15 * 16_000 },
    (_, i) =>
      3000 *
      [262, 330, 392].reduce(
        (sum, hz) => sum + Math.sin((2 * Math.PI * hz * (1 + ((i >> 13) % 5)) * i) / 16_000),
        0,
      ),
  )
  const parts = [
    spoken('rms', sentences.slice(0, 3).join(' ')),
    music,
    spoken('slt', sentences.slice(3).join(' ')),
  ]
  const sound = new Int16Array(parts.reduce((sum, { length }) => sum + length, 0))
  let at = 0
  const words = parts.flatMap(part => {
    sound.set(part, at)
    const word = { start_ms: at / 16, end_ms: (at + part.length) / 16 }
    at += part.length
    // The music moves the time on but gets no word, so it takes no number and the second person is
    // 1, not 2.
    return part === music ? [] : [word]
  })
  expect(new Speakers().of(sound, words)).toEqual([0, 1])
})
