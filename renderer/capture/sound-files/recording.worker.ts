import type { EncodedPacket, Input, InputAudioTrack } from 'mediabunny'
import { fileOf, openInput, packetsOf } from '../media-formats.ts'

const PIECE_SECONDS = 30
/** A decoder needs some sound before it gets things right. */
const LEAD_IN_PACKETS = 8

/** An address, or the file itself. */
export type RecordingSource = string | Uint8Array | Blob

export interface Stretch {
  /** In seconds. */
  start: number
  end: number
}

/** Half a minute of sound as a small file that the browser decodes. */
interface Piece {
  file: ArrayBuffer
  /** What `file` begins with and isn't part of the piece. */
  leadIn?: ArrayBuffer
  isLast: boolean
}

/** In any order after "open"; each is answered. "next" goes on in the stretch that "begin" named. */
export type RecordingTask =
  | { task: 'open'; source: RecordingSource }
  | { task: 'length' }
  | { task: 'begin'; stretch?: Stretch }
  | { task: 'next' }

export interface RecordingReply {
  seconds?: number
  /** None after the last one. */
  piece?: Piece
  /** Why the browser can't decode the recording. */
  unreadable?: string
  failed?: string
}

let input: Input
let track: InputAudioTrack
let pieces: AsyncGenerator<Piece>

// half a minute has over a thousand packets, and an MP3's length is known only after reading the headers of all
addEventListener('message', async ({ data }: MessageEvent<RecordingTask>) => {
  const reply = await run(data).catch((error): RecordingReply => ({ failed: String(error) }))
  const { file, leadIn } = reply.piece ?? {}
  postMessage(reply, { transfer: [file, leadIn].filter(each => each !== undefined) })
})

async function run(task: RecordingTask): Promise<RecordingReply> {
  if (task.task === 'open') return open(task.source)
  if (task.task === 'length')
    return { seconds: await input.computeDuration(undefined, { metadataOnly: true }) }
  if (task.task === 'next') return { piece: (await pieces.next()).value }
  pieces = piecesOf(task.stretch)
  return {}
}

async function open(source: RecordingSource): Promise<RecordingReply> {
  input = openInput(source)
  if (!(await input.canRead())) return { unreadable: 'an unknown kind of file' }
  const found = await input.getPrimaryAudioTrack()
  if (!found) return { unreadable: 'no sound in the file' }
  if (!(await found.canDecode()))
    return { unreadable: `the browser can't decode ${(await found.getCodec()) ?? 'it'}` }
  track = found
  return {}
}

async function* piecesOf(stretch?: Stretch): AsyncGenerator<Piece, undefined> {
  let leadIn: EncodedPacket[] = []
  let packets: EncodedPacket[] = []
  async function piece(isLast: boolean): Promise<Piece> {
    const file = await fileOf(track, [...leadIn, ...packets])
    const before = leadIn.length ? await fileOf(track, leadIn) : undefined
    leadIn = packets.slice(-LEAD_IN_PACKETS)
    packets = []
    return { file, leadIn: before, isLast }
  }
  for await (const packet of packetsOf(track, stretch)) {
    if (packets[0] && packet.timestamp - packets[0].timestamp >= PIECE_SECONDS) yield await piece(false)
    packets.push(packet)
  }
  if (packets.length) yield await piece(true)
}
