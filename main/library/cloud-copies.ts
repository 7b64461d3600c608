import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type {
  ChatMessage,
  MeetingIndexEntry,
  MeetingMetadata,
  MeetingNotes,
  MeetingSpeaker,
  PartVersions,
  StoredLine,
  TranscriptFile,
} from '../../common/meeting.ts'
import { isUntitledTitle, UNTITLED } from '../../common/meeting-title.ts'
import { isPublishedHere, type ShareInfo } from '../../common/share.ts'
import { listOf, messageOf } from '../../common/values.ts'
import { base64UrlEncode } from '../accounts/sealing/encodings.ts'
import { keyFromText, newContentKey } from '../accounts/sealing/key-derivation.ts'
import { type Replacement, replaceFiles } from '../basics/atomic-file.ts'
import { mainText } from '../texts/main-text.ts'
import { type detailsOf, editedMetadata, metadataFile, transcriptSetAside } from './edit-meeting.ts'
import { claimedExtension } from './media-url.ts'
import {
  exists,
  getMeetingFolderName,
  indexEntry,
  readMetadata,
  readRecord,
  realDurationForMobile,
  transcriptFiles,
} from './meeting-folder.ts'
import { checkMeetingId } from './meeting-id.ts'
import type { ChangeHook, MeetingRegister } from './meeting-register.ts'

/** A meeting as it comes from the cloud or a share, opened. Anything but the id may be missing. */
export interface CloudMeeting {
  id: string
  title?: string | null
  /** Only for a title that the user typed, which no device may replace by a generated one. */
  title_source?: 'user'
  date?: string | null
  duration_seconds?: number | null
  languages_detected?: string[] | null
  speakers?: MeetingSpeaker[] | null
  utterances?: StoredLine[] | null
  summary?: string | null
  chat?: ChatMessage[] | null
  notes?: MeetingNotes | null
  origin?: string | null
  in_person?: boolean
  imported_from_share?: string
  audio_url?: string | null
  video_url?: string | null
  content_key?: string
  share_id?: string | null
  share_url?: string | null
  created_at?: string | null
  updated_at?: string | null
  part_versions?: PartVersions
  /** A transcript that gives way to this one, kept beside it. */
  replaced_transcript?: Pick<TranscriptFile, 'speakers' | 'utterances'>
}

/** The library's side of the sync. Nothing that is written here counts as a change to be pushed. */
export class CloudCopies {
  readonly #register: MeetingRegister
  readonly #saveFolder: () => Promise<string>

  constructor(register: MeetingRegister, saveFolder: () => Promise<string>) {
    this.#register = register
    this.#saveFolder = saveFolder
  }

  /** The hook is awaited before every save, edit and deletion that the user's other devices must learn of. */
  beforeChange(hook: ChangeHook): void {
    this.#register.beforeChange = hook
  }

  /** Creates the meeting without its recordings, and returns its folder. */
  async materializeCloudMeeting(
    row: CloudMeeting,
    extra: Partial<MeetingMetadata> = {},
    event: 'materialized' | 'restored' = 'materialized',
  ): Promise<string> {
    const register = this.#register
    const { userId } = register
    const id = checkMeetingId(row.id)
    const stated = metadataOf(row, null)
    const lines = listOf(row.utterances)
    const isMobile = ['mp4', 'm4a'].includes(claimedExtension(row.audio_url ?? ''))
    const metadata: MeetingMetadata = {
      ...stated,
      owner: register.ownerOf(userId),
      duration_seconds: realDurationForMobile(isMobile, stated.duration_seconds, lines),
      source: isMobile ? 'mobile' : undefined,
      audio_url: row.audio_url ?? undefined,
      ...extra,
    }
    const wanted = join(await this.#saveFolder(), getMeetingFolderName(metadata.date))
    const folder = await register.withMeetingLock(id, () =>
      register.fillFolder(id, userId, wanted, async folder => {
        const files = [...transcriptFiles(folder, stated, lines), ...(await sideFiles(folder, row))]
        await replaceFiles([...files, metadataFile(folder, metadata)])
        await register.index.addToIndex(
          { ...indexEntry(metadata, folder), created_at: enteredAtForPulledRow(row) },
          userId,
        )
      }),
    )
    if (register.userId === userId) register.emit(event, id)
    return folder
  }

  /** Lists the meeting again if its folder is there already; returns that. */
  async takeFolderIn(row: CloudMeeting, event: 'materialized' | 'restored'): Promise<string | null> {
    const { userId } = this.#register
    const id = checkMeetingId(row.id)
    const wanted = join(await this.#saveFolder(), getMeetingFolderName(row.date ?? ''))
    const folder = await this.#register.takeFolderIn(id, userId, wanted)
    if (folder && this.#register.userId === userId) this.#register.emit(event, id)
    return folder
  }

  /**
   * Writes a row over the local meeting; files that it doesn't carry stay. `rowFor` makes it, or null, while no edit
   * can come in between. Returns whether the meeting was overwritten.
   */
  async reconcileMeetingFromCloud(
    meetingId: string,
    rowFor: (local: Partial<MeetingMetadata>) => CloudMeeting | null | Promise<CloudMeeting | null>,
  ): Promise<boolean> {
    let isWritten = false
    try {
      await this.#register.edit(meetingId, async folder => {
        const local = await readMetadata(folder)
        const row = await rowFor(local ?? {})
        const metadata = row ? metadataOf(row, local) : local
        if (!metadata) return { files: [], row: { found: undefined }, isLocalOnly: true }
        const {
          id: _id,
          folder_path: _folder,
          created_at: _created,
          ...listed
        } = indexEntry(metadata, folder)
        if (!row) return { files: [], row: { ...listed, found: undefined }, isLocalOnly: true }
        isWritten = true
        const lines = listOf(row.utterances)
        const files = [...transcriptFiles(folder, metadata, lines), ...(await sideFiles(folder, row))]
        // last, because its "synced_at" says that the rest is there
        const all = [...files, metadataFile(folder, metadata)]
        return { files: all, row: { ...listed, found: undefined }, isLocalOnly: true }
      })
      return isWritten
    } catch (error) {
      console.error('[Sync] reconcileMeetingFromCloud failed:', meetingId, messageOf(error))
      return false
    }
  }

  /** Writes the transcript of a meeting that has lost it; what can't be written is fetched again after a restart. */
  async putTranscriptBack(meetingId: string, lines: readonly StoredLine[]): Promise<void> {
    if (await this.#register.savedFolder(meetingId, this.#register.userId)) return
    await this.#register
      .edit(meetingId, async folder => {
        const metadata = await readMetadata(folder)
        const isLost = metadata && !(await exists(join(folder, 'transcript.json')))
        return { files: isLost ? transcriptFiles(folder, metadata, lines) : [], isLocalOnly: true }
      })
      .catch(error => console.warn('[Sync] could not put a transcript back:', meetingId, messageOf(error)))
  }

  /** Untouched and empty: any row with content may replace it. */
  async isGhostMeeting(meetingId: string): Promise<boolean> {
    const folder = (await this.#register.find(meetingId))?.folder_path
    return folder !== undefined && this.isGhostFolder(folder, await readMetadata(folder))
  }

  async isGhostFolder(folder: string, metadata: MeetingMetadata | null): Promise<boolean> {
    if (!metadata || !isUntitledTitle(metadata.title) || metadata.title_source === 'user') return false
    if (
      metadata.expected_speakers != null ||
      metadata.in_person ||
      metadata.rediarized ||
      metadata.reprocessed_at
    )
      return false
    if ((await readFile(join(folder, 'summary.md'), 'utf8').catch(() => '')).trim()) return false
    return !(await readRecord<TranscriptFile>(join(folder, 'transcript.json')))?.utterances?.length
  }

  setSyncedAt(meetingId: string, synced_at: string, part_versions: PartVersions): Promise<void> {
    return this.#stamp(meetingId, metadata => ({ ...metadata, synced_at, part_versions }), { synced_at })
  }

  setGhostCheckedAt(meetingId: string, ghost_checked_at: string): Promise<void> {
    return this.#stamp(meetingId, metadata => ({ ...metadata, ghost_checked_at }))
  }

  async getContentKey(meetingId: string): Promise<Uint8Array | null> {
    const folder = (await this.#register.find(meetingId))?.folder_path
    return folder ? contentKeyForFolder(folder) : null
  }

  /** The first key stays for good. */
  async setContentKey(meetingId: string, key: string): Promise<void> {
    if (await this.getContentKey(meetingId)) return
    await this.#stamp(meetingId, metadata =>
      keyFromText(metadata.content_key) ? metadata : { ...metadata, content_key: key },
    )
  }

  /** Returns only a key that is on disk: what another one encrypted could never be opened. */
  async getOrCreateContentKey(meetingId: string): Promise<Uint8Array> {
    await this.setContentKey(meetingId, base64UrlEncode(newContentKey()))
    const key = await this.getContentKey(meetingId)
    if (!key) throw new Error(mainText('errors.meetingNotFound'))
    return key
  }

  /** A stamp that couldn't be written only makes the sync do its work again. */
  async #stamp(
    meetingId: string,
    edit: (metadata: MeetingMetadata) => MeetingMetadata,
    row?: Partial<MeetingIndexEntry>,
  ): Promise<void> {
    await this.#register
      .edit(meetingId, async folder => ({
        files: [await editedMetadata(folder, edit)],
        row,
        isLocalOnly: true,
      }))
      .catch(error => console.warn('[Sync] could not update the metadata of', meetingId, messageOf(error)))
  }
}

export async function contentKeyForFolder(folder: string): Promise<Uint8Array | null> {
  return keyFromText((await readMetadata(folder))?.content_key)
}

function enteredAtForPulledRow({ created_at, origin, date }: CloudMeeting): string {
  const time = Date.parse(created_at ?? '') || (origin !== 'uploaded' && Date.parse(date ?? '')) || Date.now()
  return new Date(time).toISOString()
}

function metadataOf(row: CloudMeeting, local: MeetingMetadata | null): MeetingMetadata {
  return {
    ...local,
    meeting_id: row.id,
    title: row.title || UNTITLED,
    title_source: row.title_source ?? local?.title_source,
    date: row.date ?? local?.date ?? new Date().toISOString(),
    duration_seconds: row.duration_seconds || local?.duration_seconds || 0,
    languages_detected: row.languages_detected ? listOf(row.languages_detected) : ['en'],
    speakers: listOf(row.speakers),
    origin: row.origin || local?.origin,
    // rows of older versions lack them
    in_person: row.in_person ?? local?.in_person,
    imported_from_share: row.imported_from_share ?? local?.imported_from_share,
    content_key: local?.content_key ?? row.content_key,
    synced_at: row.updated_at ?? undefined,
    part_versions: row.part_versions,
  } satisfies MeetingMetadata & Record<keyof ReturnType<typeof detailsOf>, unknown>
}

async function sideFiles(folder: string, row: CloudMeeting): Promise<Replacement[]> {
  const { id, summary, notes, share_id, share_url, updated_at } = row
  const files: Replacement[] = []
  const addJson = (name: string, value: object) => files.push([join(folder, name), value])
  if (summary) files.push([join(folder, 'summary.md'), summary])
  if (listOf(row.chat).length) addJson('chat.json', { meeting_id: id, updated_at, messages: row.chat })
  if (notes) addJson('notes.json', notes)
  if (row.replaced_transcript)
    files.push(transcriptSetAside(folder, { meeting_id: id, ...row.replaced_transcript }))
  // the file of the same share has its key and media, which no row carries
  const local = await readRecord<ShareInfo>(join(folder, 'share.json'))
  // and without the file of a published one, nobody could revoke it any more
  const isNewShare = share_id && share_url && local?.share_id !== share_id && !isPublishedHere(local)
  if (isNewShare) addJson('share.json', { share_id, url: share_url, shared_at: updated_at })
  return files
}
