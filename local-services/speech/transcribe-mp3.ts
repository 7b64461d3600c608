/*
 * Turns a whole MP3 clip into text in one call. With a relay, the clip is uploaded, a job is
 * polled until it ends, and both are deleted again; without one, mpg123 decodes it into the local
 * recogniser. Failures become HTTP errors, never an empty text.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'
import { jsonPost } from '../relay/provider-request.ts'
import type { SpeechRelay } from '../relay/speech-relay.ts'
import { HttpError } from '../router.ts'
import { startPocketSphinx } from './pocketsphinx/process.ts'

const ASYNC_MODEL = 'stt-async-v5'
const POLL_MS = 500
/**
 * 220 polls of 500 ms are 110 seconds of waiting, not counting the requests themselves.
 */
const MAX_POLLS = 220

/** The words of a clip: by the real provider with a relay, else by the local recogniser, which knows English. */
export function transcribeMp3(
  mp3: Uint8Array,
  languages: string[],
  relay: SpeechRelay | null,
): Promise<string> {
  return relay ? byProvider(mp3, languages, relay) : byPocketSphinx(mp3, languages)
}

async function byPocketSphinx(mp3: Uint8Array, languages: string[]): Promise<string> {
  // an empty text would pass for silence, and the clip would be deleted
  const unable = (why: string) => new HttpError(503, JSON.stringify({ error: why }))
  // An empty list names no language and passes, as does `['de', 'en']`; `['de']` alone is refused.
  if (languages.length > 0 && !languages.includes('en'))
    throw unable('Only English is recognised without a provider.')
  let text = ''
  let broke = false
  const recogniser = startPocketSphinx(
    ({ tokens }) => {
      // Guesses come again in later reports, so adding them would double words.
      for (const token of tokens) if (token.is_final) text += token.text
    },
    () => {
      broke = true
    },
  )
  const decoder = spawn(
    'mpg123',
    ['--quiet', '--stdout', '--mono', '--rate', '16000', '--encoding', 's16', '-'],
    { stdio: ['pipe', 'pipe', 'ignore'] },
  )
  // If mpg123 quits early, writing to it fails, and without a listener that error would end this
  // whole process. The exit code tells of the failure instead.
  decoder.stdin.on('error', () => {}).end(mp3)
  decoder.stdout.on('data', recogniser.feed)
  // "close" comes after the output has ended, so all sound is fed before `finish`. If mpg123 can't
  // be started, `once` rejects and the code becomes null.
  const [code] = await once(decoder, 'close').catch(() => [null])
  await recogniser.finish()
  if (code === null || broke)
    throw unable('The clip could not be transcribed: mpg123 and PocketSphinx are needed.')
  if (code !== 0) throw new HttpError(422, JSON.stringify({ error: 'This is no MP3 clip.' }))
  return text.trim()
}

async function byProvider(mp3: Uint8Array, languages: string[], relay: SpeechRelay): Promise<string> {
  const ask = async (path: string, init?: RequestInit) =>
    (await (await relay.request(path, init)).json()) as Record<string, string>
  const form = new FormData()
  form.set('file', new Blob([mp3 as Uint8Array<ArrayBuffer>], { type: 'audio/mpeg' }), 'clip.mp3')
  const file = await ask('/v1/files', { method: 'POST', body: form })
  const stored = [`/v1/files/${file.id}`]
  try {
    const order = {
      model: ASYNC_MODEL,
      file_id: file.id,
      ...(languages.length > 0 && { language_hints: languages }),
    }
    const job = `/v1/transcriptions/${(await ask('/v1/transcriptions', jsonPost(order))).id}`
    // The job goes in front of its file, so it is deleted first.
    stored.unshift(job)
    for (let polls = 0; polls < MAX_POLLS; polls++) {
      await sleep(POLL_MS)
      const { status, error_message } = await ask(job)
      // The transcript is fetched before `finally` deletes the job.
      if (status === 'completed') return (await ask(`${job}/transcript`)).text ?? ''
      if (status === 'error') throw new HttpError(422, JSON.stringify({ error: error_message }))
    }
    throw new HttpError(504, JSON.stringify({ error: 'The provider took too long.' }))
  } finally {
    // A failed deletion neither replaces the result nor keeps the next one from being tried.
    for (const path of stored) await relay.request(path, { method: 'DELETE' }).catch(() => {})
  }
}
