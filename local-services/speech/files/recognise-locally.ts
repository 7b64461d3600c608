import { once } from 'node:events'
import { availableParallelism } from 'node:os'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { HttpError } from '../../router.ts'
import { startPocketSphinx } from '../pocketsphinx/process.ts'
import { BYTES_PER_MS, expectsEnglish, type Token } from '../recognition.ts'

const SHORTEST_PART_MS = 60_000
const CUT_SEARCH_MS = 5000
const PAUSE_MS = 200

/** Words from the recogniser of live meetings; speakers from the whole file, which tells them apart better. */
export async function recogniseLocally(sound: Buffer, languageHints: string[]): Promise<Token[]> {
  if (!expectsEnglish(languageHints))
    throw new HttpError(501, { error: 'The local recogniser only knows English.' })
  const cuts = cutsOf(sound)
  const parts = cuts.map((from, i) => recognise(sound.subarray(from, cuts[i + 1]), from / BYTES_PER_MS))
  const tokens = (await Promise.all(parts)).flat()
  if (tokens.length === 0) return []
  const thread = new Worker(join(import.meta.dirname, 'voices', 'thread.ts'), {
    workerData: { sound, words: tokens },
  })
  const [speakers] = (await once(thread, 'message')) as [number[]]
  return tokens.map((token, i) => ({ ...token, speaker: String(speakers[i]! + 1) }))
}

async function recognise(sound: Buffer, offsetMs: number): Promise<Token[]> {
  const tokens: Token[] = []
  let heardMs = -1
  const recogniser = startPocketSphinx(
    heard => {
      heardMs = heard.heardMs
      tokens.push(...heard.tokens.filter(token => token.is_final))
    },
    () => {},
  )
  recogniser.feed(sound)
  await recogniser.finish()
  // half a transcript must not pass for a whole one
  if (heardMs < (sound.length - 2) / BYTES_PER_MS)
    throw new HttpError(503, { error: 'PocketSphinx is missing or stopped early.' })
  return tokens.map(token => ({
    ...token,
    start_ms: token.start_ms + offsetMs,
    end_ms: token.end_ms + offsetMs,
  }))
}

/** Where the parts of a long file begin, each in a pause. Half of the processors recognise them side by side. */
function cutsOf(sound: Buffer): number[] {
  const lengthMs = sound.length / BYTES_PER_MS
  const count = Math.max(1, Math.min(availableParallelism() >> 1, Math.floor(lengthMs / SHORTEST_PART_MS)))
  return Array.from(
    { length: count },
    (_, i) => i && quietestAfter(sound, Math.floor((lengthMs * i) / count)),
  )
}

function quietestAfter(sound: Buffer, fromMs: number): number {
  let best = { ms: fromMs, level: Number.POSITIVE_INFINITY }
  for (let ms = fromMs; ms < fromMs + CUT_SEARCH_MS; ms += PAUSE_MS / 2) {
    let level = 0
    for (let at = ms * BYTES_PER_MS; at < (ms + PAUSE_MS) * BYTES_PER_MS; at += 2)
      level += Math.abs(sound.readInt16LE(at))
    if (level < best.level) best = { ms, level }
  }
  return (best.ms + PAUSE_MS / 2) * BYTES_PER_MS
}
