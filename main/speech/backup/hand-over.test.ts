/*
 * Plays two minutes of sound to the main client and the backup engine at once, takes the main
 * service down in the middle, and compares the words both engines wrote with the words that were
 * spoken. Each service is an in-memory socket that answers through `setTimeout`, so the fake clock
 * must be running before an engine opens one. The outage follows the sound: `second` moves with
 * the batches, and `mainService` asks about it at each frame.
 */
import { EventEmitter } from 'node:events'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import type { Utterance } from '../../../common/meeting.ts'
import { RealtimeSttClient } from '../realtime-client.ts'
import { BackupSttEngine } from './backup-engine.ts'
import { handOverWhilePaused } from './hand-over.ts'

// Every batch of 125 ms is one "word": its samples hold its number, which the two fake services read back.
const BATCH_MS = 125

class FakeSocket extends EventEmitter {
  readyState: number = WebSocket.CONNECTING
  readonly heard: number[] = []
  readonly #react: (socket: FakeSocket, text?: string) => void

  constructor(react: (socket: FakeSocket, text?: string) => void) {
    super()
    this.#react = react
    setTimeout(() => {
      this.readyState = WebSocket.OPEN
      this.emit('open')
    })
  }
  send(frame: string | Uint8Array) {
    // All samples of a batch are equal, and averaging two equal lanes changes nothing, (5 + 5 + 1)
    // >> 1 being 5, so the first sample is enough.
    if (typeof frame !== 'string') this.heard.push(Buffer.from(frame).readInt16LE())
    // The state is checked when the answer is due, so a frame sent just before a close gets none.
    setTimeout(
      () =>
        this.readyState === WebSocket.OPEN &&
        this.#react(this, typeof frame === 'string' ? frame : undefined),
    )
  }
  reply(message: object) {
    this.emit('message', JSON.stringify(message))
  }
  close(code = 1006) {
    this.readyState = WebSocket.CLOSED
    this.emit('close', code, '')
  }
  terminate = this.close
}

function mainService(isDown: () => boolean) {
  let settled = 0
  return new FakeSocket((socket, text) => {
    if (isDown()) return socket.close(1011)
    // The newest four words stay guesses: with 10 heard, 6 are final. The empty text that ends the
    // sound settles them all. The maximum keeps the count from going below 0 at the start.
    const until = Math.max(settled, socket.heard.length - (text === '' ? 0 : 4))
    const tokens = socket.heard.map((word, i) => ({
      text: ` ${word}`,
      start_ms: i * BATCH_MS,
      end_ms: (i + 1) * BATCH_MS,
      is_final: i < until,
    }))
    socket.reply({
      tokens: tokens.slice(settled),
      total_audio_proc_ms: tokens.length * BATCH_MS,
      finished: text === '',
    })
    // Moved only after the reply, which starts at the old value: a word is sent as final once, a
    // guess again and again.
    settled = until
  })
}

function backupService() {
  let settled = 0
  return new FakeSocket((socket, text = '') => {
    const words = socket.heard
      .map((word, i) => ({ word: `${word}`, start: i / 8, end: (i + 1) / 8 }))
      .slice(settled)
    // 30 waiting words, 3.75 s of sound, become final by themselves; fewer need a text with
    // `Finalize`.
    const is_final = words.length >= 30 || text.includes('Finalize')
    socket.reply({ type: 'Results', channel_index: [1, 2], is_final, channel: { alternatives: [{ words }] } })
    if (is_final) settled = socket.heard.length
    if (text.includes('CloseStream')) socket.close(1000)
  })
}

beforeEach(() => {
  vi.useFakeTimers()
  // the shortest wait before a reconnect
  vi.spyOn(Math, 'random').mockReturnValue(0)
  for (const output of ['log', 'warn', 'error'] as const) vi.spyOn(console, output).mockReturnValue()
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test('a backup that does not finish takes no word from the screen', async () => {
  const backup = new BackupSttEngine({
    model: 'model',
    languageHints: () => [],
    resolveAuth: async () => ({ url: '', headers: { Authorization: '' } }),
    openSocket: () =>
      new FakeSocket((socket, text) => {
        const words = [{ word: 'Bye', start: 0, end: 0.1 }]
        if (text === undefined)
          socket.reply({ type: 'Results', channel_index: [1, 2], channel: { alternatives: [{ words }] } })
      }) as never,
  })
  const texts: string[] = []
  backup.on('transcript', line => texts.push(line.text))
  backup.start(0, { inPerson: false })
  backup.feed(new Uint8Array(8000))
  await vi.advanceTimersByTimeAsync(100)
  // Not awaited yet: the service ignores the stop, so the wait can end only when the fake clock
  // moves.
  const stopped = backup.stop()
  await vi.advanceTimersByTimeAsync(8000)
  await stopped
  expect(texts).toEqual(['Bye'])
})

test.each([
  ['comes back', { downSec: 30, failedCredentials: 0, backupDrops: false }],
  ['stays away', { downSec: 500, failedCredentials: 0, backupDrops: false }],
  ['is replaced only at the second try', { downSec: 30, failedCredentials: 1, backupDrops: false }],
  ['is replaced by a backup that drops too', { downSec: 30, failedCredentials: 0, backupDrops: true }],
])('no word is lost or doubled when the service stops mid-sentence and %s', async (_, trouble) => {
  let second = 0
  let { failedCredentials } = trouble
  let backupSocket: FakeSocket | undefined
  const client = new RealtimeSttClient({
    url: '',
    model: '',
    languageHints: () => [],
    inPerson: () => false,
    // Counted in seconds of sound: with `downSec` 30 the service refuses from 40 to 70, with 500
    // until after the sound ends at 120.
    openSocket: () => mainService(() => second >= 40 && second < 40 + trouble.downSec) as never,
  })
  const backup = new BackupSttEngine({
    model: 'model',
    languageHints: () => [],
    resolveAuth: async () => {
      if (failedCredentials-- > 0) throw new Error('refused')
      return { url: '', headers: { Authorization: '' } }
    },
    openSocket: () => {
      backupSocket = backupService()
      return backupSocket as never
    },
  })
  handOverWhilePaused(client, backup, () => false)
  // A line comes again under the same id while it grows, so the map keeps its last state.
  const lines = new Map<string, Utterance>()
  for (const engine of [client, backup] as EventEmitter[])
    engine.on('transcript', line => lines.set(line.id, line))

  void client.connect('key')
  const spoken = Array.from({ length: 120 * 8 }, (_, i) => i)
  for (const word of spoken) {
    await vi.advanceTimersByTimeAsync(BATCH_MS)
    // Eighths are exact in floating point, so the comparison with 61 below is true for one batch,
    // word 488.
    second = word / 8
    const batch = new Uint8Array(new Int16Array(4000).fill(word).buffer)
    client.sendAudio(batch)
    backup.feed(batch)
    if (backup.isStreaming) client.markHeardElsewhere()
    if (second === 61 && trouble.backupDrops) backupSocket?.close()
  }
  // The outage begins at 40 of 120 s, so only one longer than 80 s leaves the backup at work at
  // the end.
  expect(backup.active).toBe(trouble.downSec > 80)
  const stopped = Promise.all([client.close(), backup.stop()])
  await vi.advanceTimersByTimeAsync(100)
  expect((await stopped)[0]).toBe(0)

  const written = [...lines.values()].filter(line => line.text).sort((a, b) => a.start - b.start)
  // One comparison finds lost, doubled and swapped words alike.
  expect(written.flatMap(line => line.text.split(' ').map(Number))).toEqual(spoken)
  expect(written.filter(line => !line.is_final || line.gapBefore)).toEqual([])
})
