import { once } from 'node:events'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { HttpError } from '../../router.ts'
import { RecogniserProgram } from '../recogniser/process.ts'
import { expectsEnglish, type Token } from '../recognition.ts'

const BYTES_AT_ONCE = 2 ** 20

/** Words from the recogniser of live meetings; speakers from the whole file, which tells them apart better. */
export async function recogniseLocally(sound: Buffer, languageHints: string[]): Promise<Token[]> {
  if (!expectsEnglish(languageHints))
    throw new HttpError(501, { error: 'The local recogniser only knows English.' })
  const tokens = await wordsIn(sound)
  if (tokens.length === 0) return []
  const thread = new Worker(join(import.meta.dirname, '..', 'voices', 'thread.ts'), {
    workerData: { sound, words: tokens },
  })
  const [speakers] = (await once(thread, 'message')) as [number[]]
  return tokens.map((token, i) => ({ ...token, speaker: String(speakers[i]! + 1) }))
}

async function wordsIn(sound: Buffer): Promise<Token[]> {
  const tokens: Token[] = []
  let isWhole = true
  const recogniser = new RecogniserProgram(false).listen(
    heard => tokens.push(...heard.tokens),
    () => {
      isWhole = false
    },
  )
  for (let at = 0; at < sound.length; at += BYTES_AT_ONCE)
    recogniser.feed(sound.subarray(at, at + BYTES_AT_ONCE))
  await recogniser.finish()
  recogniser.close()
  // half a transcript must not pass for a whole one
  if (!isWhole) throw new HttpError(503, { error: 'The local recogniser stopped early.' })
  return tokens
}
