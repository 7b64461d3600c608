/**
 * What becomes of a recording when it stops: it is encoded here, goes as it is to the main process, or stays there,
 * which has a copy on disk.
 */
type AudioSavePlan = 'encode' | 'raw' | 'disk'

export const LONG_MS = 45 * 60_000
const LARGE_BYTES = 48 * 2 ** 20
/** The copy may lack the last moment, and not more. */
const COMPLETE_SHARE = 0.98

export function planAudioSave(recording: {
  recordedMs: number
  blobBytes: number
  /** Null when there is no copy. */
  diskBytes: number | null
}): AudioSavePlan {
  const { recordedMs, blobBytes, diskBytes } = recording
  if (recordedMs <= LONG_MS && blobBytes <= LARGE_BYTES) return 'encode'
  return diskBytes && diskBytes >= COMPLETE_SHARE * blobBytes ? 'disk' : 'raw'
}
