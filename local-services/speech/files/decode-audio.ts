import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { buffer } from 'node:stream/consumers'
import { wavHeader } from '../../../common/wav.ts'
import { HttpError } from '../../router.ts'

const MPG123 = 'mpg123 -q -s -m -r 16000 -e s16 -'
/** "cache" lets it seek, as MP4 needs; the list of protocols keeps a playlist from naming other files. */
const FFMPEG =
  'ffmpeg -v quiet -protocol_whitelist cache,pipe -read_ahead_limit -1 -i cache:pipe:0 -vn -ac 1 -ar 16000 -f s16le -'

/** An audio file as the recogniser takes it: one channel, 16 bits, 16,000 samples a second. */
export async function decodeAudio(audio: Uint8Array): Promise<Buffer> {
  const file = Buffer.from(audio.buffer, audio.byteOffset, audio.length)
  const header = wavHeader(0, 16_000)
  // all but the two lengths
  if (file.subarray(8, 40).equals(header.subarray(8, 40))) return file.subarray(header.length)

  const isMp3 = file.toString('latin1', 0, 3) === 'ID3' || (file[0] === 0xff && (file[1]! & 0xe6) === 0xe2)
  const [program = '', ...args] = (isMp3 ? MPG123 : FFMPEG).split(' ')
  const child = spawn(program, args, { stdio: ['pipe', 'pipe', 'ignore'] })
  child.stdin.on('error', () => {}).end(file)
  const [sound] = await Promise.all([buffer(child.stdout), once(child, 'close')]).catch(() => {
    throw new HttpError(501, JSON.stringify({ error: `Install ${program} to transcribe this file.` }))
  })
  if (sound.length === 0)
    throw new HttpError(415, JSON.stringify({ error: 'The file holds no readable audio.' }))
  return sound
}
