/*
 * Turns an uploaded file into spoken lines in the background. A client uploads under its own
 * temporary path, starts a job with the file's URL and polls by the job's id until the state is no
 * longer `processing`; `discard` removes a file that won't be transcribed. Jobs live in memory, so
 * a restart forgets them.
 */
import { randomUUID } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { messageOf } from '../../common/values.ts'
import type { Accounts } from '../accounts/accounts.ts'
import type { BlobStore, StoredBlob } from '../blobs/blob-store.ts'
import { uploadGrantRoute } from '../blobs/routes.ts'
import { fieldsIn, HttpError, json, type Route, signedInRoutes } from '../router.ts'
import { linesOf, type SpokenLine } from '../speech/files/lines.ts'
import type { FileTranscriber } from '../speech/files/transcribe-file.ts'

/** Long enough for a poll whose reply was lost to be repeated. */
const KEEP_RESULT_MS = 600_000

/**
 * Sent to the client as it stands; `refusal` is the HTTP status of a failure that had one.
 */
type JobState =
  | { status: 'processing' }
  | { status: 'completed'; utterances: SpokenLine[] }
  | { status: 'error'; error: string; refusal?: number }

const isTemporary = (userId: string, pathname: string) =>
  pathname.startsWith(`transcribe-tmp/${userId.toLowerCase()}/`)

/** A file is uploaded to the blob store, transcribed from there as a polled job, and deleted. */
export function importRoutes(accounts: Accounts, blobs: BlobStore, transcribe: FileTranscriber): Route[] {
  const jobs = new Map<string, { userId: string; state: JobState }>()

  async function run(id: string, blob: StoredBlob, locale: unknown): Promise<void> {
    const job = { userId: blob.userId, state: { status: 'processing' } as JobState }
    // Runs before the first `await`, so the job can be polled as soon as its id is sent.
    jobs.set(id, job)
    try {
      blobs.unpublish(blob)
      const tokens = await transcribe(blob.path, locale === 'ja' ? ['ja', 'en'] : ['en'])
      job.state = { status: 'completed', utterances: linesOf(tokens) }
    } catch (error) {
      const refusal = error instanceof HttpError ? error.status : undefined
      job.state = { status: 'error', error: messageOf(error), refusal }
    }
    // The file goes after success and failure alike. An error here is swallowed, or the timer
    // below would not be set and the job would stay for good.
    await rm(blob.path, { force: true }).catch(() => {})
    // Counted from the end of the work, and `unref` keeps the timer from holding the process open.
    setTimeout(() => jobs.delete(id), KEEP_RESULT_MS).unref()
  }

  return [
    uploadGrantRoute(blobs, '/api/import/tmp-upload', isTemporary),
    ...signedInRoutes(accounts, {
      'POST /api/import/transcribe-url': async (request, { account: { id: userId } }) => {
        const { action, blobUrl, locale, job: jobId } = await fieldsIn(request)
        if (action === 'poll') {
          const job = jobs.get(String(jobId))
          // Somebody else's job gets the same answer as one that doesn't exist.
          return job?.userId === userId ? json(job.state) : json({ error: 'unknown_job' }, 400)
        }
        const blob = blobs.findByUrl(String(blobUrl))
        // Stands before `discard` and `start`, so neither can touch a file outside the account's
        // own temporary path.
        if (!blob || !isTemporary(userId, blob.pathname)) return json({ error: 'bad_blob_url' }, 400)
        if (action === 'discard') return blobs.remove(blob).then(() => json({}))
        if (action !== 'start') return json({ error: 'bad_request' }, 400)
        const job = randomUUID()
        // Not awaited, since the client polls; `run` records a failed transcription in the job's
        // state.
        void run(job, blob, locale)
        return json({ job })
      },
    }),
  ]
}
