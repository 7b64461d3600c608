import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Browser } from 'playwright-core'
import { WebSocket, WebSocketServer } from 'ws'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import { findBrowser } from '../../platform/browser/browser-program.ts'
import { type App, freePort, launchApp, root, waitForBrowser } from '../support/launch.ts'
import { type Measure, middle } from './measure.ts'

declare const pellwyn: Pellwyn

/** When the page was first painted, in milliseconds since the command was given. */
async function firstPaint(
  program: string,
  args: string[],
  port: number,
  env: NodeJS.ProcessEnv,
): Promise<number> {
  const start = Date.now()
  const child = spawn(program, args, { env, stdio: 'ignore', cwd: root, detached: true })
  const browser = await waitForBrowser(port)
  const painted = await paintTime(browser)
  await browser.close()
  // npm ends before the application does, and a second start would only hand over to the first
  while (endGroup(child.pid ?? 0)) await sleep(50)
  return painted - start
}

/** False once no process of the group is left. */
function endGroup(leader: number): boolean {
  try {
    return process.kill(-leader, 'SIGTERM')
  } catch {
    return false
  }
}

async function paintTime(browser: Browser): Promise<number> {
  for (;;) {
    const page = browser.contexts()[0]?.pages()[0]
    const time = await page
      ?.evaluate(() => {
        // the empty window that shows while the application gets ready doesn't count
        if (location.pathname.startsWith('/opening/')) return 0
        const entry = performance.getEntriesByName('first-paint')[0]
        return entry ? performance.timeOrigin + entry.startTime : 0
      })
      .catch(() => 0)
    if (time) return time
    await sleep(10)
  }
}

async function coldStart(): Promise<{ ratio: number; detail: string }> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrine-bench-'))
  const profile = join(folder, 'profile')
  const empty = async () => {
    const port = await freePort()
    const page = 'data:text/html,<title>Empty</title>.'
    const switches = [
      '--headless',
      '--no-first-run',
      '--disable-background-networking',
      `--remote-debugging-port=${port}`,
    ]
    const asRoot = process.getuid?.() === 0 ? ['--no-sandbox'] : []
    const args = [...switches, ...asRoot, `--user-data-dir=${join(folder, 'empty')}`, page]
    return firstPaint(findBrowser() ?? '', args, port, process.env)
  }
  const application = async () => {
    const port = await freePort()
    const env = { ...process.env, PELLWYN_USERDATA_DIR: profile, PELLWYN_DEVTOOLS_PORT: String(port) }
    return firstPaint('npm', ['start', '--', '--headless', '--control'], port, env)
  }
  // the first start of each makes its profile folder
  await empty()
  await application()
  // turn about, so that a busy moment of the machine meets both
  const plainTimes: number[] = []
  const ourTimes: number[] = []
  for (let i = 0; i < 9; i++) {
    plainTimes.push(await empty())
    ourTimes.push(await application())
  }
  const [plain, ours] = [middle(plainTimes), middle(ourTimes)]
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  return { ratio: ours / plain, detail: `${Math.round(ours)} ms, an empty page ${Math.round(plain)} ms` }
}

/** The same page talks to the application and to a socket that only echoes. */
async function bridgeAgainstSocket(): Promise<{ small: [number, number]; bytes: [number, number] }> {
  const app = await launchApp()
  const server = new WebSocketServer({
    port: 0,
    host: '127.0.0.1',
    perMessageDeflate: false,
    maxPayload: 2 ** 30,
  })
  server.on('connection', socket =>
    socket.on('message', (data, binary) => socket.send(binary ? 'ok' : String(data))),
  )
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  try {
    // a test's driver copies every frame that crosses; nobody may watch here
    await app.browser.close()
    return await evaluateAlone(app, port, async port => {
      const socket = new WebSocket(`ws://127.0.0.1:${port}`)
      await new Promise(resolve => socket.addEventListener('open', resolve))
      const echo = (message: string | Uint8Array<ArrayBuffer>) =>
        new Promise(resolve => {
          socket.onmessage = resolve
          socket.send(message)
        })
      const time = async (times: number, work: () => Promise<unknown>) => {
        await work()
        const results: number[] = []
        for (let i = 0; i < times; i++) {
          const start = performance.now()
          await work()
          results.push(performance.now() - start)
        }
        return results.sort((a, b) => a - b)[times >> 1] as number
      }
      const block = new Uint8Array(200 * 2 ** 20)
      const hundred = async (work: () => Promise<unknown>) => {
        for (let i = 0; i < 100; i++) await work()
      }
      const bare = await time(50, () => hundred(() => echo('{"a":1}')))
      const request = await time(50, () => hundred(() => pellwyn.settings.get('theme')))
      const bareBytes = await time(5, () => echo(block))
      // no service takes so much at once: the answer is a refusal, but every byte has crossed by then
      const requestBytes = await time(5, () => pellwyn.settings.get(block as unknown as 'theme'))
      return { small: [request / 100, bare / 100], bytes: [requestBytes, bareBytes] }
    })
  } finally {
    server.close()
    await app.discard()
  }
}

/** Runs a function in the page over a connection that does nothing else. */
async function evaluateAlone<Answer>(
  app: App,
  argument: number,
  work: (argument: number) => Promise<Answer>,
): Promise<Answer> {
  const pages = (await (await fetch(`http://127.0.0.1:${app.port}/json/list`)).json()) as DevToolsPage[]
  const socket = new WebSocket(pages.find(page => page.type === 'page')?.webSocketDebuggerUrl ?? '')
  await once(socket, 'open')
  const send = async (id: number, method: string, params: object) => {
    socket.send(JSON.stringify({ id, method, params }))
    for (;;) {
      const [data] = await once(socket, 'message')
      const message = JSON.parse(String(data))
      if (message.id === id) return message.result
    }
  }
  // the pages' policy lets them talk to nobody but the application and its services
  await send(1, 'Page.setBypassCSP', { enabled: true })
  await send(2, 'Page.reload', {})
  await sleep(1000)
  const expression = `(${work})(${argument})`
  const { result } = await send(3, 'Runtime.evaluate', {
    expression,
    awaitPromise: true,
    returnByValue: true,
  })
  socket.close()
  return result.value
}

interface DevToolsPage {
  type: string
  webSocketDebuggerUrl: string
}

let bridgeFigures: ReturnType<typeof bridgeAgainstSocket> | undefined
async function bridge(which: 'small' | 'bytes'): Promise<{ ratio: number; detail: string }> {
  bridgeFigures ??= bridgeAgainstSocket()
  const [ours, bare] = (await bridgeFigures)[which]
  return { ratio: ours / bare, detail: `${ours.toFixed(2)} ms, a bare socket ${bare.toFixed(2)} ms` }
}

/** Processor time of an idle application, as a share of one core. */
async function idle(): Promise<{ ratio: number; detail: string }> {
  const app = await launchApp()
  await app.browser.close()
  // a start leaves rubbish behind that takes its time to be collected
  await sleep(15_000)
  const ticks = () => {
    const fields = readFileSync(`/proc/${app.process.pid}/stat`, 'utf8').split(') ')[1]?.split(' ') ?? []
    return Number(fields[11]) + Number(fields[12])
  }
  const start = ticks()
  // long enough that one late collection doesn't decide the figure
  await sleep(30_000)
  const used = ticks() - start
  await app.discard()
  return { ratio: used / 3000, detail: `${used * 10} ms in 30 s` }
}

export const measures: Measure[] = [
  { name: 'start to first painted frame / an empty page of the same browser', limit: 1.5, run: coldStart },
  { name: 'small request / round trip of a bare socket', limit: 3, run: () => bridge('small') },
  { name: '200 MB of bytes / the same over a bare socket', limit: 2, run: () => bridge('bytes') },
  { name: 'processor time of an idle application / one core', limit: 0.005, run: idle },
]
