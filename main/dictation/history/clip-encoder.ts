/*
 * Turns 16-bit little-endian PCM into an MP3 clip, scaling the samples piece by piece and then
 * encoding them in one call.
 */
import { setImmediate } from 'node:timers/promises'
import { DICTATION_SAMPLE_RATE } from '../../../common/dictation/audio.ts'
import { encodeMp3 } from '../../speakers/batch/encode-mp3.ts'

const KBPS = 32

/** Converting more at once would hold up the main loop. */
const PIECE_SAMPLES = 2 ** 19

export async function encodeDictationClip(pcm: Uint8Array): Promise<Uint8Array> {
  // A DataView reads from any byte offset, where an Int16Array would refuse an odd one.
  const bytes = new DataView(pcm.buffer, pcm.byteOffset, pcm.length)
  // An odd last byte is dropped: 7 bytes give 3 samples.
  const samples = new Float32Array(pcm.length >> 1)
  for (let from = 0; from < samples.length; from += PIECE_SAMPLES) {
    const to = Math.min(samples.length, from + PIECE_SAMPLES)
    for (let i = from; i < to; i++) samples[i] = bytes.getInt16(i * 2, true) / 32768
    await setImmediate()
  }
  return encodeMp3(samples, DICTATION_SAMPLE_RATE, KBPS)
}
