/*
 * Turns the helper's separate commands and events into calls that can be awaited. Each request
 * takes the next id, stores a callback under it and sends its command; onAnswer finds the callback
 * by the event's id. Insertions and selections are also settled by a timeout. All requests share
 * one counter, so an id belongs to one request, and an insertion's later observation reuses it.
 */
import type {
  DictationHelperCommand,
  DictationHelperEvent,
  InsertPlace,
} from '../../../common/dictation/helper-protocol.ts'
import type { InsertResult } from '../../../common/dictation/types.ts'

const INSERT_TIMEOUT_MS = 3000
const SELECTION_TIMEOUT_MS = 1500
/** Not every observation is answered. */
const MAX_OBSERVATIONS = 16

/**
 * Made here, null text with unreadable means that the time ran out, and without it that the
 * command couldn't be sent.
 */
export interface SelectionAnswer {
  text: string | null
  unreadable?: boolean
}

export type ContextAnswer = Extract<DictationHelperEvent, { evt: 'context' }>

/**
 * False means that the command didn't go out, so no answer is to be expected.
 */
export type SendToHelper = (command: DictationHelperCommand) => boolean

/** The helper's commands that are answered, matched to their answers by id. */
export class HelperRequests {
  readonly #send: SendToHelper
  readonly #insertions = new Map<number, (result: InsertResult) => void>()
  readonly #selections = new Map<number, (selection: SelectionAnswer) => void>()
  readonly #observations = new Map<number, (edited: string) => void>()
  readonly #contexts = new Map<number, (context: ContextAnswer) => void>()
  #lastId = 0

  constructor(send: SendToHelper) {
    this.#send = send
  }

  /** `onEdited` hears what the user made of the text afterwards. */
  async insert(
    text: string,
    place: InsertPlace = {},
    onEdited?: (edited: string) => void,
  ): Promise<InsertResult> {
    const id = ++this.#lastId
    // Nothing was sent, so this returns before a timer or an entry is made.
    if (!this.#send({ cmd: 'insert', id, text, ...place })) return 'appError'
    const { promise, resolve } = Promise.withResolvers<InsertResult>()
    // Timer and answer both call resolve, and the first one counts. An answer after the timeout
    // finds no entry and is dropped.
    const timer = setTimeout(resolve, INSERT_TIMEOUT_MS, 'timeout')
    this.#insertions.set(id, resolve)
    const result = await promise
    clearTimeout(timer)
    this.#insertions.delete(id)
    if (onEdited && (result === 'ok' || result === 'unverified')) {
      // Stored before the command is sent, so that the answer finds it.
      this.#observations.set(id, onEdited)
      // Ids only grow, so the smallest key is the oldest: with 1 to 17 all unanswered, 1 is
      // dropped.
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

  /** The names come first, since the field's program may be slow to answer. Resolves when all is told. */
  readContext(onTold: (context: ContextAnswer) => void): Promise<void> {
    const id = ++this.#lastId
    return new Promise(resolve => {
      this.#contexts.set(id, context => {
        onTold(context)
        // The entry stays, so the same callback also hears the part that follows.
        if (context.fieldFollows) return
        this.#contexts.delete(id)
        resolve()
      })
      this.#send({ cmd: 'context', id })
    })
  }

  /**
   * An event whose id has no entry is ignored. A context event without an id goes to the newest
   * open context request; with none open, Math.max gives -Infinity, which matches nothing.
   */
  onAnswer(event: DictationHelperEvent): void {
    if (event.evt === 'inserted')
      this.#insertions.get(event.id)?.(event.result === 'unverified' ? 'unverified' : 'ok')
    else if (event.evt === 'insertFailed') this.#insertions.get(event.id)?.(event.reason)
    else if (event.evt === 'selection') this.#selections.get(event.id)?.(event)
    else if (event.evt === 'context')
      this.#contexts.get(event.id ?? Math.max(...this.#contexts.keys()))?.(event)
    else if (event.evt === 'observed') {
      this.#observations.get(event.id)?.(event.text)
      this.#observations.delete(event.id)
    }
  }

  /** The helper is gone and won't answer. */
  failInsertions(): void {
    this.#contexts.clear()
    // Each insert then goes on and removes its own entry. Selections are left to their timeout.
    for (const answer of this.#insertions.values()) answer('appError')
  }
}
