import { createReadStream } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { Socket } from 'node:net'
import { extname, join, normalize, sep } from 'node:path'
import { type Readable, Stream } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { type WebSocket, WebSocketServer } from 'ws'
import { isSameSecret } from '../same-secret.ts'
import { OPENING_PATH } from './browser.ts'

export interface LocalAnswer {
  status: number
  headers: Record<string, string | number>
  body: string | Readable
}

export interface PageServerOptions {
  /** The only address under which our pages know this server. */
  origin: string
  /** Drawn at each start; whoever doesn't send it is refused before anything else happens. */
  secret: string
  pageFolder: string
  /** The empty page's colour, which shows before a page paints. */
  background: string
  title: string
  /** Sent with every page and asset. */
  pageHeaders: () => Record<string, string>
  /** The first script of a window's page. */
  bridgeScript: (windowId: string) => Promise<string>
  /** Returns the addresses under "/local-file/", given the file's still encoded path. */
  localFile: (encodedPath: string, range: string | undefined) => Promise<LocalAnswer>
  connected: (windowId: string, socket: WebSocket) => void
}

const contentTypes: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.wasm': 'application/wasm',
}

/**
 * A worker lives by the policy of its own answer, not of its page. Scripts named "….wasm-worker" may compile
 * WebAssembly, which no page may, and can talk to nobody but this server.
 */
const WASM_WORKER = /\.wasm-worker-[\w-]+\.js$/
const WASM_WORKER_POLICY = "default-src 'none'; script-src 'self' 'wasm-unsafe-eval'; connect-src 'self'"

/** Largest message between a page and us: a long recording's samples. */
const MAX_MESSAGE_BYTES = 2 ** 30

/**
 * Serves our pages, their socket and local media on a port of this computer. Other programs and web sites can
 * find the port, so every request must carry this start's secret and name our own origin.
 */
export class PageServer {
  readonly #options: PageServerOptions
  readonly #server: Server
  readonly #sockets = new WebSocketServer({
    noServer: true,
    perMessageDeflate: false,
    maxPayload: MAX_MESSAGE_BYTES,
  })

  constructor(options: PageServerOptions) {
    this.#options = options
    this.#server = createServer((request, response) => {
      this.#answer(request, response).catch(() => response.destroy())
    })
    this.#server.on('upgrade', (request, socket, head) => {
      // a stranger who resets the connection must not end the application
      socket.on('error', () => {})
      const url = URL.parse(request.url ?? '/', options.origin)
      if (!url || !this.#isOurs(request) || request.headers.origin !== options.origin) {
        socket.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\nContent-Length: 0\r\n\r\n')
        return
      }
      this.#sockets.handleUpgrade(request, socket, head, connection =>
        options.connected(url.searchParams.get('window') ?? '', connection),
      )
    })
  }

  /** Takes over a connection that somebody made to our port. */
  accept(socket: Socket): void {
    this.#server.emit('connection', socket)
  }

  close(): void {
    for (const socket of this.#sockets.clients) socket.terminate()
    this.#server.closeAllConnections()
  }

  #isOurs(request: IncomingMessage): boolean {
    const { origin, secret } = this.#options
    const cookie = /(?:^|;\s*)start=([^;]*)/.exec(request.headers.cookie ?? '')?.[1] ?? ''
    return (
      request.headers.host === new URL(origin).host &&
      (request.headers.origin === undefined || request.headers.origin === origin) &&
      isSameSecret(cookie, secret)
    )
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (!this.#isOurs(request) || request.url?.startsWith(OPENING_PATH)) return this.#refuse(response)
    if (request.method !== 'GET' && request.method !== 'HEAD')
      return finish(response, 405, 'Method not allowed')
    const url = new URL(request.url ?? '/', this.#options.origin)
    if (url.pathname.startsWith('/local-file/')) {
      const encodedPath = url.pathname.slice('/local-file'.length)
      return this.#sendLocal(response, await this.#options.localFile(encodedPath, request.headers.range))
    }
    for (const [name, value] of Object.entries(this.#options.pageHeaders())) response.setHeader(name, value)
    if (url.pathname === '/') return this.#sendPage(response, url.searchParams.get('window') ?? '')
    if (url.pathname === '/bridge.js') {
      response.setHeader('Cache-Control', 'no-store')
      response.setHeader('Content-Type', contentTypes['.js'] as string)
      return finish(response, 200, await this.#options.bridgeScript(url.searchParams.get('window') ?? ''))
    }
    return this.#sendAsset(response, url.pathname)
  }

  /** Strangers get an empty page. A new window shows the same one until it is sent to its address. */
  #refuse(response: ServerResponse): void {
    const { title, background } = this.#options
    response.setHeader('Content-Type', 'text/html')
    response.setHeader('Cache-Control', 'no-store')
    finish(response, 403, `<title>${title}</title><body style="background:${background}">`)
  }

  async #sendPage(response: ServerResponse, windowId: string): Promise<void> {
    const page = await readFile(join(this.#options.pageFolder, 'index.html'), 'utf8')
    const bridge = `<script src="/bridge.js?window=${encodeURIComponent(windowId)}"></script>`
    response.setHeader('Content-Type', contentTypes['.html'] as string)
    response.setHeader('Cache-Control', 'no-store')
    finish(response, 200, page.replace('</title>', `</title>${bridge}`))
  }

  async #sendAsset(response: ServerResponse, pathname: string): Promise<void> {
    const file = normalize(join(this.#options.pageFolder, decodeURIComponent(pathname)))
    const size = file.startsWith(this.#options.pageFolder + sep) ? await fileSize(file) : null
    if (size === null) return finish(response, 404, 'Not found')
    response.setHeader('Content-Type', contentTypes[extname(file)] ?? 'application/octet-stream')
    response.setHeader('Content-Length', size)
    if (WASM_WORKER.test(pathname)) response.setHeader('Content-Security-Policy', WASM_WORKER_POLICY)
    // asset names hold a hash of their content, so the browser may keep them with their compiled code
    response.setHeader('Cache-Control', 'max-age=31536000, immutable')
    response.writeHead(200)
    await pipeline(createReadStream(file), response)
  }

  async #sendLocal(response: ServerResponse, { status, headers, body }: LocalAnswer): Promise<void> {
    response.writeHead(status, { ...headers, 'X-Content-Type-Options': 'nosniff' })
    if (!(body instanceof Stream)) {
      response.end(body)
      return
    }
    // a player that seeks drops the stream half-way; that is no failure
    await pipeline(body, response).catch(() => {})
  }
}

async function fileSize(file: string): Promise<number | null> {
  const stats = await stat(file).catch(() => null)
  return stats?.isFile() ? stats.size : null
}

function finish(response: ServerResponse, status: number, body: string): void {
  response.writeHead(status, { 'Content-Length': Buffer.byteLength(body) })
  response.end(body)
}
