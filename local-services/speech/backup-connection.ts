/*
 * Serves the backup protocol over a WebSocket: interleaved stereo arrives in binary frames, and
 * JSON results leave for each lane. The query is checked before any recogniser starts. Each sound
 * frame is split into one mono buffer per recogniser, and what they hear goes through `results`,
 * which gathers tokens into stretches, and `resultFrame`, which shapes them for the wire.
 */
import type { IncomingMessage } from 'node:http'
import type { WebSocket } from 'ws'
import { isRecord, parseJson } from '../../common/values.ts'
import type { Heard, Recogniser, Token } from './recognition.ts'

const SOUND = { encoding: 'linear16', sample_rate: '16000', channels: '2', multichannel: 'true' }
const LANES = [0, 1]
const POLICY_VIOLATION = 1008
const INTERNAL_ERROR = 1011

type StartLane = (
  lane: number,
  language: string,
  report: (heard: Heard) => void,
  lost: () => void,
) => Recogniser

/** One connection to the backup service: stereo sound in, results for each lane out. */
export function serveBackup(socket: WebSocket, request: IncomingMessage, startLane: StartLane): void {
  socket.on('error', error => console.error('[Speech]', error.message))
  const query = new URLSearchParams(request.url?.split('?')[1])
  // Query values are text, hence the strings in `SOUND`. A missing parameter reads as null and is
  // refused by its name.
  const wrong = Object.entries(SOUND).find(([name, value]) => query.get(name) !== value)
  if (wrong) return socket.close(POLICY_VIOLATION, `${wrong[0]} must be ${wrong[1]}.`)

  const recognisers = LANES.map(lane => {
    const report = results((tokens, is_final) => socket.send(resultFrame(lane, tokens, is_final)))
    return startLane(lane, query.get('language') ?? 'en', report, () => socket.close(INTERNAL_ERROR))
  })
  let isEnded = false
  socket.on('message', async (frame: Buffer, isBinary) => {
    if (isEnded) return
    if (isBinary) {
      for (const lane of LANES) recognisers[lane]?.feed(laneOf(frame, lane))
      return
    }
    const message = parseJson(frame.toString())
    if (!isRecord(message) || message.type !== 'CloseStream') return
    // Set before the wait, so sound or a second `CloseStream` that arrives meanwhile is ignored.
    // The socket stays open until the recognisers finish, so results reported meanwhile can still
    // be sent.
    isEnded = true
    await Promise.all(recognisers.map(recogniser => recogniser.finish()))
    socket.close(1000)
  })
  socket.on('close', () => {
    for (const recogniser of recognisers) recogniser.close()
  })
}

/** A stretch is final once nothing in it is a guess any more. */
function results(send: (tokens: Token[], isFinal: boolean) => void): (heard: Heard) => void {
  // Settled tokens pile up while guesses are replaced by each report. If `a` is final and `b` a
  // guess, both go out as interim; when `b` turns final, both go out again as final and the list
  // starts afresh.
  let settled: Token[] = []
  return ({ tokens }) => {
    const guess = tokens.filter(token => !token.is_final)
    settled.push(...tokens.filter(token => token.is_final))
    if (settled.length + guess.length > 0) send([...settled, ...guess], guess.length === 0)
    if (guess.length === 0) settled = []
  }
}

function resultFrame(lane: number, tokens: Token[], is_final: boolean): string {
  const words = tokens.map(({ text, start_ms, end_ms, confidence, language }) => ({
    word: text
      .trim()
      .toLowerCase()
      .replace(/[.,!?]$/, ''),
    punctuated_word: text.trim(),
    start: start_ms / 1000,
    end: end_ms / 1000,
    confidence,
    language,
  }))
  return JSON.stringify({
    type: 'Results',
    channel_index: [lane, 2],
    is_final,
    channel: { alternatives: [{ words }] },
  })
}

function laneOf(stereo: Buffer, lane: number): Buffer {
  // A stereo frame is 4 bytes, one 16-bit sample for each lane. Ten bytes give 2 frames, with lane
  // 1 read at offsets 2 and 6, and the last 2 bytes are dropped.
  const frames = Math.floor(stereo.length / 4)
  const mono = Buffer.alloc(frames * 2)
  for (let i = 0; i < frames; i++) mono.writeInt16LE(stereo.readInt16LE(i * 4 + lane * 2), i * 2)
  return mono
}
