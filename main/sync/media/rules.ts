import type { MediaKind } from '../../../common/key-labels.ts'
import { ENCRYPTED_MEDIA_EXT } from '../../accounts/sealing/media-stream.ts'
import { AUDIO_EXTENSIONS, VIDEO_EXTENSIONS } from '../../library/media-format.ts'

/** Only a small local file can be a damaged one, so larger ones never cost a request. */
export const PROBE_SIZE_BELOW_BYTES = 512_000

const withoutQuery = (url: string) => url.split('?', 1)[0] ?? url

export function urlExtension(text: string): string {
  return withoutQuery(text).split('.').at(-1)?.toLowerCase() ?? ''
}

export function isEncryptedMediaUrl(url: string): boolean {
  return (URL.parse(url)?.pathname ?? withoutQuery(url)).endsWith(ENCRYPTED_MEDIA_EXT)
}

/** "m4a" for "audio.m4a.tve". */
export function innerMediaExtension(url: string): string {
  const path = withoutQuery(url)
  const inner = path.endsWith(ENCRYPTED_MEDIA_EXT) ? path.slice(0, -ENCRYPTED_MEDIA_EXT.length) : ''
  return inner.includes('.') ? urlExtension(inner) : ''
}

/** What the object says it is, encrypted or not. */
export function claimedExtension(url: string): string {
  return isEncryptedMediaUrl(url) ? innerMediaExtension(url) : urlExtension(url)
}

export function encryptedMediaName(name: string): string {
  return name + ENCRYPTED_MEDIA_EXT
}

/** An extension from outside names a file only when it is a known one. */
export function mediaExtension(extension: string, kind: MediaKind, audioFallback = 'mp3'): string {
  const known: readonly string[] = kind === 'audio' ? AUDIO_EXTENSIONS : VIDEO_EXTENSIONS
  if (known.includes(extension)) return extension
  return kind === 'audio' ? audioFallback : 'webm'
}

export function cloudCopyMuchLarger(local: number | null, cloud: number | null): boolean {
  return Boolean(local && cloud && cloud >= 2 * local && cloud - local > 1_000_000)
}

/** For one medium; sizes are null when there is no file, or the cloud's is unknown. Videos are never uploaded. */
export function decideMediaTransfer(
  kind: MediaKind,
  url: string | null | undefined,
  localBytes: number | null,
  cloudBytes: number | null,
): 'download' | 'upload' | null {
  if (url) return localBytes === null || cloudCopyMuchLarger(localBytes, cloudBytes) ? 'download' : null
  return kind === 'audio' && localBytes !== null ? 'upload' : null
}
