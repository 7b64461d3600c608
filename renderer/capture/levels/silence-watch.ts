/** An open microphone always hears a little; less than this is a device that delivers nothing. */
const SILENT_LEVEL = 0.0008
const WARN_AFTER_MS = 12_000

/** Finds a microphone that opened but stays silent. A track that was heard once never counts as silent again. */
interface MicSilenceWatch {
  silentSinceMs: number | null
  warned: boolean
  heardTrackId: string | null
  /** The user sees the notice. */
  showing: boolean
}

export function newSilenceWatch(): MicSilenceWatch {
  return { silentSinceMs: null, warned: false, heardTrackId: null, showing: false }
}

/** Returns what becomes of the notice: it is shown, taken back, or left as it is. */
export function watchSilence(
  watch: MicSilenceWatch,
  level: number,
  trackId: string,
  nowMs: number,
): 'warn' | 'clear' | null {
  if (level > SILENT_LEVEL) {
    watch.silentSinceMs = null
    watch.heardTrackId = trackId
    if (!watch.showing) return null
    watch.showing = false
    return 'clear'
  }
  if (watch.heardTrackId === trackId) return null
  watch.silentSinceMs ??= nowMs
  if (watch.warned || nowMs - watch.silentSinceMs <= WARN_AFTER_MS) return null
  watch.warned = true
  watch.showing = true
  return 'warn'
}
