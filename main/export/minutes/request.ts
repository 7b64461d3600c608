/*
 * Turns a stored meeting into the body of a minutes export, posts it to the backend and hands back
 * the document as a file name and bytes. The payload is built in a step of its own, and the same
 * value later helps to name the file. Refusals, broken connections and empty answers all come back
 * as an Attempt with a code, so a caller branches on `ok` instead of catching.
 */
import type { MeetingData } from '../../../common/meeting.ts'
import { isUntitledTitle } from '../../../common/meeting-title.ts'
import {
  isExportableLine,
  MINUTES_MAX_BODY_BYTES,
  type MinutesErrorCode,
  type MinutesExportRequest,
  type MinutesOptions,
} from '../../../common/minutes.ts'
import { ownNameIn } from '../../../common/speakers/speaker-labels.ts'
import { withoutStandInNotice } from '../../../common/summary/summary-text.ts'
import { isRecord, parseJson } from '../../../common/values.ts'
import { type BackendApi, SignInEndedError } from '../../accounts/backend-api.ts'
import { relabelSelfSpeakers, replaceMeInSummary } from '../../sharing/links/payload.ts'
import { minutesFileName } from './file-name.ts'

const MINUTES_TIMEOUT_MS = 120_000
const RETRY_AFTER_MS = { min: 1000, max: 600_000 }

export interface MinutesFile {
  name: string
  bytes: Buffer
}

export type Attempt =
  ({ ok: true } & MinutesFile) | { ok: false; code: MinutesErrorCode; retryAfterMs?: number | null }

export function minutesPayload(
  data: MeetingData,
  { format, lang }: MinutesOptions,
  profileName: string | null,
): MinutesExportRequest {
  // One owner name goes into both the summary and the speaker labels, so that the two call the
  // user the same.
  const ownerName = ownNameIn(data.metadata, profileName)
  const { meeting_id, title, date, duration_seconds } = data.metadata
  const finite = (value: number) => (Number.isFinite(value) ? value : null)
  return {
    format,
    lang,
    meeting: {
      id: meeting_id,
      title: isUntitledTitle(title) ? '' : title,
      date,
      durationSec: finite(duration_seconds),
      summary: replaceMeInSummary(withoutStandInNotice(data.summary), ownerName),
      speakers: relabelSelfSpeakers(data.metadata, ownerName),
      utterances: data.utterances
        .filter(isExportableLine)
        .map(({ speaker_id, start, end, text }) => ({ speaker_id, start, end: finite(end), text })),
    },
  }
}

/** Has the backend make one document. Never throws. */
export async function requestMinutes(
  backend: Pick<BackendApi, 'request'>,
  request: MinutesExportRequest,
  { signal, isBulk }: { signal: AbortSignal; isBulk: boolean },
): Promise<Attempt> {
  const body = JSON.stringify(request)
  // Counted in UTF-8 bytes, because a Japanese character adds one to `length` but three to the
  // body. A body over the limit is turned down before anything is sent.
  if (Buffer.byteLength(body) > MINUTES_MAX_BODY_BYTES) return { ok: false, code: 'too_large' }
  const logged = isBulk ? '[Minutes] bulk export' : '[Minutes] export'
  try {
    const response = await backend.request('/api/minutes/export', {
      headers: {
        'Content-Type': 'application/json',
        'X-Tavrine-Surface': 'desktop',
        ...(isBulk ? { 'X-Tavrine-Bulk': '1' } : {}),
      },
      body,
      timeoutMs: MINUTES_TIMEOUT_MS,
      signal,
    })
    if (!response.ok) {
      const code = minutesRefusalCode(response.status, parseJson(await response.text().catch(() => '')))
      console.warn(`${logged} refused:`, response.status, code)
      return {
        ok: false,
        code,
        retryAfterMs: parseRetryAfter(response.headers.get('Retry-After'), Date.now()),
      }
    }
    const bytes = Buffer.from(await response.arrayBuffer())
    if (bytes.length === 0) return { ok: false, code: 'failed' }
    return { ok: true, name: minutesFileName(response.headers, request), bytes }
  } catch (error) {
    if (error instanceof SignInEndedError) return { ok: false, code: 'sign_in_required' }
    const { name } = error as Error
    // A cancel by the caller isn't logged, but an AbortError still maps to 'timeout' below, so a
    // caller that cancels has to look at its own signal to tell the two apart.
    if (!signal.aborted) console.warn(`${logged} request failed:`, name)
    return { ok: false, code: name === 'TimeoutError' || name === 'AbortError' ? 'timeout' : 'offline' }
  }
}

const REFUSALS = [
  [413, 'too_large'],
  [401, 'sign_in_required'],
  [429, 'rate_limited'],
] as const

function minutesRefusalCode(status: number, body: unknown): MinutesErrorCode {
  const error = isRecord(body) ? body.error : null
  // Status or error word is enough, and the first row that fits wins: a 500 whose body says
  // 'rate_limited' gives 'rate_limited', a 500 without a known word gives 'failed'.
  return REFUSALS.find(refusal => refusal[0] === status || refusal[1] === error)?.[1] ?? 'failed'
}

export function parseRetryAfter(value: string | null, now: number): number | null {
  const text = value?.trim() ?? ''
  // The header holds either seconds or a date: "30" gives 30000, a date its distance from `now`.
  // Empty or unreadable text ends as NaN and so as null, while "0" or a past date is raised to
  // 1000 and "3600" is cut to 600000.
  const ms = /^\d+(\.\d+)?$/.test(text) ? Number(text) * 1000 : Date.parse(text) - now
  return Number.isNaN(ms) ? null : Math.min(RETRY_AFTER_MS.max, Math.max(RETRY_AFTER_MS.min, Math.round(ms)))
}
