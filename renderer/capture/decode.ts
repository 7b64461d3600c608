import { SAMPLE_RATE } from '../../common/pcm.ts'

export type AudioContainer = 'webm' | 'mp3' | 'other'

export function sniffAudioContainer(bytes: Uint8Array): AudioContainer {
  const [a, b, c, d] = bytes
  if (a === 0x1a && b === 0x45 && c === 0xdf && d === 0xa3) return 'webm'
  const hasId3 = a === 0x49 && b === 0x44 && c === 0x33
  return hasId3 || (a === 0xff && ((b ?? 0) & 0xe0) === 0xe0) ? 'mp3' : 'other'
}

/**
 * How long a recording may be to be decoded in one piece, and how many bytes a second of it takes at least. WebM is
 * decoded at 48,000 samples a second whatever it holds, an MP3 of ours at 16,000.
 */
const decodable = {
  webm: { seconds: 9_000, bytesPerSecond: 8_000 },
  mp3: { seconds: 28_800, bytesPerSecond: 16_000 },
  other: { seconds: 9_000, bytesPerSecond: 8_000 },
}

/** The decoder holds the whole file beside its samples. */
const MAX_FILE_BYTES = 2 ** 30

/** Whether the page's memory is enough for all samples of a recording at once. */
export function fitsInMemory(
  container: AudioContainer,
  byteSize: number,
): { fits: boolean; minutes: number } {
  const { seconds, bytesPerSecond } = decodable[container]
  const estimated = byteSize / bytesPerSecond
  return { fits: estimated <= seconds, minutes: Math.round(estimated / 60) }
}

/** The decoder resamples, but keeps the channels. It takes the bytes over. */
export function decodeSound(bytes: ArrayBuffer, sampleRate = SAMPLE_RATE): Promise<AudioBuffer> {
  return new OfflineAudioContext(1, 1, sampleRate).decodeAudioData(bytes)
}

/** A recording as 16,000 samples a second of one channel; null when it can't be had. */
export async function decodeAudioMono16k(source: string | Uint8Array | Blob): Promise<Float32Array | null> {
  try {
    const file = typeof source === 'string' ? await fetchFile(source) : new Blob([source as BlobPart])
    const container = sniffAudioContainer(await file.slice(0, 4).bytes())
    const { fits, minutes } = fitsInMemory(container, file.size)
    if (!fits && !(await isShortForItsSize(file))) {
      console.warn(
        `[AudioDecode] skipped: ~${minutes} min of ${container} is too long to decode in one piece`,
      )
      return null
    }
    return await mixedToMono(await decodeSound(await file.arrayBuffer()))
  } catch (error) {
    console.warn('[AudioDecode] decode failed:', error)
    return null
  }
}

export async function fetchFile(address: string): Promise<Blob> {
  const response = await fetch(address)
  if (!response.ok) throw new Error(`${address} answered ${response.status}`)
  return response.blob()
}

/** An imported WAV or video takes many times the bytes of our own recordings; its header has its real length. */
async function isShortForItsSize(file: Blob): Promise<boolean> {
  if (file.size > MAX_FILE_BYTES) return false
  const player = new Audio()
  const address = URL.createObjectURL(file)
  await new Promise(resolve => {
    Object.assign(player, { preload: 'metadata', onloadedmetadata: resolve, onerror: resolve, src: address })
  })
  const seconds = player.duration
  player.removeAttribute('src')
  player.load()
  URL.revokeObjectURL(address)
  return seconds <= decodable.other.seconds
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
