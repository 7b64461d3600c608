/**
 * Wraps mono samples into a complete WAV file in memory. The header is also available alone, for
 * sample data whose byte count is already known; both functions count two bytes per sample.
 */
const HEADER_BYTES = 44

/** One channel as a 16-bit WAV file. */
export function encodeWav(samples: Float32Array, sampleRate: number): Uint8Array {
  const bytes = new Uint8Array(HEADER_BYTES + samples.length * 2)
  bytes.set(wavHeader(samples.length * 2, sampleRate))
  const pcm = new Int16Array(bytes.buffer, HEADER_BYTES)
  // Clamping comes first because an Int16Array wraps around on overflow, turning a loud peak into
  // its opposite. The fraction is cut off: 0.5 becomes 16383.
  for (let i = 0; i < samples.length; i++) pcm[i] = Math.max(-1, Math.min(1, samples[i]!)) * 32_767
  return bytes
}

/** For so many bytes of 16-bit samples of one channel. */
export function wavHeader(dataBytes: number, sampleRate: number): Uint8Array {
  // The dots hold places for the numbers, all overwritten below in little-endian order.
  const header = Uint8Array.from('RIFF....WAVEfmt ....................data....', letter =>
    letter.charCodeAt(0),
  )
  const view = new DataView(header.buffer)
  // The size leaves out the first eight bytes: 32000 bytes of data give 32036.
  view.setUint32(4, HEADER_BYTES - 8 + dataBytes, true)
  view.setUint32(16, 16, true)
  view.setUint16(20, 1, true)
  view.setUint16(22, 1, true)
  view.setUint32(24, sampleRate, true)
  view.setUint32(28, sampleRate * 2, true)
  view.setUint16(32, 2, true)
  view.setUint16(34, 16, true)
  view.setUint32(40, dataBytes, true)
  return header
}
