/*
 * Sends a whole audio file to the backend in one request and turns the reply into transcript lines
 * in order of time, with a list of who speaks in them. The reply counts as unknown data: entries
 * that aren't records are dropped, and fields of the wrong type become 0 or an empty text. A
 * refused request throws, while a reply without a line of text gives null.
 */
import { randomUUID } from 'node:crypto'
import type { MeetingSpeaker, Utterance } from '../../common/meeting.ts'
import { isRecord } from '../../common/values.ts'
import type { BackendApi } from '../accounts/backend-api.ts'
import type { Device } from '../accounts/device.ts'

/**
 * One limit for the whole exchange, reading the reply included.
 */
const TIMEOUT_MS = 300_000

export interface BatchBackend {
  webBase: string
  backend: Pick<BackendApi, 'getSupabaseBearer'>
  device: Pick<Device, 'buildDeviceHeaders'>
}

/** Has the backend transcribe a small audio file; null when nothing was said. */
export async function transcribeBytes(
  { webBase, backend, device }: BatchBackend,
  audio: Uint8Array,
): Promise<{ utterances: Utterance[]; speakers: MeetingSpeaker[] } | null> {
  if (audio.length === 0) return null
  const response = await fetch(`${webBase}/api/transcribe`, {
    method: 'POST',
    headers: {
      ...(await device.buildDeviceHeaders()),
      Authorization: `Bearer ${await backend.getSupabaseBearer()}`,
      'Content-Type': 'application/octet-stream',
    },
    body: audio,
    signal: AbortSignal.timeout(TIMEOUT_MS),
  })
  if (!response.ok) throw new Error(`transcribe-bytes failed (${response.status})`)
  const answer: unknown = await response.json()
  const lines = isRecord(answer) && Array.isArray(answer.utterances) ? answer.utterances.filter(isRecord) : []
  const utterances = lines
    .map(toUtterance)
    .filter(({ text }) => text)
    .sort((a, b) => a.start - b.start)
  // Taken from the lines that are left, so whoever has only blank lines isn't listed. Lines of
  // speakers 2, 0 and 2 give the ids 0 and 2, labelled "Speaker 1" and "Speaker 3".
  const ids = [...new Set(utterances.map(line => line.speaker_id))].sort((a, b) => a - b)
  return ids.length ? { utterances, speakers: ids.map(id => ({ id, label: `Speaker ${id + 1}` })) } : null
}

function toUtterance({
  speaker,
  transcript,
  start,
  end,
  language,
  confidence,
}: Record<string, unknown>): Utterance {
  const number = (value: unknown) => (typeof value === 'number' ? value : 0)
  const text = (value: unknown) => (typeof value === 'string' ? value.trim() : '')
  return {
    id: randomUUID(),
    speaker_id: number(speaker),
    channel: 1,
    text: text(transcript),
    start: number(start),
    end: number(end),
    language: text(language),
    confidence: number(confidence),
    is_final: true,
    words: [],
  }
}
