import { messageOf } from '../../../common/values.ts'
import { surviveFailedPrints } from '../../../platform/printing.ts'
import type { Heard } from '../recognition.ts'

// Recognition would hold up the other services, and a fault in the library would end them: it runs in a program of its
// own. What is live shares one, since each needs as much memory as the model.

/** Sound of the stream with this number, or what becomes of it. */
export interface Order {
  stream: number
  sound: Uint8Array | 'ended' | 'closed'
}

/** Without a stream: the model is loaded. */
export interface Answer {
  stream?: number
  heard?: Heard
}

surviveFailedPrints()
process.on('disconnect', () => process.exit())
const answer = (message: Answer) => process.send?.(message, () => {})
const isLive = process.argv.includes('live')

try {
  const { loadWriter, speechDetector } = await import('./model.ts')
  const { Listener } = await import('./listener.ts')
  const loading = loadWriter()
  const listeners = new Map<number, InstanceType<typeof Listener>>()

  // whoever speaks at once is heard while the model is loaded
  process.on('message', async ({ stream, sound }: Order) => {
    if (sound === 'closed') {
      listeners.get(stream)?.close()
      return listeners.delete(stream)
    }
    const listener =
      listeners.get(stream) ??
      new Listener(
        async samples => (await loading)(samples),
        speechDetector(),
        heard => answer({ stream, heard }),
        isLive,
      )
    listeners.set(stream, listener)
    if (sound !== 'ended') return listener.feed(sound)
    await listener.finish()
    answer({ stream })
  })
  await loading
  answer({})
} catch (error) {
  console.error(`[Speech] The recogniser doesn't work here, so nothing is written down. ${messageOf(error)}`)
  process.exit(1)
}
