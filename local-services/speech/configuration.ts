/*
 * Checks the opening frame of a speech connection and returns either the client's own object or a
 * refusal, which can be told apart by `error_code`.
 */
import { isRecord, parseJson } from '../../common/values.ts'

/** The first frame of every connection; the service takes more than these. */
export interface Configuration {
  language_hints?: string[]
}

interface Refusal {
  error_code: number
  error_message: string
}

const SOUND = { audio_format: 'pcm_s16le', sample_rate: 16_000, num_channels: 1 }

export function readConfiguration(frame: string): Configuration | Refusal {
  const given = parseJson(frame)
  if (!isRecord(given)) return refusal(400, 'The first frame must be the configuration.')
  if ('api_key' in given) return refusal(400, 'The key belongs in the Authorization header.')
  // The comparison is strict: the number 16000 passes, the same digits as text do not.
  const wrong = Object.entries(SOUND).find(([name, value]) => given[name] !== value)
  if (wrong) return refusal(400, `${wrong[0]} must be ${wrong[1]}.`)
  // Only the sound fields have been checked; `language_hints` is passed on as the client sent it.
  return given as unknown as Configuration
}

function refusal(error_code: number, error_message: string): Refusal {
  return { error_code, error_message }
}
