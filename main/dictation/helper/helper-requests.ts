import type {
  DictationHelperCommand,
  DictationHelperEvent,
} from '../../../common/dictation/helper-protocol.ts'
import type { InsertResult } from '../../../common/dictation/types.ts'

const SELECTION_TIMEOUT_MS = 1500
/** Not every observation is answered. */
const MAX_OBSERVATIONS = 16

export interface SelectionAnswer {
  text: string | null
  unreadable?: boolean
}

export type SendToHelper = (command: DictationHelperCommand) => boolean

/** The helper's commands that are answered, matched to their answers by id. */
export class HelperRequests {
  readonly #send: SendToHelper
  readonly #insertions = new Map<number, (result: InsertResult) => void>()
  readonly #selections = new Map<number, (selection: SelectionAnswer) => void>()
  readonly #observations = new Map<number, (edited: string) => void>()
  #lastId = 0

  constructor(send: SendToHelper) {
    this.#send = send
  }

  /** `onEdited` hears what the user made of the text afterwards. */
  async insert(text: string, target?: string, onEdited?: (edited: string) => void): Promise<InsertResult> {
    const id = ++this.#lastId
    if (!this.#send({ cmd: 'insert', id, text, target })) return 'appError'
    const result = await new Promise<InsertResult>(resolve => this.#insertions.set(id, resolve))
    this.#insertions.delete(id)
    if (onEdited && (result === 'ok' || result === 'unverified')) {
      this.#observations.set(id, onEdited)
      if (this.#observations.size > MAX_OBSERVATIONS)
        this.#observations.delete(Math.min(...this.#observations.keys()))
      this.#send({ cmd: 'observe', id, text })
    }
    return result
  }

  /** A helper that doesn't answer in time may have met a selection that it can't read. */
  async readSelection(): Promise<SelectionAnswer> {
    const id = ++this.#lastId
    if (!this.#send({ cmd: 'selection', id })) return { text: null }
    const { promise, resolve } = Promise.withResolvers<SelectionAnswer>()
    const timer = setTimeout(resolve, SELECTION_TIMEOUT_MS, { text: null, unreadable: true })
    this.#selections.set(id, resolve)
    const answer = await promise
    clearTimeout(timer)
    this.#selections.delete(id)
    return answer
  }

  onAnswer(event: DictationHelperEvent): void {
    if (event.evt === 'inserted')
      this.#insertions.get(event.id)?.(event.result === 'unverified' ? 'unverified' : 'ok')
    else if (event.evt === 'insertFailed') this.#insertions.get(event.id)?.(event.reason)
    else if (event.evt === 'selection') this.#selections.get(event.id)?.(event)
    else if (event.evt === 'observed') {
      this.#observations.get(event.id)?.(event.text)
      this.#observations.delete(event.id)
    }
  }

  /** The helper is gone and won't answer. */
  failInsertions(): void {
    for (const answer of this.#insertions.values()) answer('appError')
  }
}
