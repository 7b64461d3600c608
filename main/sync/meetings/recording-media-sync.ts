/*
 * Brings the recordings of an account's meetings into line between their local folders and the
 * URLs in their cloud rows. A full pass, a check of one meeting and the downloads for newly
 * arrived meetings all end in the same per-meeting lock, so work on one folder never overlaps. A
 * reconciling pass compares each medium with its row, moves what is needed, and remembers the
 * meeting as settled only when neither medium asks for another look. Failures of a single medium
 * are logged and leave the others to go on, while an aborted session ends the pass.
 */
import { stat } from 'node:fs/promises'
import type { MediaSyncCounts } from '../../../bridge/sync.ts'
import type { MediaKind } from '../../../common/key-labels.ts'
import { messageOf } from '../../../common/values.ts'
import { KeyedLock } from '../../basics/keyed-lock.ts'
import { contentKeyForFolder } from '../../library/cloud-copies.ts'
import { encryptedMediaName, urlExtension } from '../../library/media-url.ts'
import { exists, findAudioFile, findVideoFile } from '../../library/meeting-folder.ts'
import { type Download, downloadMedia, uploadEncryptedFile } from '../media/transfer.ts'
import { decideMediaTransfer, mediaExtension, PROBE_SIZE_BELOW_BYTES } from '../media/transfer-rules.ts'
import type { MediaRow } from './meeting-table.ts'
import type { SyncSession } from './session.ts'

/**
 * Passed along by reconciling only; downloads for newly arrived meetings set no minimum.
 */
const SMALLEST_DOWNLOAD_BYTES = 2049
const PARALLEL_DOWNLOADS = 3
export const MEDIA_KINDS = ['audio', 'video'] as const

export function findMediaFile(folder: string, kind: MediaKind): Promise<string | null> {
  return kind === 'audio' ? findAudioFile(folder) : findVideoFile(folder)
}

/** Moves the recordings of one account's meetings: audio both ways, screen videos only down. */
export class RecordingMediaSync {
  readonly #session: SyncSession
  /**
   * Keyed by meeting id. Whoever waits here looks for the files only after its turn has come, and
   * so finds what the one before it wrote.
   */
  readonly #lock = new KeyedLock()
  /** The URLs and folder with which a meeting last needed nothing more, so a pull needn't look at every folder. */
  readonly #settled = new Map<string, string>()
  #running = false

  constructor(session: SyncSession) {
    this.#session = session
  }

  /**
   * A call during a running pass returns zero counts at once instead of waiting for that pass.
   */
  async reconcileAll(): Promise<MediaSyncCounts> {
    const counts = { uploaded: 0, downloaded: 0 }
    if (this.#running) return counts
    this.#running = true
    try {
      const rows = await this.#session.table.listMedia()
      const folders = new Map(
        (await this.#session.library.getMeetingsList()).map(entry => [entry.id, entry.folder_path]),
      )
      for (const row of rows) {
        const folder = folders.get(row.id)
        // A meeting without a local folder loses its mark, so that it is looked at again should it
        // return to the same folder with the same URLs.
        if (!folder) this.#settled.delete(row.id)
        else if (this.#settled.get(row.id) !== signature(row, folder) && (await exists(folder)))
          await this.#reconcileMeeting(row, folder, counts)
      }
      return this.#announce(counts)
    } finally {
      this.#running = false
    }
  }

  /**
   * Dropping the mark first means that the meeting stays due for the next full pass if this
   * attempt fails. It doesn't heed a running full pass; the lock keeps the two apart.
   */
  async reconcileOne(meetingId: string): Promise<void> {
    this.#settled.delete(meetingId)
    const row = await this.#session.table.read(meetingId, 'id, audio_url, video_url')
    const folder = await this.#session.library.meetingFolder(meetingId)
    if (row && folder)
      this.#announce(await this.#reconcileMeeting(row, folder, { uploaded: 0, downloaded: 0 }))
  }

  async downloadNewRecordings(created: Array<{ row: MediaRow; folder: string }>): Promise<void> {
    for (const { row } of created) this.#settled.delete(row.id)
    // One iterator, shared by all workers, hands out each meeting once. With five meetings, three
    // start together and the fourth goes to whichever worker is free first; a plain array would
    // make every worker go through all five.
    const waiting = created.filter(({ row }) => row.audio_url || row.video_url).values()
    let downloaded = 0
    const work = async () => {
      for (const { row, folder } of waiting) {
        const { audio, video } = await this.downloadCloudRecordings(row, folder)
        // Counts meetings, not files: audio and video together make one. Each is announced as soon
        // as it is there.
        if (audio || video) downloaded += this.#announce({ uploaded: 0, downloaded: 1 }).downloaded
      }
    }
    await Promise.all(Array.from({ length: PARALLEL_DOWNLOADS }, work))
    if (downloaded) console.log(`[Sync] background recordings: ${downloaded} downloaded`)
  }

  /** Never fails; tells which files were written. */
  downloadCloudRecordings(row: MediaRow, folder: string): Promise<Record<MediaKind, boolean>> {
    const download = async (kind: MediaKind, url: string | null | undefined) => {
      // A file that is already there is never replaced here, whatever its size.
      if (!url || (await findMediaFile(folder, kind))) return false
      return this.#downloadOneRecording(row.id, kind, { url, folder, audioFallback: 'mp4' }).catch(error => {
        console.warn(`[Sync] ${kind} download failed for`, row.id, messageOf(error))
        return false
      })
    }
    return this.#lock.run(row.id, async () => ({
      audio: await download('audio', row.audio_url),
      video: await download('video', row.video_url),
    }))
  }

  /** Returns the object's URL, or null after a logged failure. The row is left alone. */
  async uploadEncrypted(id: string, kind: MediaKind, file: string, folder: string): Promise<string | null> {
    const key = await contentKeyForFolder(folder)
    if (!key) {
      console.warn('[RecSync] upload skipped', id, kind, '— no content key yet')
      return null
    }
    try {
      // The extension comes from the local file, the rest of the name from the id and kind.
      const pathname = `meetings/${id}/${encryptedMediaName(`${kind}.${mediaExtension(urlExtension(file), kind)}`)}`
      return await uploadEncryptedFile(this.#transfer(id, kind), {
        key,
        file,
        pathname,
        accessToken: await this.#session.bearer(),
      })
    } catch (error) {
      console.warn('[RecSync] upload failed', id, kind, messageOf(error))
      return null
    }
  }

  #reconcileMeeting(row: MediaRow, folder: string, counts: MediaSyncCounts): Promise<MediaSyncCounts> {
    // Adds to the caller's counts and returns the same object, so a full pass can sum over its
    // meetings.
    return this.#lock.run(row.id, async () => {
      let isSettled = true
      for (const kind of MEDIA_KINDS) {
        // Stands outside the catch below, which would otherwise turn the end of the session into a
        // mere logged failure.
        this.#session.signal.throwIfAborted()
        const isDone = await this.#reconcileMedium(row, kind, folder, counts).catch(error => {
          console.warn(`[RecSync] ${kind} of ${row.id} stays as it is:`, messageOf(error))
          return false
        })
        // The medium has been handled before this line, so failed audio doesn't keep the video
        // from its turn.
        isSettled &&= isDone
      }
      if (isSettled) this.#settled.set(row.id, signature(row, folder))
      return counts
    })
  }

  /** False when it has to be looked at again: it failed, or the row has changed since it was read. */
  async #reconcileMedium(
    row: MediaRow,
    kind: MediaKind,
    folder: string,
    counts: MediaSyncCounts,
  ): Promise<boolean> {
    const { table, deps } = this.#session
    const url = row[`${kind}_url`]
    const file = await findMediaFile(folder, kind)
    const localBytes = file ? (await stat(file)).size : null
    // The cloud is asked for a size only when a local file is suspiciously small; a missing file
    // has no size and isn't "small".
    const isSmall = localBytes !== null && localBytes < PROBE_SIZE_BELOW_BYTES
    const cloudBytes = url && isSmall ? await deps.blobs.cloudObjectBytes(url) : null
    const transfer = decideMediaTransfer(kind, url, localBytes, cloudBytes)
    if (transfer === 'download' && url) {
      const download = { url, folder, minBytes: SMALLEST_DOWNLOAD_BYTES }
      if (await this.#downloadOneRecording(row.id, kind, download)) counts.downloaded++
    }
    if (transfer !== 'upload' || !file) return true
    // the row may have been read while the same file was on its way up
    if ((await table.read(row.id, 'audio_url'))?.audio_url) return false
    const audio_url = await this.uploadEncrypted(row.id, kind, file, folder)
    if (!audio_url) return false
    // Written only after the upload has succeeded, so the row never points to an object that
    // failed to go up.
    await table.update(row.id, { audio_url })
    counts.uploaded++
    // The row in hand still lacks the new URL, and its signature would be out of date. The next
    // pass reads the row afresh and can settle it.
    return false
  }

  async #downloadOneRecording(
    id: string,
    kind: MediaKind,
    download: Omit<Download, 'key'>,
  ): Promise<boolean> {
    // Checked before the key is looked up or anything is fetched, as the URL comes from the row.
    if (!this.#session.deps.blobs.isAppBlobUrl(download.url)) {
      console.warn(`[Sync] ${kind} download skipped for`, id, '— not an app storage URL')
      return false
    }
    return downloadMedia(this.#transfer(id, kind), {
      ...download,
      key: await contentKeyForFolder(download.folder),
    })
  }

  #transfer(id: string, kind: MediaKind) {
    return { blobs: this.#session.deps.blobs, reference: { id, kind }, signal: this.#session.signal }
  }

  /**
   * Stays silent when nothing was moved, and hands the counts back so that callers can return or
   * add them.
   */
  #announce(counts: MediaSyncCounts): MediaSyncCounts {
    if (counts.uploaded || counts.downloaded) this.#session.notify('sync:recordings', counts)
    return counts
  }
}

/**
 * A missing URL becomes the text "null", so a row without recordings gives "null null" and the
 * folder. A new URL or a moved folder changes the text and makes the meeting due again.
 */
function signature({ audio_url, video_url }: MediaRow, folder: string): string {
  return `${audio_url} ${video_url} ${folder}`
}
