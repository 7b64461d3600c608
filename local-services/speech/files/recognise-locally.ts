import { setImmediate } from 'node:timers/promises'
import { HttpError } from '../../router.ts'
import { RecogniserProgram } from '../recogniser/process.ts'
import { expectsEnglish, type Token } from '../recognition.ts'

const BYTES_AT_ONCE = 2 ** 20

/** By the recogniser of live meetings, which tells all words at the end, when it knows who speaks. */
export async function recogniseLocally(sound: Buffer, languageHints: string[]): Promise<Token[]> {
  if (!expectsEnglish(languageHints))
    throw new HttpError(501, { error: 'The local recogniser only knows English.' })
  let tokens: Token[] = []
  let isWhole = true
  const recogniser = new RecogniserProgram(false).listen(
    heard => {
      tokens = heard.tokens
    },
    () => {
      isWhole = false
    },
  )
  for (let at = 0; at < sound.length; at += BYTES_AT_ONCE) {
    recogniser.feed(sound.subarray(at, at + BYTES_AT_ONCE))
    // live streams come through here, too
    await setImmediate()
  }
  await recogniser.finish()
  recogniser.close()
  // half a transcript must not pass for a whole one
  if (!isWhole) throw new HttpError(503, { error: 'The local recogniser stopped early.' })
  return tokens
}
