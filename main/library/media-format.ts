import { open } from 'node:fs/promises'

/** The endings a recording may have, in the order in which a folder is searched for it. */
export const AUDIO_EXTENSIONS = [
  'mp3',
  'm4a',
  'webm',
  'wav',
  'mp4',
  'ogg',
  'flac',
  'aac',
  'mkv',
  'avi',
  'wma',
  'amr',
  'aiff',
] as const
export const VIDEO_EXTENSIONS = ['webm', 'mp4'] as const

/** Enough for the name of a Matroska file's kind. */
const START_BYTES = 64

/** What the bytes are, whatever the sender called them. */
export function detectAudioFormat(bytes: Uint8Array): (typeof AUDIO_EXTENSIONS)[number] {
  const text = (from: number, to: number) => String.fromCharCode(...bytes.subarray(from, to))
  if (bytes.length < 4) return 'mp3'
  if (text(0, 4) === '\x1a\x45\xdf\xa3') return text(4, START_BYTES).includes('matroska') ? 'mkv' : 'webm'
  if (text(0, 4) === 'RIFF') return text(8, 12) === 'AVI ' ? 'avi' : 'wav'
  if (text(0, 4) === 'fLaC') return 'flac'
  // what MP3 frames begin with too, but with a layer
  if (bytes[0] === 0xff && (bytes[1]! & 0xf6) === 0xf0) return 'aac'
  if (text(0, 4) === 'OggS') return 'ogg'
  if (text(0, 4) === '\x30\x26\xb2\x75') return 'wma'
  if (text(0, 5) === '#!AMR') return 'amr'
  if (text(0, 4) === 'FORM' && /^AIF[FC]$/.test(text(8, 12))) return 'aiff'
  if (bytes.length >= 12 && text(4, 8) === 'ftyp') return /^M4[AB]/.test(text(8, 11)) ? 'm4a' : 'mp4'
  return 'mp3'
}

export async function detectAudioFormatFromFile(path: string): Promise<(typeof AUDIO_EXTENSIONS)[number]> {
  return detectAudioFormat(await readStart(path))
}

export async function detectVideoFormatFromFile(path: string): Promise<(typeof VIDEO_EXTENSIONS)[number]> {
  return (await readStart(path)).toString('latin1', 4, 8) === 'ftyp' ? 'mp4' : 'webm'
}

async function readStart(path: string): Promise<Buffer> {
  const start = Buffer.alloc(START_BYTES)
  try {
    await using file = await open(path)
    await file.read(start, 0, start.length, 0)
  } catch {
    // then it is named after what the recorder usually writes
  }
  return start
}
