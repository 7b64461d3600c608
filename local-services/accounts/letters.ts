import { openOutside } from '../../platform/outside.ts'
import type { Route } from '../router.ts'
import { json } from '../router.ts'

interface Letter {
  to: string
  link: string
}

/**
 * There is no mail on the way to this computer, so the link that a letter would have brought opens in the
 * browser. Under test it waits to be fetched instead.
 */
export class Letters {
  readonly #waiting: Letter[] | null

  constructor(underTest: boolean) {
    this.#waiting = underTest ? [] : null
  }

  send(letter: Letter): void {
    if (this.#waiting) this.#waiting.push(letter)
    else openOutside(letter.link)
  }

  routes(): Route[] {
    const waiting = this.#waiting
    return waiting ? [{ method: 'GET', path: '/control/letters', answer: () => json(waiting) }] : []
  }
}
