import { aadContentKey, aadMeetingBlob, aadMeetingMeta } from '../../../common/key-labels.ts'
import { base64UrlEncode } from '../../accounts/sealing/encodings.ts'
import {
  openSealedJson,
  type SealedString,
  sealJson,
  unwrapKey,
  wrapKey,
} from '../../accounts/sealing/sealed.ts'
import type { CloudMeeting } from '../../library/cloud-copies.ts'

/**
 * A row of the table "meetings". Version 2 leaves in plain text only what the backend needs to list, order and
 * soft-delete; version 1 has the content in plain columns.
 */
export interface CloudMeetingRow extends CloudMeeting {
  user_id?: string
  v?: number | null
  enc_key?: SealedString | null
  enc_meta?: SealedString | null
  enc_blob?: SealedString | null
  deleted_at?: string | null
}

export type MeetingContent = Omit<
  CloudMeeting,
  'id' | 'updated_at' | 'created_at' | 'content_key' | 'audio_url' | 'video_url' | 'replaced_transcript'
>

type SealedField = Exclude<keyof MeetingContent, 'date' | 'duration_seconds' | 'share_id' | 'share_url'>

/** Which sealed column has the field: "enc_meta" is enough to list a meeting. */
const SEALED_IN: Record<SealedField, 'meta' | 'blob'> = {
  title: 'meta',
  speakers: 'meta',
  languages_detected: 'meta',
  origin: 'meta',
  in_person: 'meta',
  imported_from_share: 'meta',
  title_source: 'meta',
  part_versions: 'meta',
  utterances: 'blob',
  summary: 'blob',
  chat: 'blob',
  notes: 'blob',
}

/** Has every field of the column, also those without a value, so that none of a row's plain columns shows through. */
function sealedFields(content: MeetingContent, column: 'meta' | 'blob'): Pick<MeetingContent, SealedField> {
  const fields = (Object.keys(SEALED_IN) as SealedField[]).filter(field => SEALED_IN[field] === column)
  return Object.fromEntries(fields.map(field => [field, content[field]]))
}

export function isEncryptedRow(row: Pick<CloudMeetingRow, 'v' | 'enc_key'>): boolean {
  return Boolean(row.enc_key) || (row.v ?? 1) >= 2
}

/** The row has no media, deletion or creation columns, so that an upsert keeps them. */
export async function sealMeetingRow(
  meetingId: string,
  userId: string,
  masterKey: Uint8Array,
  contentKey: Uint8Array,
  content: MeetingContent,
  updatedAt: string,
): Promise<CloudMeetingRow> {
  const origin = content.origin || undefined
  const notes = content.notes ?? undefined
  return {
    id: meetingId,
    user_id: userId,
    date: content.date,
    duration_seconds: Math.round(Number(content.duration_seconds)) || 0,
    // these erase the plain content of a version 1 row
    ...{ title: null, languages_detected: null, speakers: null, utterances: null, summary: null, chat: null },
    ...(origin ? { origin } : {}),
    share_id: content.share_id ?? null,
    share_url: content.share_url ? stripFragment(content.share_url) : null,
    updated_at: updatedAt,
    v: 2,
    enc_key: await wrapKey(masterKey, contentKey, aadContentKey(meetingId)),
    enc_meta: await sealJson(
      contentKey,
      { ...sealedFields(content, 'meta'), origin },
      aadMeetingMeta(meetingId),
    ),
    enc_blob: await sealJson(
      contentKey,
      { ...sealedFields(content, 'blob'), summary: content.summary ?? null, notes },
      aadMeetingBlob(meetingId),
    ),
  }
}

export async function openMeetingRow(
  masterKey: Uint8Array,
  row: CloudMeetingRow,
): Promise<{ contentKey: Uint8Array; row: CloudMeetingRow }> {
  const { id, enc_key, enc_meta, enc_blob } = row
  if (!enc_key || !enc_meta) throw new Error(`e2ee: v2 row ${id} is missing enc_key/enc_meta`)
  const contentKey = await unwrapKey(masterKey, enc_key, aadContentKey(id))
  const meta = await openSealedJson<MeetingContent>(contentKey, enc_meta, aadMeetingMeta(id))
  const blob: MeetingContent = enc_blob
    ? await openSealedJson<MeetingContent>(contentKey, enc_blob, aadMeetingBlob(id))
    : { utterances: [], summary: null, chat: null }
  const opened = {
    ...sealedFields(meta, 'meta'),
    ...sealedFields(blob, 'blob'),
    title: typeof meta.title === 'string' ? meta.title : '',
  }
  return { contentKey, row: { ...row, ...opened, content_key: base64UrlEncode(contentKey) } }
}

/** The fragment of a share link is its key. */
function stripFragment(url: string): string {
  return url.split('#', 1)[0] ?? url
}

const BATCH_ROWS = 10
const BATCH_SECONDS = 7200
const UNKNOWN_SECONDS = 1800

/** Whole rows grow with the length of their meeting, so a request asks for a bounded amount of it. */
export function batchIdsByDuration(
  ids: readonly string[],
  durations: ReadonlyMap<string, number | null | undefined>,
): string[][] {
  const batches: string[][] = []
  let sum = Infinity
  for (const id of ids) {
    const listed = durations.get(id) ?? Number.NaN
    const seconds = Number.isFinite(listed) && listed >= 0 ? listed : UNKNOWN_SECONDS
    const batch = batches.at(-1)
    const fits =
      batch && batch.length < BATCH_ROWS && seconds < BATCH_SECONDS && sum + seconds <= BATCH_SECONDS
    if (fits) batch.push(id)
    else batches.push([id])
    sum = seconds >= BATCH_SECONDS ? Infinity : (fits ? sum : 0) + seconds
  }
  return batches
}
