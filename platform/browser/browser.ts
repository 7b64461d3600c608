import { type ChildProcess, spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import type { Readable, Writable } from 'node:stream'
import { preferredLanguages } from '../languages.ts'
import { turnOffOffers } from './browser-profile.ts'
import { CAPTURE_SWITCHES } from './capture-title.ts'
import { DevTools } from './devtools.ts'

/** Addresses under this path show an empty page to everybody. */
export const OPENING_PATH = '/opening/'
/** What the pages stored last, such as an unsaved note, is written only now, and a busy computer takes its time. */
const CLOSE_MS = 15_000

export interface BrowserOptions {
  program: string
  /** What desktops call the windows. */
  title: string
  /** Holds the pages' storage; nobody else's browser uses it. */
  profileFolder: string
  /** "http://name.localhost": fixed, so that the pages find their storage again at every start. */
  origin: string
  /** Answers for the origin on this computer. */
  port: number
  /** Sent with every request of our own pages, by nothing else. */
  secret: string
  headless: boolean
  /** Its windows go through the X server, maybe one inside Wayland. */
  usesX: boolean
  isDark: boolean
  /** Opens the pages to other programs on this computer; for tests and developers only. */
  debugPort?: string
  crashFolder: string
}

export interface PageBounds {
  width: number
  height: number
  x?: number
  y?: number
}

export interface PageEvents {
  event: (method: string, params: Record<string, unknown>) => void
  /** The window is gone: closed by the user, by us, or with the whole browser. */
  detached: (crashed: boolean) => void
}

export interface BrowserPage {
  targetId: string
  /** Part of the window's first address, and so of its class name under X. */
  marker: string
  /** The browser had a window already. */
  isLater: boolean
  send: (method: string, params?: object) => Promise<Record<string, unknown>>
}

interface Opening {
  resolve: (page: BrowserPage) => void
  reject: (error: Error) => void
  events: PageEvents
}

/**
 * The installed Chromium as our windows: started with the first window, steered over a pipe, ended with the
 * last one. Each window starts on the empty page that strangers get, and is sent to its address once
 * it is attached, so no page runs before its guards are in place.
 */
export class Browser {
  readonly #options: BrowserOptions
  #process: ChildProcess | null = null
  #devtools: DevTools | null = null
  readonly #opening = new Map<string, Opening>()
  readonly #sessions = new Map<string, { targetId: string; events: PageEvents }>()
  #secretSet: Promise<unknown> | null = null
  #spare: { page: Promise<BrowserPage>; events: PageEvents } | null = null

  constructor(options: BrowserOptions) {
    this.#options = options
  }

  /**
   * Starts the browser with an empty window while the application is still getting ready; the first page that
   * is opened takes the window over.
   */
  warmUp(bounds: PageBounds): void {
    const events: PageEvents = { event: () => {}, detached: () => {} }
    const page = this.openPage(bounds, events)
    page.catch(() => {})
    this.#spare = { page, events }
  }

  get isHeadless(): boolean {
    return this.#options.headless
  }

  get usesX(): boolean {
    return this.#options.usesX
  }

  /** A caller that gives the marker gets a window of its own, never the spare one. */
  openPage(bounds: PageBounds, events: PageEvents, given?: string): Promise<BrowserPage> {
    const spare = this.#spare
    if (spare && !given) {
      this.#spare = null
      Object.assign(spare.events, events)
      return spare.page
    }
    const marker = given ?? randomUUID()
    const opened = new Promise<BrowserPage>((resolve, reject) => {
      this.#opening.set(marker, { resolve, reject, events })
    })
    // Wayland calls a window after the path alone, which a desktop entry can name only if it is always the same
    const path = `${OPENING_PATH}${this.usesX ? '' : '?'}${marker}`
    this.#openAddress(`${this.#options.origin}${path}`, bounds)
    return opened
  }

  /** The displays of this computer, as the browser sees them; it must be running. */
  async screens(): Promise<Array<Record<string, unknown>>> {
    const answer = await this.#devtools?.send('Emulation.getScreenInfos')
    return (answer?.screenInfos as Array<Record<string, unknown>>) ?? []
  }

  send(method: string, params?: object): Promise<Record<string, unknown>> {
    if (!this.#devtools) return Promise.reject(new Error('The browser is not running.'))
    return this.#devtools.send(method, params)
  }

  async close(): Promise<void> {
    const running = this.#process
    if (!running || running.exitCode !== null) return
    const ended = new Promise<void>(resolve => running.once('exit', () => resolve()))
    this.#devtools?.send('Browser.close').catch(() => {})
    const impatient = setTimeout(() => running.kill('SIGKILL'), CLOSE_MS)
    await ended
    clearTimeout(impatient)
  }

  #openAddress(url: string, bounds: PageBounds): void {
    if (!this.#process) this.#start(url, bounds)
    else if (this.#options.headless)
      this.send('Target.createTarget', { url, newWindow: true }).catch(error => this.#failOpening(error))
    else {
      // the running browser takes the address over and the second process ends by itself
      const second = spawn(this.#options.program, [...this.#switches(), ...windowSwitches(url, bounds)], {
        stdio: 'ignore',
      })
      second.on('error', error => this.#failOpening(error))
    }
  }

  #switches(): string[] {
    const { profileFolder, title, origin, port, usesX } = this.#options
    const host = new URL(origin).hostname
    return [
      `--user-data-dir=${profileFolder}`,
      `--class=${title}`,
      // under Wayland no window could come forward by itself
      ...(usesX ? ['--ozone-platform=x11'] : []),
      `--host-resolver-rules=MAP ${host}:80 127.0.0.1:${port}`,
      '--test-type',
      `--accept-lang=${[...preferredLanguages(), 'en'].join(',')}`,
      '--no-first-run',
      '--no-default-browser-check',
      '--disable-background-networking',
      '--disable-component-update',
      '--disable-sync',
      '--disable-default-apps',
      '--disable-extensions',
      '--disable-quic',
      // the hang watchers would wake each of the browser's processes all day
      '--disable-features=Translate,MediaRouter,GlobalMediaControls,AutofillServerCommunication,EnableHangWatcher,EnableHangWatcherOnGpuProcess',
      // and so would giving unused memory back every few seconds
      '--enable-features=PartitionAllocMemoryReclaimer:interval/60s',
      '--password-store=basic',
      // a covered window goes on recording and counting
      '--disable-background-timer-throttling',
      '--disable-renderer-backgrounding',
      '--disable-backgrounding-occluded-windows',
      '--autoplay-policy=no-user-gesture-required',
      ...CAPTURE_SWITCHES,
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    ]
  }

  #start(url: string, bounds: PageBounds): void {
    const { program, profileFolder, headless, isDark, debugPort, origin, secret, crashFolder } = this.#options
    turnOffOffers(profileFolder)
    const child = spawn(
      program,
      [
        ...this.#switches(),
        '--remote-debugging-pipe',
        ...(debugPort ? [`--remote-debugging-port=${debugPort}`] : []),
        ...(headless ? ['--headless', '--hide-scrollbars=false'] : []),
        ...windowSwitches(url, bounds),
      ],
      {
        stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
        // what ends us from a terminal would end it at the same moment, before it has stored and cleaned up
        detached: process.platform !== 'win32',
        env: {
          ...process.env,
          // the browser's switch for this folder does nothing here
          BREAKPAD_DUMP_LOCATION: crashFolder,
          // on Linux, the ground of a window that has no page yet
          GTK_THEME: isDark ? 'Adwaita:dark' : 'Adwaita',
          // read only now, though dictation may be turned on later; the browser does nothing until somebody asks
          ...(!headless && { ACCESSIBILITY_ENABLED: '1' }),
        },
      },
    )
    this.#process = child
    const devtools = new DevTools(child.stdio[3] as Writable, child.stdio[4] as Readable, (...event) =>
      this.#onEvent(...event),
    )
    this.#devtools = devtools
    child.on('error', error => this.#ended(error))
    child.on('exit', (code, signal) =>
      this.#ended(code === 0 ? null : new Error(`The browser ended with ${signal ?? `code ${code}`}.`)),
    )
    const cookie = { name: 'start', value: secret, url: origin, httpOnly: true, sameSite: 'Strict' }
    const rejected = (error: Error) => this.#failOpening(error)
    this.#secretSet = devtools.send('Storage.setCookies', { cookies: [cookie] })
    this.#secretSet.catch(rejected)
    const permissions = ['audioCapture', 'videoCapture', 'clipboardReadWrite', 'clipboardSanitizedWrite']
    devtools.send('Browser.grantPermissions', { origin, permissions }).catch(() => {})
    const filter = [{ type: 'page' }]
    devtools
      .send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter })
      .catch(rejected)
  }

  #onEvent(method: string, params: Record<string, unknown>, session: string | undefined): void {
    if (method === 'Target.attachedToTarget') this.#attached(params as unknown as Attached)
    else if (method === 'Target.detachedFromTarget') this.#detached(params.sessionId as string, false)
    else if (session) this.#sessions.get(session)?.events.event(method, params)
  }

  #attached({ sessionId, targetInfo }: Attached): void {
    const devtools = this.#devtools
    if (!devtools) return
    const marker = targetInfo.url.split(OPENING_PATH)[1]?.replace('?', '') ?? ''
    const opening = this.#opening.get(marker)
    if (!opening) {
      // a shortcut of the browser opened it; the application has no such window
      devtools.send('Target.closeTarget', { targetId: targetInfo.targetId }).catch(() => {})
      return
    }
    this.#opening.delete(marker)
    this.#sessions.set(sessionId, { targetId: targetInfo.targetId, events: opening.events })
    devtools.send('Runtime.runIfWaitingForDebugger', {}, sessionId).catch(() => {})
    const page: BrowserPage = {
      targetId: targetInfo.targetId,
      marker,
      isLater: this.#sessions.size > 1,
      send: (method, params) => devtools.send(method, params, sessionId),
    }
    // a page that goes home without the secret is a stranger there
    this.#secretSet?.then(() => opening.resolve(page)).catch(() => {})
  }

  #detached(session: string, crashed: boolean): void {
    const page = this.#sessions.get(session)
    this.#sessions.delete(session)
    page?.events.detached(crashed)
  }

  #failOpening(error: Error): void {
    for (const opening of this.#opening.values()) opening.reject(error)
    this.#opening.clear()
  }

  #ended(error: Error | null): void {
    if (!this.#process) return
    this.#process = null
    this.#devtools = null
    this.#failOpening(error ?? new Error('The browser has ended.'))
    for (const session of [...this.#sessions.keys()]) this.#detached(session, error !== null)
  }
}

interface Attached {
  sessionId: string
  targetInfo: { targetId: string; url: string }
}

function windowSwitches(url: string, { width, height, x, y }: PageBounds): string[] {
  const place = x === undefined || y === undefined ? [] : [`--window-position=${x},${y}`]
  return [`--window-size=${width},${height}`, ...place, `--app=${url}`]
}
