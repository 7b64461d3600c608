import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { messageOf } from '../../../common/values.ts'
import { KeyedLock } from '../../basics/keyed-lock.ts'
import { WorkerProcess } from './worker-process.ts'

type Answer<Reply> = Reply & { id: number; error?: string }

interface WorkerKind {
  tag: string
  program: string
  timeoutMs: number
  /** Where a request's audio waits, below the temporary folder. */
  staging: { prefix: string; file: string }
}

/**
 * A process that runs a model on audio, started when first needed. Requests take turns, so that waiting doesn't
 * count against a timeout. Any failure is logged and gives null; the next request starts a new process.
 */
export class ModelWorker<Reply> {
  readonly #kind: WorkerKind
  readonly #turns = new KeyedLock()
  #child: WorkerProcess<Answer<Reply>> | null = null
  #lastId = 0
  #isStopped = false

  constructor(kind: WorkerKind) {
    this.#kind = kind
  }

  request(samples: Float32Array, fields: object): Promise<Reply | null> {
    return this.#turns
      .run('', () => this.#withStagedAudio(samples, filePath => this.#exchange({ ...fields, filePath })))
      .catch(error => {
        console.warn(this.#kind.tag, messageOf(error))
        return null
      })
  }

  /** For good; resolves when no staged audio is left. */
  stop(): Promise<void> {
    this.#isStopped = true
    this.#kill()
    return this.#turns.idle()
  }

  async #withStagedAudio(samples: Float32Array, work: (file: string) => Promise<Reply>): Promise<Reply> {
    const { prefix, file } = this.#kind.staging
    const folder = await mkdtemp(join(tmpdir(), prefix))
    try {
      await writeFile(join(folder, file), samples, { mode: 0o600 })
      return await work(join(folder, file))
    } finally {
      await rm(folder, { recursive: true, force: true })
    }
  }

  async #exchange(fields: object): Promise<Reply> {
    if (this.#isStopped) throw new Error('stopped')
    this.#child ??= this.#start()
    const child = this.#child
    const id = ++this.#lastId
    const { promise, resolve, reject } = Promise.withResolvers<Reply>()
    const onMessage = (reply: Answer<Reply>) => {
      if (reply.id !== id) return
      if (reply.error) reject(new Error(`compute error: ${reply.error}`))
      else resolve(reply)
    }
    const onEnded = (reason: string) => reject(new Error(`${reason}; a new worker starts on the next call`))
    const timer = setTimeout(() => {
      reject(new Error('timed out'))
      // it would keep every later request waiting
      this.#kill()
    }, this.#kind.timeoutMs)
    child
      .on('message', onMessage)
      .on('ended', onEnded)
      .send({ id, ...fields })
    try {
      return await promise
    } finally {
      clearTimeout(timer)
      child.off('message', onMessage).off('ended', onEnded)
    }
  }

  #start(): WorkerProcess<Answer<Reply>> {
    const { program, tag } = this.#kind
    const child = new WorkerProcess<Answer<Reply>>(program)
    child.on('stderr', line => console.warn(tag, 'child stderr:', line))
    return child.on('ended', () => {
      if (this.#child === child) this.#child = null
    })
  }

  #kill(): void {
    this.#child?.kill()
    this.#child = null
  }
}
