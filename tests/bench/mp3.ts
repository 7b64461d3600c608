/*
 * Compares the time the page needs to turn speech into an MP3 with the time the lame program needs
 * for the same WAV file. flite speaks the sentence ninety times into the library, and the page
 * fetches and decodes that sound once. What stays in the page is a function that encodes those
 * samples anew at each call. Five rounds alternate between the two encoders, and the middle times
 * make the ratio.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Mp3Reply, Mp3Task } from '../../renderer/capture/sound-files/mp3.wasm-worker.ts'
import { launchApp, root } from '../support/launch.ts'
import { type Measure, middle, milliseconds } from './measure.ts'

const SENTENCE = 'So the carrier wants a two-year term, and they will hold the rate only until Friday. '

/** The page's own encoder against the LAME program, both with several minutes of speech. */
async function encoding(): Promise<{ ratio: number; detail: string }> {
  const app = await launchApp()
  try {
    // pages may fetch what lies in the library
    const folder = join(app.profile, 'Documents', 'Tavrine', 'speech')
    mkdirSync(folder, { recursive: true })
    const speech = join(folder, 'audio.wav')
    execFileSync('flite', ['-voice', 'slt', '-t', SENTENCE.repeat(90), '-o', speech])
    const native = () => execFileSync('lame', ['--quiet', '-b', '128', speech, join(folder, 'native.mp3')])

    const worker = readdirSync(join(root, 'dist/pages/assets')).find(name =>
      name.startsWith('mp3.wasm-worker'),
    )
    const encoder = await app.page.evaluateHandle(
      async ([worker, speech]) => {
        const bytes = await (await fetch(`/local-file${speech}`)).arrayBuffer()
        // Decoding resamples to the rate of the context, so the worker gets 16,000 samples a
        // second; nothing is rendered, hence the length of 1.
        const samples = (await new OfflineAudioContext(1, 1, 16_000).decodeAudioData(bytes)).getChannelData(0)
        return async () => {
          const start = performance.now()
          const encoder = new Worker(`/assets/${worker}`)
          const run = (task: Mp3Task) => {
            encoder.postMessage(task)
            return new Promise<Mp3Reply>(resolve => {
              encoder.onmessage = ({ data }) => resolve(data)
            })
          }
          // Without a transfer list the samples are copied; a transfer would detach the array and
          // leave nothing for the second round.
          await run({ samples })
          const { file, failed } = await run('finish')
          if (!file) throw new Error(failed)
          encoder.terminate()
          // The length follows from the file: 576 bytes for 0.036 s are 128 kbit/s, so 5,760,000
          // bytes make 10,000 times 36 ms, or 6 minutes.
          return { ms: performance.now() - start, minutes: (file.length / 576) * (0.036 / 60) }
        }
      },
      [worker, speech] as const,
    )
    const ours: number[] = []
    const theirs: number[] = []
    let minutes = 0
    // turn about, so that a busy moment of the machine meets both
    for (let i = 0; i < 5; i++) {
      const encoded = await encoder.evaluate(encode => encode())
      ours.push(encoded.ms)
      minutes = encoded.minutes
      theirs.push(await milliseconds(native))
    }
    const [own, lame] = [middle(ours), middle(theirs)]
    const detail = `${Math.round(own)} ms for ${minutes.toFixed(1)} min of speech, lame ${Math.round(lame)} ms`
    return { ratio: own / lame, detail }
  } finally {
    await app.discard()
  }
}

export const measures: Measure[] = [
  { name: 'a recording to MP3 / the LAME program', limit: 3, run: encoding },
]
