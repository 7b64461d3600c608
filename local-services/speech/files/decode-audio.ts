import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { open, readFile, stat } from 'node:fs/promises'
import type { Readable } from 'node:stream'
import { wavHeader } from '../../../common/sound/wav.ts'
import { HttpError } from '../../router.ts'
import type { AudioFile } from './transcribe-file.ts'

/** No playlists: they name other files. */
const FORMATS = 'aac,ac3,aiff,amr,asf,avi,caf,eac3,flac,flv,matroska,mov,mp3,mpeg,mpegts,ogg,w64,wav'
const HEADER = wavHeader(0, 16_000)
/** Not even silence is packed more tightly; a header may claim one sample a second, and fill the memory by it. */
const MOST_UNPACKED = 1000

/** An audio file as the recogniser takes it: one channel, 16 bits, 16,000 samples a second. */
export async function decodeAudio(audio: AudioFile): Promise<Buffer> {
  const isPath = typeof audio === 'string'
  const start = isPath ? await startOf(audio) : Buffer.from(audio.subarray(0, HEADER.length))
  // all but the two lengths
  if (start.subarray(8, 40).equals(HEADER.subarray(8, 40)))
    return (isPath ? await readFile(audio) : Buffer.from(audio)).subarray(HEADER.length)

  const isMp3 = start.toString('latin1', 0, 3) === 'ID3' || (start[0] === 0xff && (start[1]! & 0xe6) === 0xe2)
  const program = isMp3 ? 'mpg123' : 'ffmpeg'
  // "cache" lets it seek in what is piped, as MP4 needs
  const source = isPath ? `file:${audio}` : 'cache:pipe:0'
  const args = isMp3
    ? ['-q', '-s', '-m', '-r', '16000', '-e', 's16', isPath ? audio : '-']
    : [
        ...[
          '-v',
          'quiet',
          '-protocol_whitelist',
          isPath ? 'file' : 'cache,pipe',
          '-format_whitelist',
          FORMATS,
        ],
        ...(isPath ? [] : ['-read_ahead_limit', '-1']),
        ...['-i', source, '-vn', '-ac', '1', '-ar', '16000', '-f', 's16le', '-'],
      ]
  const size = isPath ? (await stat(audio)).size : audio.length
  const child = spawn(program, args, { stdio: ['pipe', 'pipe', 'ignore'] })
  child.stdin.on('error', () => {}).end(isPath ? undefined : audio)
  const decoded = readUpTo(size * MOST_UNPACKED, child.stdout).finally(() => child.kill())
  const [sound] = await Promise.all([decoded, once(child, 'close')]).catch(() => {
    throw new HttpError(501, { error: `Install ${program} to transcribe this file.` })
  })
  if (sound.length === 0) throw new HttpError(415, { error: 'The file holds no readable audio.' })
  return sound
}

/** Nothing when there is more. */
async function readUpTo(maxBytes: number, stream: Readable): Promise<Buffer> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of stream) {
    size += chunk.length
    if (size > maxBytes) return Buffer.alloc(0)
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}

async function startOf(path: string): Promise<Buffer> {
  await using file = await open(path)
  const { buffer, bytesRead } = await file.read(Buffer.alloc(HEADER.length), 0, HEADER.length, 0)
  return buffer.subarray(0, bytesRead)
}
