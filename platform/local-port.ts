import { type AddressInfo, createServer, type Socket } from 'node:net'

/**
 * A port of this computer that is taken at once: the browser can be started with it while the server that will
 * answer there is still being read. Whoever knocks before waits.
 */
export class LocalPort {
  #waiting: Socket[] = []
  #answer = (socket: Socket): void => void this.#waiting.push(socket)
  readonly #server = createServer(socket => this.#answer(socket))

  listen(): Promise<number> {
    return new Promise((resolve, reject) => {
      this.#server.once('error', reject)
      this.#server.listen(0, '127.0.0.1', () => resolve((this.#server.address() as AddressInfo).port))
    })
  }

  serve(answer: (socket: Socket) => void): void {
    this.#answer = answer
    for (const socket of this.#waiting) answer(socket)
    this.#waiting = []
  }

  close(): void {
    this.#server.close()
  }
}
