/*
 * Takes an uploaded file, transcribes it in the background and lets the client ask for the status
 * and then the transcript. Both stores are maps keyed by the speech key and a random id together,
 * so an id that belongs to another key looks the same as an unknown one. `route` checks the key
 * before a handler runs.
 */
import { randomUUID } from 'node:crypto'
import { HOUR_MS } from '../../../common/clock.ts'
import { messageOf } from '../../../common/values.ts'
import { HttpError, json, type Route } from '../../router.ts'
import type { Token } from '../recognition.ts'
import type { FileTranscriber } from './transcribe-file.ts'

/** What a client that crashed never deleted. */
const KEPT_MS = HOUR_MS

/**
 * A job starts as `processing` and changes once: `tokens` comes with `completed`, `error_message`
 * with `error`.
 */
interface Job {
  status: 'processing' | 'completed' | 'error'
  error_message?: string
  tokens?: Token[]
}

/** The speech service's asynchronous file API. Files stay in memory, and only the key that made one can reach it. */
export function fileApiRoutes(
  transcribeFile: FileTranscriber,
  isSpeechKey: (key: string) => boolean,
): Route[] {
  const files = new Map<string, Uint8Array>()
  const jobs = new Map<string, Job>()
  const route = (
    method: Route['method'],
    path: string,
    answer: (key: string, id: string, request: Request) => unknown,
  ): Route => ({
    method,
    path: `/speech/v1${path}`,
    answer: async (request, { params }) => {
      // The pattern allows no blank in the key, so the space that joins key and id in the stores
      // is unambiguous.
      const key = /^Bearer (\S+)$/.exec(request.headers.get('Authorization') ?? '')?.[1]
      if (!key || !isSpeechKey(key)) throw refusal(401, 'The key is not valid.')
      return json(await answer(key, params.id ?? '', request))
    },
  })
  return [
    route('POST', '/auth/temporary-api-key', key => ({ api_key: key })),
    route('POST', '/files', async (key, _, request) => {
      // A body that is no form counts as one without a file, and a plain text field named `file`
      // is refused as well.
      const file = (await request.formData().catch(() => null))?.get('file')
      if (!(file instanceof Blob)) throw refusal(400, 'The form has no file.')
      return add(files, key, await file.bytes())
    }),
    route('POST', '/transcriptions', async (key, _, request) => {
      const { file_id, language_hints } = (await request.json()) as {
        file_id: string
        language_hints?: string[]
      }
      const job: Job = { status: 'processing' }
      // Not awaited, so the client gets its id at once and polls. Both outcomes are written into
      // the very object stored below, and the second handler keeps a failure from becoming an
      // unhandled rejection. An unknown file throws in `find` before any job is stored.
      transcribeFile(find(files, key, file_id), language_hints).then(
        tokens => Object.assign(job, { status: 'completed', tokens }),
        error => Object.assign(job, { status: 'error', error_message: messageOf(error) }),
      )
      return add(jobs, key, job)
    }),
    route('GET', '/transcriptions/:id', (key, id) => ({ ...find(jobs, key, id), tokens: undefined })),
    route('GET', '/transcriptions/:id/transcript', (key, id) => {
      // A failed job has no tokens either and also answers 409; its reason is in the status route.
      const { tokens } = find(jobs, key, id)
      if (!tokens) throw refusal(409, 'The transcription is not completed.')
      return { tokens }
    }),
    route('DELETE', '/transcriptions/:id', (key, id) => ({ deleted: jobs.delete(`${key} ${id}`) })),
    route('DELETE', '/files/:id', (key, id) => ({ deleted: files.delete(`${key} ${id}`) })),
  ]
}

function add<T>(store: Map<string, T>, key: string, value: T): { id: string } {
  const id = randomUUID()
  store.set(`${key} ${id}`, value)
  // The hour counts from storing, and reading does not extend it. `unref` lets the process exit
  // while timers are pending, and a timer for an entry already deleted does nothing.
  setTimeout(store.delete.bind(store), KEPT_MS, `${key} ${id}`).unref()
  return { id }
}

function find<T>(store: Map<string, T>, key: string, id: string): T {
  const value = store.get(`${key} ${id}`)
  if (!value) throw refusal(404, 'Not found.')
  return value
}

function refusal(status: number, error_message: string): HttpError {
  return new HttpError(status, JSON.stringify({ error_message }))
}
