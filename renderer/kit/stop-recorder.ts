interface StopOptions {
  timeoutMs?: number
  /** The state of the sound around the recorder, for the log. */
  context?: () => string
}

/**
 * Everything that was recorded, or null when that is nothing. A recorder that doesn't stop in time keeps no one waiting:
 * what it delivered until then is taken.
 */
export function stopRecorder(
  recorder: MediaRecorder | null,
  chunks: readonly Blob[],
  label: 'audio' | 'video',
  { timeoutMs = 5000, context = () => 'unknown' }: StopOptions = {},
): Promise<Blob | null> {
  return new Promise(resolve => {
    const finish = () => {
      clearTimeout(timer)
      resolve(chunks.length ? new Blob([...chunks], { type: recorder?.mimeType || 'audio/webm' }) : null)
    }
    const timer = setTimeout(() => {
      const facts = `recorder ${recorder?.state}, context ${context()}, ${chunks.length} chunks`
      console.error(`[Recorder] ${label} did not stop within ${timeoutMs} ms: ${facts}`)
      finish()
    }, timeoutMs)
    if (!recorder || recorder.state === 'inactive') return finish()
    recorder.onstop = finish
    try {
      recorder.stop()
    } catch (error) {
      console.error(`[Recorder] ${label} could not be stopped:`, error)
      finish()
    }
  })
}
