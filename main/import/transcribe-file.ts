/*
 * Turns a local recording into a transcript through the backend, which reads the audio from a blob
 * URL instead of receiving the file itself. The upload comes first, since its URL starts the job,
 * and the job value from that answer is then sent back with each poll until the transcript is
 * complete, refused or overdue. Start, poll and discard share one request helper that returns
 * status, raw text and parsed fields, so each caller decides what counts as failure. Progress
 * moves from 15 before the upload to 30 after it, then creeps up to 58 while polling.
 */
import { randomUUID } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { setTimeout as sleep } from 'node:timers/promises'
import type { ImportProgress, ImportTranscript } from '../../bridge/import.ts'
import type { Utterance } from '../../common/meeting.ts'
import { defaultSpeakerLabel } from '../../common/speakers/speaker-labels.ts'
import { fieldsOf, isRecord, listOf, parseJson } from '../../common/values.ts'
import type { BackendApi } from '../accounts/backend-api.ts'
import { relayedRefusal } from '../accounts/speech-refusal.ts'
import type { AccountScope } from '../basics/account-scope.ts'
import { timeoutSignal } from '../basics/timeout-signal.ts'
import type { BlobClient } from '../sync/blobs/blob-client.ts'
import { currentLanguage, mainText } from '../texts/main-text.ts'
import { importExtensionLabel, importMimeType } from './import-files.ts'

const IMPORT_POLL_INTERVAL_MS = 3000
const IMPORT_POLL_LIMIT_MS = 7_200_000
const REQUEST_TIMEOUT_MS = 120_000

export interface ImportBackend {
  backend: Pick<BackendApi, 'request' | 'getSupabaseBearer'>
  blobs: Pick<BlobClient, 'upload'>
}

/** Streams the file to the blob store, and waits until the backend has transcribed it from there. */
export async function transcribeImportFile(
  { backend, blobs }: ImportBackend,
  path: string,
  { userId, signal }: Pick<AccountScope, 'userId' | 'signal'>,
  onProgress: (progress: ImportProgress) => void,
): Promise<ImportTranscript> {
  const report = (percent: number) => onProgress({ stage: 'transcribing', percent })
  if (!userId) throw new Error(mainText('errors.signInEnded'))
  const file = await stat(path)
  // Folders and empty files are turned away before anything is uploaded.
  if (!file.isFile() || file.size === 0) throw new Error(mainText('importTranscribe.noAudio'))
  report(15)
  const extension = importExtensionLabel(path, 'bin')
  // The random name keeps two imports of the same file apart.
  const blobUrl = await blobs.upload({
    tokenRoute: '/api/import/tmp-upload',
    accessToken: await backend.getSupabaseBearer(),
    pathname: `transcribe-tmp/${userId.toLowerCase()}/${randomUUID()}.${extension}`,
    contentType: importMimeType(extension),
    body: chunksOf(path),
    signal,
  })
  report(30)
  // This also covers an accepted start whose answer has no job. The discard goes out without the
  // signal, so a cancelled import still sends it, and its own failure is swallowed so that the
  // first error reaches the caller.
  const job = await startJob(backend, blobUrl, signal).catch(async error => {
    // the recording must not stay in a public store that nobody will clear
    await postImportRequest(backend, { action: 'discard', blobUrl }).catch(() => {})
    throw error
  })

  // Checked only before each wait, so the last round may end somewhat after it.
  const deadline = Date.now() + IMPORT_POLL_LIMIT_MS
  for (let percent = 31; Date.now() < deadline; ) {
    // Cancelling ends the loop here: a poll that is aborted only yields null, and the next wait
    // then rejects.
    await sleep(IMPORT_POLL_INTERVAL_MS, null, { signal })
    // A failed request is retried in the next round, without moving the progress.
    const poll = await postImportRequest(backend, { action: 'poll', job }, signal).catch(() => null)
    if (!poll) continue
    if (poll.reply.status === 'completed') return importTranscriptOf(poll.reply.utterances)
    // Other HTTP failures, such as a 503 without an error status, count as passing and polling
    // goes on.
    if (poll.reply.status === 'error' || poll.status === 400 || poll.status === 401)
      throw (
        relayedRefusal(Number(poll.reply.refusal)) ??
        refusal(poll.status, String(poll.reply.error ?? '').slice(0, 200))
      )
    // The first unfinished poll reports 31, the 28th reaches 58, and later ones stay there.
    report(Math.min(58, percent++))
  }
  throw new Error(mainText('importTranscribe.timedOut'))
}

/** Opens the file only when it is read: a stream that fails while nobody listens would end the process. */
async function* chunksOf(path: string): AsyncGenerator<Uint8Array> {
  yield* createReadStream(path)
}

async function startJob(
  backend: ImportBackend['backend'],
  blobUrl: string,
  signal: AbortSignal,
): Promise<unknown> {
  const start = { action: 'start', blobUrl, locale: currentLanguage() }
  const { ok, status, text, reply } = await postImportRequest(backend, start, signal)
  if (!ok) throw refusal(status, text.slice(0, 300))
  if (!reply.job) throw new Error(mainText('importTranscribe.failed'))
  return reply.job
}

const refusal = (status: number, reason: string) =>
  new Error(`Import transcription failed (${status}): ${reason}`)

async function postImportRequest(backend: ImportBackend['backend'], body: object, signal?: AbortSignal) {
  const response = await backend.request('/api/import/transcribe-url', {
    body,
    // the time that the token takes counts too
    signal: timeoutSignal(REQUEST_TIMEOUT_MS, signal),
    withDevice: true,
  })
  // A body that breaks off reads as empty text, so the HTTP status still reaches the caller.
  const text = await response.text().catch(() => '')
  const reply = parseJson(text)
  return { ok: response.ok, status: response.status, text, reply: fieldsOf(reply) }
}

export function importTranscriptOf(lines: unknown): ImportTranscript {
  const utterances = listOf(lines)
    .filter(isRecord)
    .map(toUtterance)
    .filter(({ text }) => text)
  // A transcript without lines still gets one speaker.
  const speakerCount = Math.max(1, new Set(utterances.map(line => line.speaker_id)).size)
  // Lines may overlap, so the latest end counts, not the last line's: ends of 12 and 9 give 12, no
  // lines give 0.
  return {
    utterances,
    speakers: Array.from({ length: speakerCount }, (_, id) => ({ id, label: defaultSpeakerLabel(id) })),
    durationSec: utterances.reduce((last, { end }) => Math.max(last, end), 0),
  }
}

function toUtterance(line: Record<string, unknown>): Utterance {
  // Numbers given as strings aren't converted: "3.5" gets the fallback, as do null and NaN.
  const numberOr = (value: unknown, fallback: number) =>
    Number.isFinite(value) ? (value as number) : fallback
  // Also stands in for a missing end, which gives the line zero length.
  const start = numberOr(line.start, 0)
  return {
    id: randomUUID(),
    speaker_id: numberOr(line.speaker, 0),
    channel: 0,
    text: typeof line.transcript === 'string' ? line.transcript.trim() : '',
    start,
    end: numberOr(line.end, start),
    language: typeof line.language === 'string' && line.language ? line.language : 'ja',
    confidence: numberOr(line.confidence, 1),
    is_final: true,
    words: [],
  }
}
