/**
 * Compares the audio clock with its last value every two seconds, and resumes the context once it
 * has stood still for six. A stall is reported and woken once; movement, a pause or a closed
 * context starts the count afresh.
 */
const CHECK_MS = 2000
const FROZEN_MS = 6000

/** The clock of the sound stands still now and then, after sleep or a lost device; it is woken then. */
export function watchForFreeze(
  context: AudioContext,
  isPaused: () => boolean,
  details: () => string,
): () => void {
  let lastTime = context.currentTime
  let stalledSince: number | null = null
  let isReported = false
  const check = () => {
    const moved = context.currentTime !== lastTime
    lastTime = context.currentTime
    if (moved || isPaused() || context.state === 'closed') {
      if (moved && isReported) console.info('[Capture] the sound runs again')
      stalledSince = null
      isReported = false
      return
    }
    // Counts from the first check that saw no movement, so waking comes up to 2 s later than six.
    stalledSince ??= performance.now()
    if (isReported || performance.now() - stalledSince < FROZEN_MS) return
    isReported = true
    console.error(`[Capture] the sound stands still: context ${context.state} at ${lastTime}, ${details()}`)
    context.resume().catch(error => console.error('[Capture] the sound could not be woken:', error))
  }
  const timer = setInterval(check, CHECK_MS)
  return () => clearInterval(timer)
}
