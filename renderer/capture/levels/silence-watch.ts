/** An open microphone always hears a little; less than this is a device that delivers nothing. */
const SILENT_LEVEL = 0.0008
const SILENT_AFTER_MS = 12_000

interface MicSilenceWatch {
  trackId: string
  silentSinceMs: number | null
  wasHeard: boolean
}

export function newSilenceWatch(): MicSilenceWatch {
  return { trackId: '', silentSinceMs: null, wasHeard: false }
}

/** Whether the open microphone delivers nothing: "muted" if it was heard before, and so may be meant to be silent. */
export function micSilence(
  watch: MicSilenceWatch,
  level: number,
  trackId: string,
  nowMs: number,
): 'silent' | 'muted' | null {
  if (trackId !== watch.trackId) Object.assign(watch, newSilenceWatch(), { trackId })
  if (level > SILENT_LEVEL) {
    watch.silentSinceMs = null
    watch.wasHeard = true
    return null
  }
  watch.silentSinceMs ??= nowMs
  if (nowMs - watch.silentSinceMs <= SILENT_AFTER_MS) return null
  return watch.wasHeard ? 'muted' : 'silent'
}
