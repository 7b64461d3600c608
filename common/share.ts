import { isRecord } from './values.ts'

const MAX_NAME_CHARS = 500
const MAX_LANGUAGES = 100
const MAX_LINE_CHARS = 100_000
/** Except those that some scripts and emoji are spelt with. */
const INVISIBLE = /(?!\u200c|\u200d|\ufe0f)\p{Default_Ignorable_Code_Point}/gu
/** Browsers take minutes to break thousands of "。" into lines. */
const SIGNS_IN_A_ROW = /([^\p{L}\p{N}\s]{200})[^\p{L}\p{N}\s]+/gu

/** The share key, sealed under a key that is derived from the share's password. */
export interface SharePasswordWrap {
  salt: string
  iter: number
  wrapped_sk: string
}

/** "share.json" of a meeting folder. The copy that a pull writes has only the first three fields. */
export interface ShareInfo {
  share_id: string
  url: string
  shared_at?: string
  share_key?: string
  /** The shared object, and the size of the local file that it was made from. */
  audio_url?: string
  audio_size?: number
  video_url?: string
  video_size?: number
  /** Absent until the share has been published from this device. */
  password_protected?: boolean
  share_pw?: SharePasswordWrap
  expires_at?: string | null
  /** Of what was published last: tells whether the meeting says something else by now. */
  content_hash?: string
}

/** What the backend stores and serves for a share. */
export interface ShareEnvelope {
  id: string
  v: 2
  enc_payload: string
  pw?: SharePasswordWrap
  expires_at?: string
}

/** The shared content. No entity link, voice hint or embedding is in it. */
export interface SharePayload {
  version: 1
  id: string
  title: string
  date: string
  duration_seconds: number
  languages_detected: string[]
  speakers: Array<{ id: number; label: string }>
  owner_name?: string
  summary: string | null
  utterances: Array<{ speaker_id: number; text: string; start: number }>
  audio_url: string | null
  video_url: string | null
  shared_at: string
}

export interface ShareOptions {
  /** Absent keeps the password as it is; an empty text removes it. */
  password?: string
  /** Absent keeps the expiry as it is; null removes it. */
  expiresAt?: string | null
  includeAudio?: boolean
  /** Wins over the audio. */
  includeVideo?: boolean
  /** Publishes although a link from elsewhere stops working by it. */
  replace?: boolean
}

export interface ShareImportResult {
  meetingId: string
  alreadyImported: boolean
  /** What became of the shared speakers. */
  attribution: { self: number; linked: number; created: number; ambiguousResolved: number }
}

/** Not a link that was only prepared, nor the keyless copy that a pull writes. */
export function isPublishedHere(share: ShareInfo | null): share is ShareInfo {
  return Boolean(share?.share_key) && share?.password_protected !== undefined
}

/** Anything else that the backend serves for a share is a payload from before the encryption. */
export function isSealedEnvelope(value: unknown): value is ShareEnvelope {
  return isRecord(value) && Number(value.v ?? 1) >= 2 && typeof value.enc_payload === 'string'
}

/** A payload is a stranger's input: every field gets its type here. Null when it isn't a meeting at all. */
export function readSharePayload(value: unknown): SharePayload | null {
  if (!isRecord(value) || !Array.isArray(value.utterances) || !Array.isArray(value.speakers)) return null
  const text = (field: unknown) =>
    typeof field === 'string' ? field.replace(INVISIBLE, '').replace(SIGNS_IN_A_ROW, '$1') : ''
  // these go into the meeting list and the contacts, which are read whole
  const name = (field: unknown) => text(field).slice(0, MAX_NAME_CHARS)
  const seconds = (field: unknown) => (typeof field === 'number' && field > 0 && field < 1e7 ? field : 0)
  const speakerId = (field: unknown) => (Number.isSafeInteger(field) ? Math.max(0, field as number) : 0)
  const languages = Array.isArray(value.languages_detected) ? value.languages_detected : []
  return {
    version: 1,
    id: text(value.id),
    title: name(value.title),
    // one of the future would stay above all others
    date: new Date(Math.min(Date.parse(name(value.date)) || Date.now(), Date.now())).toISOString(),
    duration_seconds: seconds(value.duration_seconds),
    languages_detected: languages.slice(0, MAX_LANGUAGES).map(name).filter(Boolean),
    speakers: value.speakers
      .filter(isRecord)
      .map(({ id, label }) => ({ id: speakerId(id), label: name(label) })),
    owner_name: name(value.owner_name) || undefined,
    summary: text(value.summary) || null,
    utterances: value.utterances.filter(isRecord).map(line => ({
      speaker_id: speakerId(line.speaker_id),
      text: text(line.text).slice(0, MAX_LINE_CHARS),
      start: seconds(line.start),
    })),
    audio_url: text(value.audio_url) || null,
    video_url: text(value.video_url) || null,
    shared_at: text(value.shared_at),
  }
}
