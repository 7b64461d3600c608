import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import { type AddressInfo, createServer as createPort, type Server as Port, type Socket } from 'node:net'
import { unescape as decodeSegment } from 'node:querystring'
import type { Duplex } from 'node:stream'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { type WebSocket, WebSocketServer } from 'ws'
import { sleep } from '../common/timers.ts'
import { fieldsOf, parseJson } from '../common/values.ts'
import { isSameUser } from './same-user.ts'

interface RouteContext {
  params: Record<string, string>
  url: URL
  /** Aborts when whoever asked hangs up. */
  signal: AbortSignal
}

/** One address of an outside service. `path` may hold ":name" segments and end in "*". */
export interface Route {
  method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'
  path: string
  answer: (request: Request, context: RouteContext) => Response | Promise<Response>
}

export interface SocketRoute {
  path: string
  /** Checks the upgrade request's credentials. */
  admits?: (request: IncomingMessage) => boolean
  connect: (socket: WebSocket, request: IncomingMessage) => void
}

/** What a test asks a service to do wrong: for the next `times` requests of a route, or for good. */
export interface Fault {
  /** A path as routes have it, or "*". */
  path: string
  status?: number
  body?: string
  delayMs?: number
  /** Takes the request and never answers. */
  silent?: boolean
  /** Ends the answer after this many bytes. */
  cutAfter?: number
  times?: number
}

interface LoggedRequest {
  at: string
  method: string
  path: string
  headers: Record<string, string>
  body: string
}

/** Thrown anywhere below a route to refuse the request; the message is the reply's JSON body. */
export class HttpError extends Error {
  readonly status: number

  constructor(status: number, body: string | object) {
    super(typeof body === 'string' ? body : JSON.stringify(body))
    this.status = status
  }
}

type Answers<Context> = Record<
  `${Route['method']} /${string}`,
  (request: Request, context: Context) => Response | Promise<Response>
>

/** By method and path. */
export function routesOf(answers: Answers<RouteContext>): Route[] {
  return Object.entries(answers).map(([address, answer]) => {
    const [method, path] = address.split(' ') as [Route['method'], string]
    return { method, path, answer }
  })
}

/** Likewise, for signed-in accounts alone. */
export function signedInRoutes<Account>(
  { accountOf }: { accountOf: (request: Request) => Account | null },
  answers: Answers<RouteContext & { account: Account }>,
): Route[] {
  const guarded = Object.entries(answers).map(([address, answer]): [string, Route['answer']] => [
    address,
    (request, context) => {
      const account = accountOf(request)
      return account ? answer(request, { ...context, account }) : json({ error: 'unauthorized' }, 401)
    },
  ])
  return routesOf(Object.fromEntries(guarded))
}

const LOGGED_REQUESTS = 2000
const LOGGED_BODY = 100_000

/** Serves the routes of all local services on one port, remembers what came in, and fails on request. */
export class Router {
  readonly requests: LoggedRequest[] = []
  readonly faults: Fault[] = []
  readonly #routes: Route[]
  readonly #isLogged: boolean
  readonly #socketRoutes: SocketRoute[]
  readonly #server: Server
  readonly #port: Port = createPort({ noDelay: true }, socket => this.accept(socket))
  readonly #connections = new Set<Socket>()
  readonly #sockets = new WebSocketServer({ noServer: true })

  /** `underTest`: keeps what came in, which holds passwords and keys, and opens the addresses that tell it. */
  constructor(routes: Route[], socketRoutes: SocketRoute[], underTest = false) {
    this.#isLogged = underTest
    this.#routes = underTest ? [...this.#controlRoutes(), ...routes] : routes
    this.#socketRoutes = socketRoutes
    this.#server = createServer((request, response) => {
      this.#serve(request, response).catch(error => {
        console.error(`${request.method} ${request.url}:`, error)
        response.destroy()
      })
    })
    this.#server.on('upgrade', (request, socket, head) => this.#upgrade(request, socket, head))
  }

  /** Returns the port; 0 asks for any free one. */
  async listen(wished = 0): Promise<number> {
    await new Promise<void>((resolve, reject) => {
      this.#port.once('error', reject)
      this.#port.listen(wished, '127.0.0.1', () => resolve())
    })
    return (this.#port.address() as AddressInfo).port
  }

  /** Serves a connection, also one that another process accepted. The other users of this computer get nothing. */
  accept(socket: Socket): void {
    socket.on('error', () => {})
    this.#connections.add(socket)
    socket.on('close', () => this.#connections.delete(socket))
    if (isSameUser(socket)) this.#server.emit('connection', socket)
    else socket.destroy()
  }

  close(): void {
    this.#port.close()
    // the HTTP server knows only connections that it accepted itself
    for (const socket of this.#connections) socket.destroy()
  }

  /** Each service may add scripts of its own. */
  #controlRoutes(): Route[] {
    return routesOf({
      'GET /control/routes': () =>
        json([
          ...this.#routes.map(({ method, path }) => `${method} ${path}`),
          ...this.#socketRoutes.map(({ path }) => `GET ${path}`),
        ]),
      'GET /control/requests': () => json(this.requests),
      'POST /control/faults': async request => json(this.faults.push((await request.json()) as Fault)),
      'DELETE /control/faults': () => json(this.faults.splice(0)),
    })
  }

  #upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    socket.on('error', () => {})
    const url = ownUrl(request)
    const route = url && this.#socketRoutes.find(({ path }) => matchPath(path, url.pathname))
    const status = !url
      ? 403
      : !route
        ? 404
        : (this.#takeFault(route.path)?.status ?? (route.admits?.(request) === false ? 401 : 0))
    if (!route || status) {
      socket.end(`HTTP/1.1 ${status} Refused\r\nConnection: close\r\n\r\n`)
      return
    }
    this.#sockets.handleUpgrade(request, socket, head, open => {
      open.on('error', () => {})
      route.connect(open, request)
    })
  }

  async #serve(incoming: IncomingMessage, outgoing: ServerResponse): Promise<void> {
    const url = ownUrl(incoming)
    if (!url) {
      outgoing.writeHead(403).end()
      return
    }
    const method = incoming.method ?? 'GET'
    const found = this.#routes
      .filter(route => route.method === method)
      .map(route => ({ route, params: matchPath(route.path, url.pathname) }))
      .find(({ params }) => params)
    const chunks: Buffer[] = []
    if (found || this.#isLogged) for await (const chunk of incoming) chunks.push(chunk)
    const body = Buffer.concat(chunks)
    if (this.#isLogged) this.#remember(method, url, incoming, body)

    const fault = this.#takeFault(found?.route.path ?? '')
    if (fault?.delayMs) await sleep(fault.delayMs)
    if (fault?.silent) return
    if (fault?.status) {
      outgoing.writeHead(fault.status, { 'Content-Type': 'application/json' })
      outgoing.end(fault.body ?? '{"error":"fault"}')
      return
    }
    if (!found?.params) {
      outgoing.writeHead(404).end()
      return
    }
    const request = new Request(url, {
      method,
      headers: Object.entries(incoming.headers).flatMap(([name, value]) =>
        value === undefined ? [] : [[name, String(value)] as [string, string]],
      ),
      ...(method === 'GET' ? {} : { body }),
    })
    const gone = new AbortController()
    outgoing.on('close', () => gone.abort())
    const context = { params: found.params, url, signal: gone.signal }
    const response = await replyOf(found.route, request, context)
    outgoing.writeHead(response.status, Object.fromEntries(response.headers))
    await sendBody(response, outgoing, fault?.cutAfter)
  }

  #remember(method: string, url: URL, incoming: IncomingMessage, body: Buffer): void {
    this.requests.push({
      at: new Date().toISOString(),
      method,
      path: url.pathname + url.search,
      headers: Object.fromEntries(
        Object.entries(incoming.headers).map(([name, value]) => [name, String(value)]),
      ),
      body: body.toString('utf8', 0, LOGGED_BODY),
    })
    if (this.requests.length > LOGGED_REQUESTS) this.requests.shift()
  }

  #takeFault(path: string): Fault | undefined {
    const fault = this.faults.find(each => each.path === path || each.path === '*')
    if (fault?.times !== undefined && --fault.times <= 0) this.faults.splice(this.faults.indexOf(fault), 1)
    return fault
  }
}

async function replyOf(route: Route, request: Request, context: RouteContext): Promise<Response> {
  try {
    return await route.answer(request, context)
  } catch (error) {
    if (!(error instanceof HttpError)) throw error
    return new Response(error.message, {
      status: error.status,
      headers: { 'Content-Type': 'application/json' },
    })
  }
}

/** The request's address, or null when it is malformed or a foreign web site sent it. */
function ownUrl({ url = '/', headers }: IncomingMessage): URL | null {
  // a site whose name was made to point at this computer comes with its own host name
  if (!/^(127\.0\.0\.1|localhost)(:\d+)?$/.test(headers.host ?? '')) return null
  const origin = `http://${headers.host}`
  // pages that send no referrer post their own forms with the origin "null"
  const isOwn =
    headers.origin === undefined || headers.origin === origin || headers['sec-fetch-site'] === 'same-origin'
  return isOwn && url.startsWith('/') ? URL.parse(origin + url) : null
}

async function sendBody(
  response: Response,
  outgoing: ServerResponse,
  cutAfter: number | undefined,
): Promise<void> {
  if (!response.body) {
    outgoing.end()
    return
  }
  if (cutAfter === undefined) {
    // the application may hang up in the middle of a streamed answer
    await pipeline(Readable.fromWeb(response.body as never), outgoing).catch(() => {})
    return
  }
  let left = cutAfter
  for await (const chunk of response.body) {
    outgoing.write(chunk.subarray(0, left))
    left -= chunk.length
    if (left <= 0) break
  }
  outgoing.destroy()
}

/** The values of the ":name" segments, or null when the path is another one. */
function matchPath(pattern: string, path: string): Record<string, string> | null {
  const wanted = pattern.split('/')
  const given = path.split('/')
  const open = wanted.at(-1) === '*'
  if (open ? given.length < wanted.length : given.length !== wanted.length) return null
  const params: Record<string, string> = {}
  for (const [i, segment] of wanted.entries()) {
    if (segment === '*') params.rest = given.slice(i).join('/')
    else if (segment.startsWith(':')) params[segment.slice(1)] = decodeSegment(given[i] ?? '')
    else if (segment !== given[i]) return null
  }
  return params
}

/** Of a JSON object; any other body has none. */
export async function fieldsIn(request: Request): Promise<Record<string, unknown>> {
  return fieldsOf(parseJson(await request.text()))
}

export function json(value: unknown, status = 200, headers: Record<string, string> = {}): Response {
  return Response.json(value, { status, headers })
}
