import { appendFileSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { BYTES_PER_SECOND } from '../../../common/dictation/audio.ts'
import type { DictationMode } from '../../../common/dictation/types.ts'
import { fieldsOf, parseJson } from '../../../common/values.ts'
import { fileId, idsIn, readOrNull } from '../file-names.ts'

export interface LiveSpoolMeta {
  id: string
  mode: DictationMode
  at: number
}

/** Writes a running dictation's audio to disk every second, so that a crash loses no more than that. */
export class LiveSpool {
  readonly #folder: string
  readonly #userId: string
  /** What isn't written yet, by the id of each open spool. */
  readonly #open = new Map<string, Buffer>()

  constructor(accountFolder: string, userId: string) {
    this.#folder = join(accountFolder, 'live')
    this.#userId = userId
  }

  /** This and the next one return whether it worked: a dictation goes on without its spool. */
  open({ id, mode, at }: LiveSpoolMeta): boolean {
    const meta = JSON.stringify({ id, userId: this.#userId, mode, at })
    return quietly('open', () => {
      mkdirSync(this.#folder, { recursive: true, mode: 0o700 })
      // a half-written file is read with defaults
      writeFileSync(this.#file(id, 'json'), meta, { mode: 0o600 })
      this.#open.set(id, Buffer.alloc(0))
    })
  }

  append(id: string, pcm: Uint8Array): boolean {
    const gathered = this.#open.get(id)
    if (!gathered) return false
    this.#open.set(id, Buffer.concat([gathered, pcm]))
    const isDue = gathered.length + pcm.length >= BYTES_PER_SECOND
    return !isDue || quietly('write', () => this.#flush(id))
  }

  /** Ends the spool but leaves its files, to be recovered like those of a crash. */
  release(id: string): void {
    quietly('write', () => this.#flush(id))
    this.#open.delete(id)
  }

  discard(id: string): void {
    this.#open.delete(id)
    for (const ending of ['pcm', 'json'])
      quietly('discard', () => rmSync(this.#file(id, ending), { force: true }))
  }

  /** The spools that no dictation of this process owns, oldest first. */
  orphans(): Array<{ meta: LiveSpoolMeta; pcm: Buffer }> {
    const orphans = idsIn(this.#folder, '.json')
      .filter(id => !this.#open.has(id))
      .map(id => {
        const stored = parseJson(String(readOrNull(this.#file(id, 'json'))))
        const { mode, at } = fieldsOf(stored)
        const meta: LiveSpoolMeta = {
          id,
          mode: mode === 'note' || mode === 'command' ? mode : 'dictate',
          at: typeof at === 'number' ? at : Date.now(),
        }
        const pcm = readOrNull(this.#file(id, 'pcm')) ?? Buffer.alloc(0)
        return { meta, pcm: pcm.subarray(0, pcm.length - (pcm.length % 2)) }
      })
    return orphans.sort((a, b) => a.meta.at - b.meta.at)
  }

  #flush(id: string): void {
    const gathered = this.#open.get(id)
    if (!gathered?.length) return
    appendFileSync(this.#file(id, 'pcm'), gathered, { mode: 0o600 })
    this.#open.set(id, Buffer.alloc(0))
  }

  #file(id: string, ending: string): string {
    return join(this.#folder, `${fileId(id)}.${ending}`)
  }
}

function quietly(step: string, work: () => void): boolean {
  try {
    work()
    return true
  } catch (error) {
    console.warn(`[Dictation] live spool ${step} failed`, error)
    return false
  }
}
