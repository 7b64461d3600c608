import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { type Browser, chromium, type Page } from 'playwright-core'

export const root = dirname(dirname(import.meta.dirname))

type Order = [path: string, body?: unknown, method?: string]

/** Tells the local services how to behave or, without a body, reads what they were asked. */
export async function control(services: string, ...[path, body, method]: Order): Promise<Response> {
  const response = await fetch(`${services}/control/${path}`, {
    method: method ?? (body === undefined ? 'GET' : 'POST'),
    body: JSON.stringify(body),
  })
  if (!response.ok) throw new Error(`The local services refused ${path}: ${response.status}`)
  return response
}

interface LaunchOptions {
  /** A folder to start in again; by default each start has a new one. */
  profile?: string
  /** A copy of the application, which is started there as a user does. */
  folder?: string
  args?: string[]
  env?: Record<string, string>
  /** A real window needs a display; see `withDisplay`. */
  headless?: boolean
}

/** The real application, driven from outside through its window. */
export class App {
  readonly profile: string
  readonly process: ChildProcess
  browser: Browser
  page: Page
  /** Where the browser's own protocol answers. */
  readonly port: number
  readonly #output: string[]

  constructor(
    profile: string,
    process: ChildProcess,
    port: number,
    browser: Browser,
    page: Page,
    output: string[],
  ) {
    this.profile = profile
    this.process = process
    this.port = port
    this.browser = browser
    this.page = page
    this.#output = output
  }

  get output(): string {
    return this.#output.join('')
  }

  /** The address of the local services, for their control routes and for looking at what they serve. */
  get services(): string {
    return `http://127.0.0.1:${readFileSync(join(this.profile, 'local-services', 'port'), 'utf8')}`
  }

  /** See `control`. */
  control(...order: Order): Promise<Response> {
    return control(this.services, ...order)
  }

  /** After a crash the window has a new page behind it; after a restart, a new process too. */
  async reconnect(restarted = false): Promise<void> {
    // a page that is replaced while this attaches is never listed on that connection
    for (let tries = 3; tries > 0; tries--) {
      await this.browser.close()
      this.browser = await (restarted ? waitForBrowser(this.port) : connect(this.port, this.process))
      const page = await mainPage(this.browser).catch(error => {
        if (tries === 1) throw error
      })
      if (page) {
        this.page = page
        return
      }
    }
  }

  /** Ends it as a user would and keeps the profile. */
  async quit(): Promise<void> {
    await this.browser.close()
    if (this.process.exitCode !== null || this.process.signalCode !== null) return
    const ended = once(this.process, 'exit')
    this.process.kill('SIGTERM')
    await ended
  }

  async discard(): Promise<void> {
    await this.quit()
    rmSync(this.profile, { recursive: true, force: true, maxRetries: 5 })
  }
}

export async function launchApp(options: LaunchOptions = {}): Promise<App> {
  const profile = options.profile ?? mkdtempSync(join(tmpdir(), 'tavrine-app-'))
  const port = await freePort()
  const output: string[] = []
  const args = ['--control', ...(options.headless === false ? [] : ['--headless']), ...(options.args ?? [])]
  const [program, ...before] = options.folder
    ? ['npm', 'start', '--']
    : [process.execPath, join(root, 'dist', 'main', 'index.js')]
  const child = spawn(program!, [...before, ...args], {
    cwd: options.folder,
    env: {
      ...process.env,
      PELLWYN_USERDATA_DIR: profile,
      PELLWYN_DEVTOOLS_PORT: String(port),
      ...options.env,
    },
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  child.stdout.on('data', chunk => output.push(String(chunk)))
  child.stderr.on('data', chunk => output.push(String(chunk)))
  const browser = await connect(port, child).catch(error => {
    child.kill()
    throw new Error(`${error.message}\n${output.join('')}`)
  })
  return new App(profile, child, port, browser, await mainPage(browser), output)
}

async function connect(port: number, child: ChildProcess): Promise<Browser> {
  const ended = once(child, 'exit').then(() => {
    throw new Error('The application ended at once:')
  })
  ended.catch(() => {})
  return Promise.race([waitForBrowser(port), ended])
}

export async function waitForBrowser(port: number): Promise<Browser> {
  for (let i = 0; i < 4000; i++) {
    const answer = await fetch(`http://127.0.0.1:${port}/json/version`).catch(() => null)
    if (answer?.ok) {
      // while a page crashes or loads again, a connection may be taken and never answered
      const connecting = chromium.connectOverCDP(`http://127.0.0.1:${port}`, { timeout: 15_000 })
      const browser = await connecting.catch(() => null)
      if (browser) return browser
    }
    await sleep(10)
  }
  throw new Error('The window did not open.')
}

async function mainPage(browser: Browser): Promise<Page> {
  for (let i = 0; i < 200; i++) {
    const page = browser
      .contexts()[0]
      ?.pages()
      .find(each => each.url().startsWith('http://tavrine.localhost/'))
    if (page) {
      const shown = page.waitForSelector('#root > *', { state: 'attached', timeout: 20_000 })
      await shown.catch(async () => {
        throw new Error(`Nothing shows at ${page.url()}: ${await page.content()}`)
      })
      return page
    }
    await sleep(50)
  }
  throw new Error('The main window has no page.')
}

/** From a range of its own: whoever else asks the system for any port could get it before the browser listens there. */
export async function freePort(): Promise<number> {
  const port = 11_000 + Math.floor(Math.random() * 20_000)
  const isFree = await new Promise<boolean>(resolve => {
    const server = createServer().once('error', () => resolve(false))
    server.listen(port, '127.0.0.1', () => server.close(() => resolve(true)))
  })
  return isFree ? port : freePort()
}

/** A virtual screen with a window manager, for what only a real window shows. Returns its name and its end. */
export async function withDisplay(): Promise<{ display: string; close: () => void }> {
  // it takes a number that nobody has, and tells it once it is ready
  const screen = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1600x1000x24', '-nolisten', 'tcp'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  const [number] = await once(screen.stdio[3]!, 'data')
  const display = `:${String(number).trim()}`
  const manager = spawn('openbox', [], { stdio: 'ignore', env: { ...process.env, DISPLAY: display } })
  await sleep(200)
  return {
    display,
    close: () => {
      manager.kill()
      screen.kill()
    },
  }
}
