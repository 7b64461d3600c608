import { DICTATION_SAMPLE_RATE } from '../../../common/dictation/audio.ts'
import { encodeMp3 } from '../../speakers/batch/encode-mp3.ts'

const KBPS = 32

export function encodeDictationClip(pcm: Uint8Array): Promise<Uint8Array> {
  const bytes = new DataView(pcm.buffer, pcm.byteOffset, pcm.length)
  const samples = new Float32Array(pcm.length >> 1)
  for (let i = 0; i < samples.length; i++) samples[i] = bytes.getInt16(i * 2, true) / 32768
  return encodeMp3(samples, DICTATION_SAMPLE_RATE, KBPS)
}
