import { SAMPLE_RATE } from '../../../common/sound/pcm.ts'

/** The decoder resamples, but keeps the channels. It takes the bytes over. */
export function decodeSound(bytes: ArrayBuffer, sampleRate = SAMPLE_RATE): Promise<AudioBuffer> {
  return new OfflineAudioContext(1, 1, sampleRate).decodeAudioData(bytes)
}

/** Several channels are mixed by the browser's own audio thread, which keeps the page free. */
export async function mixedToMono(sound: AudioBuffer): Promise<Float32Array> {
  if (sound.numberOfChannels === 1) return sound.getChannelData(0)
  const context = new OfflineAudioContext(1, Math.max(1, sound.length), sound.sampleRate)
  const source = new AudioBufferSourceNode(context, { buffer: sound })
  source.connect(context.destination)
  source.start()
  return (await context.startRendering()).getChannelData(0)
}
