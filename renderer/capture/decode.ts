/** A recording as 16,000 samples a second of one channel; null when it can't be had. */
export async function decodeAudioMono16k(_source: string | Uint8Array): Promise<Float32Array | null> {
  return null
}
