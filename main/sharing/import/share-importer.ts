/*
 * Turns the text of a link into a meeting in the user's library. The payload is fetched and its
 * speakers matched to contacts before anything is written; then come the meeting folder, the push,
 * the map entry, the contacts and the media, in this order. The map, a JSON file per account,
 * leads from a share id to its meeting and lets a repeated link return the first import. Failures
 * to write the map, update contacts, summarize or download media are only logged, because the
 * meeting already exists by then.
 */
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import type { ShareImportResult, SharePayload } from '../../../common/share.ts'
import { isRecord, messageOf } from '../../../common/values.ts'
import { deriveShareMediaKey } from '../../accounts/sealing/key-derivation.ts'
import type { SummaryGenerator } from '../../ai/summary-generator.ts'
import type { AccountScope } from '../../basics/account-scope.ts'
import { changeJsonFile, readJsonFile } from '../../basics/atomic-file.ts'
import { KeyedLock } from '../../basics/keyed-lock.ts'
import type { VaultManager } from '../../identity/vault-manager.ts'
import { isEncryptedMediaUrl } from '../../library/media-url.ts'
import type { RecordingService } from '../../library/recording-service.ts'
import type { BlobClient } from '../../sync/blobs/blob-client.ts'
import { downloadMedia } from '../../sync/media/transfer.ts'
import { MEDIA_KINDS } from '../../sync/meetings/recording-media-sync.ts'
import type { ShareApi } from '../links/share-api.ts'
import { parseShareId, shareKeyFromUrl } from '../links/share-url.ts'
import { type AskModel, attributeSpeakers } from './attribution.ts'
import { badLink, fetchShare } from './fetch-share.ts'

export interface ShareImporterDeps {
  userData: string
  api: ShareApi
  blobs: BlobClient
  recordings: RecordingService
  /**
   * Speakers are matched against getStore, while getPromptStore supplies only what the model is
   * told about the candidates.
   */
  vault: Pick<VaultManager, 'getStore' | 'getPromptStore' | 'applyEdit'>
  summaries: Pick<SummaryGenerator, 'generateSummary'>
  askModel: AskModel
  account: () => AccountScope
  queuePush: (meetingId: string) => Promise<void>
  onUpdated: (meetingId: string) => void
}

/** Turns a received link into a meeting of the user's own, once. */
export class ShareImporter {
  readonly #deps: ShareImporterDeps
  readonly #lock = new KeyedLock()

  constructor(deps: ShareImporterDeps) {
    this.#deps = deps
  }

  async importFromUrl(text: string): Promise<ShareImportResult> {
    const shareId = parseShareId(text)
    if (!shareId) throw badLink('notAShareLink')
    // Taken before the wait for the lock, so an import that had to queue still belongs to the
    // account that was current when it was asked for.
    const scope = this.#deps.account()
    // The lock is held per share id through the whole import. Without it, two quick calls with one
    // link could both find no map entry and make two meetings.
    return this.#lock.run(shareId, async () => {
      const known = await readJsonFile(this.#mapPath(scope), isRecord).catch(() => null)
      const meetingId = known?.[shareId]
      // The entry alone doesn't count. When its meeting can no longer be loaded, the share is
      // imported again and the entry then points to the new meeting.
      if (typeof meetingId === 'string' && (await this.#deps.recordings.getMeetingData(meetingId))) {
        return {
          meetingId,
          alreadyImported: true,
          attribution: { self: 0, linked: 0, created: 0, ambiguousResolved: 0 },
        }
      }
      return this.#import(scope, shareId, shareKeyFromUrl(text))
    })
  }

  /** Once the folder is written, nothing fails the import any more. */
  async #import(scope: AccountScope, shareId: string, key: Uint8Array | null): Promise<ShareImportResult> {
    const { api, blobs, recordings, vault, askModel, queuePush } = this.#deps
    const fetched = await fetchShare(api, shareId, key)
    const payload = { ...fetched, title: fetched.title || 'Imported Meeting' }
    const { speakers, selfSpeakerId, attribution, identityOps } = await attributeSpeakers(
      payload,
      await vault.getStore(scope),
      askModel,
      await vault.getPromptStore(scope),
    )
    const { title, date, duration_seconds, summary, audio_url } = payload
    // The first language is the meeting's main one. With ['de', 'fr'] the lines below get ''
    // because either could apply, with ['de'] they get 'de', and with an empty list 'en'.
    const [language = 'en', ...otherLanguages] = payload.languages_detected
    const meetingId = randomUUID()
    // The download and the model's replies can take long. An account that ended meanwhile must
    // stop the import here, before anything is written for it.
    scope.signal.throwIfAborted()
    // whoever shared it didn't share it with the user's colleagues
    await recordings.announceNewMeeting(meetingId, [])
    // The payload has no end times, so each line ends where it starts. If no speaker is the user,
    // selfSpeakerId is undefined and every line goes to channel 1. An encrypted audio_url is left
    // out here, as that file needs the share's key and is fetched after the folder exists.
    const folder = await recordings.cloud.materializeCloudMeeting(
      {
        ...{ id: meetingId, title, date, duration_seconds, speakers, summary },
        languages_detected: [language, ...otherLanguages],
        utterances: payload.utterances.map(line => ({
          ...line,
          end: line.start,
          channel: line.speaker_id === selfSpeakerId ? 0 : 1,
          // which of several a line is in, nobody told
          ...{ language: otherLanguages.length > 0 ? '' : language, confidence: 1, words: [] },
        })),
        audio_url: blobs.isAppBlobUrl(audio_url) && !isEncryptedMediaUrl(audio_url) ? audio_url : null,
        updated_at: new Date().toISOString(),
      },
      { imported_from_share: shareId },
    )
    await queuePush(meetingId)
    // Written only after the folder, so that an entry doesn't point to a meeting that was never
    // made. If this write fails, the import still stands, but the same link would be imported
    // again.
    await changeJsonFile(this.#mapPath(scope), isRecord, map => ({ ...map, [shareId]: meetingId })).catch(
      error => console.warn('[ShareImport] the import was not recorded:', messageOf(error)),
    )
    await vault
      .applyEdit(identityOps(meetingId), 'meeting', scope)
      .catch(error => console.warn('[ShareImport] contacts were not updated:', messageOf(error)))
    // Not awaited, so the import returns while the summary is still being written. A summary of
    // blanks counts as none.
    if (!summary?.trim())
      this.#summarize(meetingId).catch(error =>
        console.warn('[ShareImport] auto-summary failed:', messageOf(error)),
      )
    // the first push may have gone before the recording was here
    if (key && (await this.#downloadShareMedia(scope, shareId, key, payload, folder)))
      await queuePush(meetingId)
    return { meetingId, alreadyImported: false, attribution }
  }

  /**
   * Tells whether at least one file was written, which decides if a second push is needed. Each
   * kind has its own try, so a failed video doesn't cost the audio.
   */
  async #downloadShareMedia(
    scope: AccountScope,
    id: string,
    shareKey: Uint8Array,
    payload: SharePayload,
    folder: string,
  ): Promise<boolean> {
    const { blobs } = this.#deps
    let isWritten = false
    for (const kind of MEDIA_KINDS) {
      const url = payload[`${kind}_url`]
      if (!blobs.isAppBlobUrl(url) || !isEncryptedMediaUrl(url)) continue
      try {
        const transfer = { blobs, reference: { id, kind }, signal: scope.signal }
        if (await downloadMedia(transfer, { url, key: deriveShareMediaKey(shareKey), folder }))
          isWritten = true
      } catch (error) {
        console.warn('[ShareImport] media download failed:', kind, messageOf(error))
      }
    }
    return isWritten
  }

  /**
   * Reads the meeting back from the library instead of using the payload. Without utterances there
   * is neither a summary nor an update notice.
   */
  async #summarize(meetingId: string): Promise<void> {
    const meeting = await this.#deps.recordings.getMeetingData(meetingId)
    if (!meeting?.utterances.length) return
    await this.#deps.summaries.generateSummary(meetingId, meeting.metadata, meeting.utterances)
    this.#deps.onUpdated(meetingId)
  }

  /** From share id to the meeting that was made from it. */
  #mapPath({ userId }: AccountScope): string {
    // Without a user id the imports are noted under 'anonymous', apart from those of any account.
    return join(this.#deps.userData, `imported-shares-${userId ?? 'anonymous'}.json`)
  }
}
