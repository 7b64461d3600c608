import { type ChildProcess, fork } from 'node:child_process'
import { constants, setPriority } from 'node:os'
import { join } from 'node:path'
import { startWordlessRecogniser } from '../no-words.ts'
import { BYTES_PER_MS, type Heard, type Recogniser } from '../recognition.ts'
import type { Answer, Order } from './program.ts'

/** The next dictation finds the model loaded. */
const KEPT_MS = 300_000

interface Stream {
  report: (heard: Heard) => void
  finished: () => void
  lost: (mayWork: boolean) => void
}

/** Recognises English speech in a program of its own, which starts when it is needed. */
export class RecogniserProgram {
  readonly #isLive: boolean
  readonly #streams = new Map<number, Stream>()
  #child: ChildProcess | null = null
  #lastStream = 0
  #end?: NodeJS.Timeout

  constructor(isLive: boolean) {
    this.#isLive = isLive
  }

  /** `lost` tells that the program broke down in the middle, and whether another one may work. */
  listen(report: Stream['report'], lost: Stream['lost']): Recogniser {
    const { promise, resolve: finished } = Promise.withResolvers<void>()
    const stream = ++this.#lastStream
    this.#streams.set(stream, { report, finished, lost })
    clearTimeout(this.#end)
    this.#child ??= this.#start()
    const child = this.#child
    const send = (sound: Order['sound']) => void child.send({ stream, sound }, () => {})
    return {
      feed: send,
      finish: () => {
        send('ended')
        return promise
      },
      close: () => {
        if (!this.#streams.delete(stream)) return
        send('closed')
        if (this.#streams.size > 0) return
        this.#end = setTimeout(() => this.#stop(), this.#isLive ? KEPT_MS : 0).unref()
      },
    }
  }

  #start(): ChildProcess {
    const child = fork(join(import.meta.dirname, 'program.ts'), this.#isLive ? ['live'] : [], {
      execArgv: [],
      serialization: 'advanced',
      stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
    })
    // a file can wait, what people do meanwhile can't
    if (child.pid && !this.#isLive) setPriority(child.pid, constants.priority.PRIORITY_LOW)
    // it must not keep alive who started it
    child.unref()
    child.channel?.unref()

    let isLoaded = false
    const ended = (wasKilled = false) => {
      if (this.#child !== child) return
      this.#child = null
      const streams = [...this.#streams.values()]
      this.#streams.clear()
      for (const { finished, lost } of streams) {
        finished()
        // the system may have needed its memory, also while it was loading
        lost(isLoaded || wasKilled)
      }
    }
    return child
      .on('message', ({ stream, heard }: Answer) => {
        if (stream === undefined) isLoaded = true
        else if (heard) this.#streams.get(stream)?.report(heard)
        else this.#streams.get(stream)?.finished()
      })
      .on('error', error => {
        console.error('[Speech]', error.message)
        ended()
      })
      .on('exit', (_, signal) => ended(signal === 'SIGKILL'))
  }

  #stop(): void {
    this.#child?.kill()
    this.#child = null
  }
}

const live = new RecogniserProgram(true)

/** Where the model can't be loaded, the recording goes on without words. `lost` tells that another try may help. */
export function startRecogniser(report: (heard: Heard) => void, lost: () => void): Recogniser {
  let receivedMs = 0
  let recogniser = live.listen(report, mayWork => {
    if (mayWork) lost()
    else recogniser = startWordlessRecogniser(report, receivedMs)
  })
  return {
    feed: sound => {
      receivedMs += sound.length / BYTES_PER_MS
      recogniser.feed(sound)
    },
    finish: () => recogniser.finish(),
    close: () => recogniser.close(),
  }
}
