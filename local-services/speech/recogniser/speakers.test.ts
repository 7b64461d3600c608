/*
 * Checks that one `Speakers` keeps two synthetic voices apart. The `flite` command speaks six
 * sentences in alternating voices, and all of them are fed in twice, so the second round meets
 * words remembered from the first.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { Speakers } from './speakers.ts'

/**
 * Equal cuts take the place of real word boundaries.
 */
const WORDS = 14

test('two people stay two, however long they talk', () => {
  const folder = mkdtempSync(join(tmpdir(), 'tavrine-speakers-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const said = [
    'We should move the meeting to next week because the report is not ready.',
    'I agree with you and I will call the customer in the morning to explain it.',
    'Please send me the numbers for the last quarter before you leave the office.',
    'That is no problem and you will have them on your desk this afternoon.',
    'The new office in the city will open in the spring and we need ten more people there.',
    'Our budget for this year is almost gone so we have to ask the board for more money.',
  ].map((text, i) => {
    const file = join(folder, 'a.wav')
    execFileSync('flite', ['-voice', i % 2 ? 'slt' : 'rms', '-t', text, '-o', file])
    // Skips the 44-byte WAV header. A Buffer may be a view into a larger block, so the copy gives
    // `.buffer` just these samples, from offset 0.
    return new Int16Array(new Uint8Array(readFileSync(file).subarray(44)).buffer)
  })
  const speakers = new Speakers()
  let now = 0
  const heard = [...said, ...said].map(sound => {
    const length = Math.floor(sound.length / WORDS)
    const words = Array.from({ length: WORDS }, (_, i) => ({
      from: now + i * length,
      to: now + (i + 1) * length,
      sound: sound.slice(i * length, (i + 1) * length),
    }))
    now += sound.length + 16_000
    // A single number is left only if all 14 words went to the same speaker.
    return [...new Set(speakers.of(words))]
  })
  // The first round goes unchecked.
  expect(heard.slice(said.length)).toEqual([[0], [1], [0], [1], [0], [1]])
})
