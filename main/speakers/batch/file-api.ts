/*
 * Sends a recording to the transcription service and waits for its tokens: it uploads a WAV file,
 * creates a transcription from it, polls until that is done and fetches the transcript. Each
 * address made on the way is noted in `created`, so the deletion at the end knows what to remove
 * however far the steps got. An abort of the signal ends the running request or the pause between
 * polls.
 */
import { setImmediate, setTimeout as sleep } from 'node:timers/promises'
import { SAMPLE_RATE, toPcm16 } from '../../../common/sound/pcm.ts'
import { wavHeader } from '../../../common/sound/wav.ts'
import { unhurried } from '../../../platform/unhurried.ts'
import { STT_CONTEXT_TERMS } from '../../speech/service-protocol.ts'
import { recordOf, requestSignal } from './backend-requests.ts'

const POLL_MS = 2000
const DEADLINE_MS = 900_000
const PIECE_SAMPLES = 2 ** 18

interface FileApiRequest {
  api: string
  key: string
  model: string
  languageHints: string[]
  signal: AbortSignal
}

/** Returns the service's tokens. Whatever happens, the recording and its transcript are deleted there. */
export async function transcribeFile(
  samples: Float32Array,
  { api, key, model, languageHints, signal }: FileApiRequest,
): Promise<unknown> {
  const headers = { Authorization: `Bearer ${key}` }
  // `init` comes after `headers`, so headers passed by a caller replace the default ones and must
  // repeat the authorization.
  const request = async (step: string, path: string, init: RequestInit = {}) =>
    recordOf(
      await fetch(api + path, { headers, ...init, signal: requestSignal(signal), ...unhurried }),
      `STT batch ${step} failed`,
    )
  const created: string[] = []
  const create = async (step: string, path: string, init: RequestInit) => {
    const { id } = await request(step, path, { method: 'POST', ...init })
    if (typeof id !== 'string' || !id) throw new Error(`STT batch ${step} returned no id`)
    const address = `${path}/${encodeURIComponent(id)}`
    // Newest first, so the transcription is deleted before its file.
    created.unshift(address)
    return { id, address }
  }
  const cleanUp = async () => {
    // Sent without the account's signal, so that an abort does not stop the deletions too; a
    // failed one does not hold back the next.
    for (const address of created) await fetch(api + address, { method: 'DELETE', headers }).catch(() => {})
  }

  try {
    // No content type is set for the form, since `fetch` adds it together with the boundary.
    const form = new FormData()
    form.set('file', await wavFile(samples), 'audio.wav')
    const file = await create('upload', '/v1/files', { body: form })
    const { address } = await create('create', '/v1/transcriptions', {
      headers: { ...headers, 'Content-Type': 'application/json' },
      body: JSON.stringify({
        model,
        language_hints: languageHints,
        enable_speaker_diarization: true,
        enable_language_identification: true,
        context: { terms: STT_CONTEXT_TERMS },
        file_id: file.id,
      }),
    })
    const deadline = Date.now() + DEADLINE_MS
    for (;;) {
      const { status, error_message } = await request('poll', address)
      // Awaited here, so the transcript is in hand before `finally` starts the deletions.
      if (status === 'completed') return (await request('transcript fetch', `${address}/transcript`)).tokens
      if (status === 'error') throw new Error(`STT batch error: ${error_message || 'unknown'}`)
      // Checked after the status, so a result that arrives late still counts.
      if (Date.now() > deadline) throw new Error('STT batch timed out')
      await sleep(POLL_MS, undefined, { signal })
    }
  } finally {
    void cleanUp()
  }
}

/** Built in pieces, with a turn of the main loop between them. */
async function wavFile(samples: Float32Array): Promise<Blob> {
  const pieces = [new Blob([wavHeader(samples.length * 2, SAMPLE_RATE)])]
  for (let at = 0; at < samples.length; at += PIECE_SAMPLES) {
    // The last piece may be shorter: 300,000 samples give 262,144 and 37,856.
    const piece = new Int16Array(Math.min(PIECE_SAMPLES, samples.length - at))
    for (let i = 0; i < piece.length; i++) piece[i] = toPcm16(samples[at + i]!)
    pieces.push(new Blob([piece]))
    await setImmediate()
  }
  return new Blob(pieces, { type: 'audio/wav' })
}
