/** An open microphone always hears a little; less than this is a device that delivers nothing. */
const SILENT_LEVEL = 0.0008
/** Ten a second. While the page stands still or pauses nobody looks, and nothing is known. */
const SILENT_LOOKS = 120

interface MicSilenceWatch {
  trackId: string
  silentLooks: number
  wasHeard: boolean
}

export function newSilenceWatch(): MicSilenceWatch {
  return { trackId: '', silentLooks: 0, wasHeard: false }
}

/** Whether the open microphone delivers nothing: "muted" if it was heard before, and so may be meant to be silent. */
export function micSilence(
  watch: MicSilenceWatch,
  level: number,
  trackId: string,
): 'silent' | 'muted' | null {
  if (trackId !== watch.trackId) Object.assign(watch, newSilenceWatch(), { trackId })
  if (level > SILENT_LEVEL) {
    watch.silentLooks = 0
    watch.wasHeard = true
    return null
  }
  watch.silentLooks += 1
  if (watch.silentLooks <= SILENT_LOOKS) return null
  return watch.wasHeard ? 'muted' : 'silent'
}
