import { createHash, randomUUID } from 'node:crypto'
import { stat } from 'node:fs/promises'
import { aadShare, type MediaKind } from '../../../common/key-labels.ts'
import type { MeetingData } from '../../../common/meeting.ts'
import {
  isPublishedHere,
  isSealedEnvelope,
  type ShareInfo,
  type ShareOptions,
  type SharePayload,
} from '../../../common/share.ts'
import { base64UrlEncode } from '../../accounts/sealing/encodings.ts'
import { deriveShareMediaKey, keyFromText, newShareKey } from '../../accounts/sealing/key-derivation.ts'
import { openSealedJson, sealJson } from '../../accounts/sealing/sealed.ts'
import type { AccountScope } from '../../basics/account-scope.ts'
import { KeyedLock } from '../../basics/keyed-lock.ts'
import { CodedError } from '../../basics/requests.ts'
import { encryptedMediaName } from '../../library/media-url.ts'
import type { RecordingService } from '../../library/recording-service.ts'
import type { BlobClient } from '../../sync/blobs/blob-client.ts'
import { uploadEncryptedFile } from '../../sync/media/transfer.ts'
import { mainText } from '../../texts/main-text.ts'
import { buildSharePayload, wrapShareKeyWithPassword } from './payload.ts'
import type { ShareApi } from './share-api.ts'
import { shareUrlFor } from './share-url.ts'

export interface ShareServiceDeps {
  api: ShareApi
  blobs: BlobClient
  recordings: Pick<RecordingService, 'getMeetingData' | 'getMeetingsList' | 'getShareInfo' | 'saveShareInfo'>
  account: () => AccountScope
  ownerDisplayName: () => Promise<string | null>
  /** The link works, while the recording may still be on its way. */
  onUpdated: (meetingId: string) => void
}

interface Medium {
  kind: MediaKind
  file: string
}

/** Publishes meetings as links. The backend gets the content sealed under a key that only the link carries. */
export class ShareService {
  readonly #deps: ShareServiceDeps
  readonly #lock = new KeyedLock()
  readonly #uploads = new Map<string, AbortController>()

  constructor(deps: ShareServiceDeps) {
    this.#deps = deps
  }

  async getShare(meetingId: string): Promise<ShareInfo | null> {
    const info = await this.#deps.recordings.getShareInfo(meetingId)
    return info && this.#withUrl(info)
  }

  /** Sends nothing to the backend. */
  async prepareShare(meetingId: string): Promise<ShareInfo> {
    // a known link doesn't wait for a running upload
    const known = await this.getShare(meetingId)
    if (known) return known
    return this.#lock.run(meetingId, async () => {
      const existing = await this.getShare(meetingId)
      // as news for other devices, it would beat a link that one of them has published
      return existing ?? this.#prepareAnew(meetingId, {}, true)
    })
  }

  async #prepareAnew(
    meetingId: string,
    { expires_at }: Partial<ShareInfo> = {},
    isLocalOnly = false,
  ): Promise<ShareInfo> {
    const share = { share_id: randomUUID(), shared_at: new Date().toISOString(), expires_at }
    const info = this.#withUrl({ ...share, share_key: base64UrlEncode(newShareKey()) })
    await this.#deps.recordings.saveShareInfo(meetingId, info, isLocalOnly)
    return info
  }

  /** Ends the link for everybody who has it. The next one has nothing in common with it. */
  removeShare(meetingId: string): Promise<ShareInfo> {
    const scope = this.#deps.account()
    // a long video must not keep the link open
    this.#uploads.get(meetingId)?.abort()
    return this.#lock.run(meetingId, async () => {
      const info = await this.#deps.recordings.getShareInfo(meetingId)
      if (info) await this.#deps.api.revokeShare(scope, info.share_id)
      return this.#prepareAnew(meetingId)
    })
  }

  /** The link works after the first publication; the recording follows with a second. */
  createShare(meetingId: string, options: ShareOptions = {}): Promise<ShareInfo> {
    const scope = this.#deps.account()
    return this.#lock.run(meetingId, async () => {
      const info = await this.#deps.recordings.getShareInfo(meetingId)
      const published = info && !options.replace && (await this.#publishedCopy(info))
      if (published === 'other') throw new CodedError('other_link')
      // removed on another device: whoever has that link must not get in again
      if (published === 'none' && isPublishedHere(info) && !info.password_protected)
        await this.#prepareAnew(meetingId, info)
      return this.#create(scope, meetingId, options)
    })
  }

  /** Whether anybody can open the link, or could before it expired, also one that was published elsewhere. */
  async isPublished(meetingId: string): Promise<boolean> {
    const info = await this.#deps.recordings.getShareInfo(meetingId)
    return info !== null && (await this.#publishedCopy(info)) !== 'none'
  }

  /** Brings the published copy up to date with the meeting, and changes nothing about who may open it. */
  refreshShare(meetingId: string): Promise<void> {
    const scope = this.#deps.account()
    return this.#lock.run(meetingId, async () => {
      const { recordings } = this.#deps
      const info = await recordings.getShareInfo(meetingId)
      const meeting = isPublishedHere(info) && (await recordings.getMeetingData(meetingId))
      if (!meeting) return
      const isSame =
        info.content_hash === contentHash(buildSharePayload(meeting, info, await this.#ownerName()))
      if (isSame || (await this.#publishedCopy(info)) !== 'own') return
      const media = { includeAudio: Boolean(info.audio_url), includeVideo: Boolean(info.video_url) }
      await this.#create(scope, meetingId, media, true)
    })
  }

  /** Another device may have revoked the link since, or published it with a password and under a new key. */
  async #publishedCopy({ share_id, share_key }: ShareInfo): Promise<'own' | 'other' | 'none' | 'expired'> {
    const key = keyFromText(share_key)
    const { ok, status, body } = await this.#deps.api.fetchEnvelope(share_id)
    if (status === 404) return 'none'
    if (status === 410) return 'expired'
    if (!ok) throw new Error(`Share lookup failed (${status})`)
    if (!key || !isSealedEnvelope(body)) return 'other'
    return openSealedJson(key, body.enc_payload, aadShare(share_id)).then(
      () => 'own',
      () => 'other',
    )
  }

  async #create(
    scope: AccountScope,
    meetingId: string,
    options: ShareOptions,
    isRefresh = false,
  ): Promise<ShareInfo> {
    const { api, recordings } = this.#deps
    const removal = new AbortController()
    this.#uploads.set(meetingId, removal)
    const meeting = await recordings.getMeetingData(meetingId)
    if (!meeting) throw new Error(mainText('errors.meetingNotFound'))
    const known = await recordings.getShareInfo(meetingId)
    // another device has put its recording, under its own key, in the place of this one's
    const { audio_url, video_url, ...rest } = known ?? {}
    const existing = known && options.replace ? { ...rest, share_id: known.share_id, url: known.url } : known
    const medium = chooseMedium(meeting, options)
    const { info, key, rotates } = await this.#nextShare(existing, options, medium)
    const ownerName = await this.#ownerName()
    const publish = async (unpublished: ShareInfo) => {
      const payload = buildSharePayload(meeting, unpublished, ownerName)
      const share = { ...unpublished, content_hash: contentHash(payload) }
      const { share_id: id, share_pw: pw, expires_at } = share
      const enc_payload = await sealJson(key, payload, aadShare(id))
      await api.postShareJson(scope, { id, v: 2, enc_payload, pw, expires_at: expires_at ?? undefined })
      try {
        // other devices would get the whole meeting again
        await recordings.saveShareInfo(meetingId, share, isRefresh)
      } catch (error) {
        // deleted meanwhile: nothing would ever revoke what was just published
        if (!scope.signal.aborted && !(await recordings.getMeetingData(meetingId)))
          await api.revokeShare(scope, id)
        throw error
      }
      return share
    }

    if (rotates) await api.revokeShare(scope, info.share_id)
    const published = await publish(info)
    if (!medium) return published
    this.#deps.onUpdated(meetingId)
    const signal = AbortSignal.any([scope.signal, removal.signal])
    const uploaded = await this.#uploadMedia({ ...scope, signal }, info, key, medium).catch(error => {
      if (!removal.signal.aborted) throw error
    })
    // another device may have removed or locked it during a long upload
    const isStillOurs = uploaded && (await this.#publishedCopy(info)) === 'own'
    return isStillOurs ? publish({ ...info, ...uploaded }) : published
  }

  async #ownerName(): Promise<string | null> {
    return (await this.#deps.ownerDisplayName().catch(() => null))?.trim() || null
  }

  /** Deletes the links from before share keys existed. */
  async revokeOldShares(): Promise<{ revoked: number; failed: number }> {
    const { api, recordings, account } = this.#deps
    const scope = account()
    await api.accessToken(scope)
    const counts = { revoked: 0, failed: 0 }
    for (const { id } of await recordings.getMeetingsList()) {
      const info = await recordings.getShareInfo(id)
      if (!info || info.share_key) continue
      try {
        // the copy that a pull writes has no key either, though its share is a good one
        const { ok, status, body } = await api.fetchEnvelope(info.share_id)
        if (isSealedEnvelope(body)) continue
        if (ok ? body === undefined : status !== 404 && status !== 410) throw new Error(`HTTP ${status}`)
        await api.revokeShare(scope, info.share_id)
        counts.revoked++
      } catch {
        counts.failed++
      }
    }
    return counts
  }

  async #nextShare(existing: ShareInfo | null, { password, expiresAt }: ShareOptions, medium: Medium | null) {
    const share_id = existing?.share_id ?? randomUUID()
    const oldKey = keyFromText(existing?.share_key)
    // whoever holds the open link has the key, and must not get past the new password with it
    const rotates = Boolean(password && oldKey && !existing?.password_protected)
    const key = oldKey && !rotates ? oldKey : newShareKey()
    let share_pw = password === undefined ? existing?.share_pw : undefined
    if (password) share_pw = await wrapShareKeyWithPassword(share_id, key, password)
    const kind = key === oldKey && medium?.kind
    const info = this.#withUrl({
      share_id,
      shared_at: new Date().toISOString(),
      share_key: base64UrlEncode(key),
      ...(kind
        ? { [`${kind}_url`]: existing?.[`${kind}_url`], [`${kind}_size`]: existing?.[`${kind}_size`] }
        : {}),
      password_protected: share_pw !== undefined,
      share_pw,
      expires_at: expiresAt === undefined ? (existing?.expires_at ?? null) : expiresAt,
    })
    return { info, key, rotates }
  }

  /** Null when the earlier object still serves. */
  async #uploadMedia(
    scope: AccountScope,
    info: ShareInfo,
    shareKey: Uint8Array,
    { kind, file }: Medium,
  ): Promise<Partial<ShareInfo> | null> {
    const { api, blobs } = this.#deps
    const { size } = await stat(file)
    const name = encryptedMediaName(
      kind === 'audio' ? 'audio.mp3' : `video.${/\.mp4$/i.test(file) ? 'mp4' : 'webm'}`,
    )
    if (info[`${kind}_size`] === size && info[`${kind}_url`]?.split('?')[0]?.endsWith(name)) return null
    const url = await uploadEncryptedFile(
      { blobs, reference: { id: info.share_id, kind }, signal: scope.signal },
      {
        key: deriveShareMediaKey(shareKey),
        file,
        pathname: `shares/${info.share_id}/${name}`,
        accessToken: await api.accessToken(scope),
      },
    )
    // the path outlives a change of key; the tag keeps caches from serving the old object
    const tag = createHash('sha256').update(shareKey).digest('hex').slice(0, 12)
    return { [`${kind}_url`]: `${url}?k=${tag}`, [`${kind}_size`]: size }
  }

  #withUrl(info: Omit<ShareInfo, 'url'>): ShareInfo {
    return { ...info, url: shareUrlFor(this.#deps.api.base, info) }
  }
}

function contentHash({ shared_at: _, ...content }: SharePayload): string {
  return createHash('sha256').update(JSON.stringify(content)).digest('base64url')
}

function chooseMedium({ audio_path, video_path }: MeetingData, options: ShareOptions): Medium | null {
  if (options.includeVideo && video_path) return { kind: 'video', file: video_path }
  return options.includeAudio && audio_path ? { kind: 'audio', file: audio_path } : null
}
