import type { MediaKind } from '../../../common/key-labels.ts'
import { AUDIO_EXTENSIONS, VIDEO_EXTENSIONS } from '../../library/media-format.ts'

/** Only a small local file can be a damaged one, so larger ones never cost a request. */
export const PROBE_SIZE_BELOW_BYTES = 512_000

/** An extension from outside names a file only when it is a known one. */
export function mediaExtension(extension: string, kind: MediaKind, audioFallback = 'mp3'): string {
  const known: readonly string[] = kind === 'audio' ? AUDIO_EXTENSIONS : VIDEO_EXTENSIONS
  if (known.includes(extension)) return extension
  return kind === 'audio' ? audioFallback : 'webm'
}

function cloudCopyMuchLarger(local: number | null, cloud: number | null): boolean {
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
