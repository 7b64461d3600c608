import { spawn } from 'node:child_process'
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
    else openInBrowser(letter.link)
  }

  routes(): Route[] {
    const waiting = this.#waiting
    return waiting ? [{ method: 'GET', path: '/control/letters', answer: () => json(waiting) }] : []
  }
}

function openInBrowser(address: string): void {
  const [program, ...args] =
    process.platform === 'darwin'
      ? ['open']
      : process.platform === 'win32'
        ? ['rundll32', 'url.dll,FileProtocolHandler']
        : ['xdg-open']
  const child = spawn(program as string, [...args, address], { detached: true, stdio: 'ignore' })
  child.on('error', error => console.error(`The browser could not be opened: ${error.message}`))
  child.unref()
}
