/*
 * Uploads an audio file to the speech provider, starts a transcription job, asks for its status
 * about once a second and returns its tokens. The address of whatever was created is noted at
 * once, so that the cleanup reaches it whether the job succeeds, fails or runs out of time. A
 * large file on disk is first reduced to its sound, if it can be decoded.
 */
import { openAsBlob } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { DEFAULT_MODELS } from '../../../common/providers.ts'
import { wavHeader } from '../../../common/sound/wav.ts'
import { jsonPost } from '../../relay/provider-request.ts'
import type { SpeechRelay } from '../../relay/speech-relay.ts'
import { HttpError } from '../../router.ts'
import type { Token } from '../recognition.ts'
import { decodeAudio } from './decode-audio.ts'
import type { AudioFile } from './transcribe-file.ts'

const POLL_MS = 1000
const DEADLINE_MS = 900_000
/** A larger file is mostly pictures: `fetch` would hold them all, and the upload take long. */
const LARGE_BYTES = 2 ** 29

/** The provider keeps neither the file nor its transcript. */
export async function transcribeAtProvider(
  relay: SpeechRelay,
  audio: AudioFile,
  languageHints: string[],
): Promise<Token[]> {
  const request = async <T>(path: string, init?: RequestInit) =>
    (await (await relay.request(path, init)).json()) as T
  // Newest first, so that the transcription is deleted before the file it was made from.
  const created: string[] = []
  try {
    const form = new FormData()
    form.set('file', await fileOf(audio), 'audio')
    const file = await request<{ id: string }>('/v1/files', { method: 'POST', body: form })
    created.unshift(`/v1/files/${file.id}`)
    const job = await request<{ id: string }>(
      '/v1/transcriptions',
      jsonPost({
        model: DEFAULT_MODELS.modelSttFile,
        file_id: file.id,
        language_hints: languageHints,
        enable_speaker_diarization: true,
        enable_language_identification: true,
      }),
    )
    const address = `/v1/transcriptions/${job.id}`
    created.unshift(address)
    // The deadline is looked at only between rounds, after the pause. Any status but the two below
    // means another round.
    for (const deadline = Date.now() + DEADLINE_MS; Date.now() < deadline; await sleep(POLL_MS)) {
      const { status, error_message } = await request<{ status: string; error_message?: string }>(address)
      if (status === 'completed')
        return (await request<{ tokens?: Token[] }>(`${address}/transcript`)).tokens ?? []
      if (status === 'error') throw new HttpError(502, { error: error_message })
    }
    throw new HttpError(504, { error: 'The speech service took too long.' })
  } finally {
    // A failed deletion is swallowed, or it would replace the tokens or the error on their way
    // out.
    for (const address of created) await relay.request(address, { method: 'DELETE' }).catch(() => {})
  }
}

async function fileOf(audio: AudioFile): Promise<Blob> {
  if (typeof audio !== 'string') return new Blob([audio])
  const file = await openAsBlob(audio)
  if (file.size < LARGE_BYTES) return file
  // without a decoder the provider gets the whole file
  const sound = await decodeAudio(audio).catch(() => null)
  // Compressed sound can grow when decoded, so the original goes out unless the sound is smaller.
  return sound && sound.length < file.size ? new Blob([wavHeader(sound.length, 16_000), sound]) : file
}
