import { bridge } from '../bridge/pellwyn.ts'
import { dataOf } from '../bridge/result.ts'
import { decodeSound, mixedToMono } from '../capture/sound-files/decode.ts'
import { stopTracks } from '../kit/behaviour/stop-tracks.ts'

export type VoiceState = 'idle' | 'preparing' | 'recording' | 'transcribing'
export type VoiceFailure = 'microphone' | 'empty' | 'tooShort' | 'failed'

interface VoiceListeners {
  onState: (state: VoiceState) => void
  onText: (text: string) => void
  onError: (failure: VoiceFailure) => void
}

const SLICE_MS = 250
/** The first moments of a microphone are often silent. */
const WARM_UP_MS = 300
const MIN_CLIP_SECONDS = 0.4

function isClipTooShort(seconds: number): boolean {
  return !Number.isFinite(seconds) || seconds < MIN_CLIP_SECONDS
}

/**
 * Records one spoken note until `stop` aborts, and reports its text. When `cancel` aborts, the microphone is
 * released and nothing more is reported. Returns what was said when it could not be written down: given as `said`, it
 * is tried again.
 */
export async function recordVoiceNote(
  stop: AbortSignal,
  cancel: AbortSignal,
  { onState, onText, onError }: VoiceListeners,
  said: Blob | null = null,
): Promise<Blob | null> {
  const report = <Value>(listener: (value: Value) => void, value: Value) => {
    if (!cancel.aborted) listener(value)
  }
  let clip = said
  try {
    if (!clip) {
      report(onState, 'preparing')
      clip = await recordClip(AbortSignal.any([stop, cancel]), () => report(onState, 'recording'))
      if (!clip || cancel.aborted) return null
    }
    const failure = clip.size === 0 ? 'empty' : await transcribe(clip).catch(() => 'unwritten' as const)
    if (failure) report(onError, failure === 'unwritten' ? 'failed' : failure)
    return failure === 'unwritten' ? clip : null
  } catch {
    report(onError, 'microphone')
    return null
  } finally {
    report(onState, 'idle')
  }

  async function transcribe(clip: Blob): Promise<VoiceFailure | null> {
    report(onState, 'transcribing')
    const sound = await decodeSound(await clip.arrayBuffer())
    if (isClipTooShort(sound.duration)) return 'tooShort'
    const text = await dataOf(bridge()?.vault.transcribeVoiceNote(await mixedToMono(sound)))
    // without words in it, it would never be written down
    if (!text.trim()) return 'failed'
    report(onText, text)
    return null
  }
}

/** Null when it ended before the microphone had opened. */
async function recordClip(end: AbortSignal, onWarm: () => void): Promise<Blob | null> {
  const stream = await navigator.mediaDevices.getUserMedia({ audio: true })
  const warmUp = setTimeout(onWarm, WARM_UP_MS)
  try {
    if (end.aborted) return null
    const chunks: Blob[] = []
    const recorder = new MediaRecorder(stream)
    recorder.ondataavailable = ({ data }) => chunks.push(data)
    end.addEventListener('abort', () => recorder.stop())
    recorder.start(SLICE_MS)
    await new Promise(resolve => recorder.addEventListener('stop', resolve))
    return new Blob(chunks, { type: 'audio/webm' })
  } finally {
    clearTimeout(warmUp)
    stopTracks(stream)
  }
}
