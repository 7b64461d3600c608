/** An open microphone always hears a little; less than this is a device that delivers nothing. */
const SILENT_LEVEL = 0.0008
const SILENT_AFTER_MS = 12_000

/** Finds a microphone that opened but stays silent. A track that was heard once never counts as silent again. */
interface MicSilenceWatch {
  silentSinceMs: number | null
  heardTrackId: string | null
}

export function newSilenceWatch(): MicSilenceWatch {
  return { silentSinceMs: null, heardTrackId: null }
}

export function isSilent(watch: MicSilenceWatch, level: number, trackId: string, nowMs: number): boolean {
  if (level > SILENT_LEVEL) watch.heardTrackId = trackId
  if (watch.heardTrackId === trackId) {
    watch.silentSinceMs = null
    return false
  }
  watch.silentSinceMs ??= nowMs
  return nowMs - watch.silentSinceMs > SILENT_AFTER_MS
}
