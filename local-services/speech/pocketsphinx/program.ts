import { messageOf } from '../../../common/values.ts'
import { surviveFailedPrints } from '../../../platform/printing.ts'
import { BYTES_PER_MS, type Heard } from '../recognition.ts'
import { Listener } from './listener.ts'

// Recognises one stream in a process of its own: sound comes in, a line of JSON goes out for every tenth of a
// second of it. Recognition would hold up the other services, and a fault in the library would end them.

const STEP = 100 * BYTES_PER_MS

surviveFailedPrints()
try {
  const { Decoder } = await import('./library.ts')
  const listener = new Listener(new Decoder())
  let waiting = Buffer.alloc(0)
  for await (const sound of process.stdin) {
    waiting = Buffer.concat([waiting, sound])
    while (waiting.length >= STEP) {
      report(listener.feed(waiting.subarray(0, STEP)))
      waiting = waiting.subarray(STEP)
    }
  }
  report(listener.feed(waiting.subarray(0, waiting.length & ~1)))
  report(listener.finish())
} catch (error) {
  console.error(`[Speech] PocketSphinx doesn't work here, so nothing is written down. ${messageOf(error)}`)
  process.exitCode = 1
}

function report(heard: Heard): void {
  process.stdout.write(`${JSON.stringify(heard)}\n`)
}
