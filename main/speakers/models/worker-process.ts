import { EventEmitter } from 'node:events'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { root } from '../../basics/build.ts'

const THREAD = join(root, 'main', 'speakers', 'models', 'fork-thread.ts')

/** What the thread that owns the process reports. */
export type ProcessEvent =
  | { type: 'started'; pid: number | undefined }
  | { type: 'message'; message: unknown }
  | { type: 'stderr'; line: string }
  | { type: 'ended'; reason: string }

/**
 * A forked program with a message channel. A thread does the forking: it blocks for longer the more memory this
 * process holds, and that is an hour of samples by then.
 */
export class WorkerProcess<Message> extends EventEmitter<{
  message: [Message]
  stderr: [line: string]
  ended: [reason: string]
}> {
  readonly #thread: Worker

  constructor(program: string) {
    super()
    this.#thread = new Worker(THREAD, { workerData: program })
    let pid: number | undefined
    // the thread gets no turn at our exit, and a busy program wouldn't notice it
    const killAtExit = () => {
      try {
        if (pid) process.kill(pid, 'SIGKILL')
      } catch {
        // it has just ended
      }
    }
    const end = (reason: string) => {
      process.off('exit', killAtExit)
      this.emit('ended', reason)
    }
    process.once('exit', killAtExit)
    this.#thread.on('error', error => end(String(error)))
    this.#thread.on('message', (event: ProcessEvent) => {
      if (event.type === 'started') pid = event.pid
      else if (event.type === 'message') this.emit('message', event.message as Message)
      else if (event.type === 'stderr') this.emit('stderr', event.line)
      else end(event.reason)
    })
  }

  send(request: object): void {
    this.#thread.postMessage(request)
  }

  kill(): void {
    this.#thread.postMessage(null)
  }
}
