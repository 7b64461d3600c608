import { randomUUID } from 'node:crypto'
import { EventEmitter } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'
import type { WebSocket } from 'ws'
import type { Browser, BrowserPage, PageBounds, PageEvents } from './browser/browser.ts'
import type { Messages, PageConnection } from './messages.ts'
import { applyLooks, prepareOverlay } from './window-looks.ts'
import type { Overlay } from './x11/overlay.ts'
import type { WindowLooks } from './x11/window-hints.ts'

export interface WindowOptions extends PageBounds, WindowLooks {
  /** Selects what the page shows; empty for the main window. */
  hash?: string
  /** Switches that the page's bridge reads. */
  pageArguments?: string[]
}

type Size = Pick<PageBounds, 'width' | 'height'>

interface ConsoleMessage {
  level: 'info' | 'warning' | 'error'
  text: string
}

interface WindowEventMap {
  loaded: []
  console: [message: ConsoleMessage]
  /** The page's process died; the window is empty until it is reloaded. */
  gone: [reason: string]
  unresponsive: []
  responsive: []
  focus: []
  blur: []
  /** A link or script of the page asked for a window of its own, which it never gets. */
  linkRefused: [url: string]
  closed: []
}

/** As the browser's protocol tells it. */
interface BrowserWindow {
  windowId: number
  bounds: { left: number; top: number; width: number; height: number; windowState: string }
}

const HEARTBEAT_MS = 10_000
/** Room for the tallest that desktops put above a window. */
const TITLE_BAR = 40

/**
 * One window of the application. It takes up no memory until it is first shown: then the browser opens it,
 * and from there on it is hidden, shown and closed like any window.
 */
export class AppWindow extends EventEmitter<WindowEventMap> {
  readonly id: string
  readonly options: WindowOptions
  readonly #browser: Browser
  readonly #origin: string
  readonly #messages: Messages<AppWindow>
  #page: Promise<BrowserPage> | null = null
  /** Holds a window that must never take the focus, where the system allows it. */
  #overlay: Overlay | null = null
  #restoredState = 'normal'
  /** The page's process died and nobody has loaded it again. */
  #crashed = false
  #connection: PageConnection | null = null
  #closed = false
  #heartbeat: NodeJS.Timeout | undefined
  #responsive = true
  /** False on the empty page that the window opened with. */
  #atHome = false

  constructor(
    id: string,
    options: WindowOptions,
    browser: Browser,
    origin: string,
    messages: Messages<AppWindow>,
  ) {
    super()
    this.id = id
    this.options = options
    this.#browser = browser
    this.#origin = origin
    this.#messages = messages
  }

  /** The user can see it, or could by restoring it. */
  get isOpen(): boolean {
    return this.#page !== null && !this.#closed
  }

  /** Opens or restores the window and gives it the focus, unless it was made to never take it. */
  async show(): Promise<void> {
    if (this.#closed) return
    if (!this.#page) {
      await this.#open()
      return this.#overlay?.setVisible(true)
    }
    const page = await this.#page
    if (this.#crashed) await this.reload()
    if (this.#overlay) return this.#overlay.setVisible(true)
    if ((await this.#browserWindow()).bounds.windowState === 'minimized') {
      await this.#setBounds({ windowState: 'normal' })
      if (this.#restoredState !== 'normal') await this.#setBounds({ windowState: this.#restoredState })
    }
    if (this.options.focusable !== false) await page.send('Page.bringToFront')
  }

  /** Loads the page and leaves the window hidden. */
  async preload(): Promise<void> {
    await this.#open()
    await this.hide()
  }

  async hide(): Promise<void> {
    if (!this.#page || this.#closed) return
    await this.#page
    if (this.#overlay) return this.#overlay.setVisible(false)
    const { windowState } = (await this.#browserWindow()).bounds
    if (windowState !== 'minimized') this.#restoredState = windowState
    await this.#setBounds({ windowState: 'minimized' })
  }

  async setPosition(x: number, y: number): Promise<void> {
    Object.assign(this.options, { x, y })
    if (!this.#page || this.#closed) return
    await this.#page
    const { scale } = await this.#screen()
    if (this.#overlay) this.#overlay.place(this.options, scale)
    else await this.#setBounds({ left: x, top: y })
  }

  async bounds(): Promise<Required<PageBounds>> {
    const { left, top, width, height } = (await this.#browserWindow()).bounds
    return { x: left, y: top, width, height }
  }

  /** Counts as a gesture of the user, which the browser wants before a page may ask for display media. */
  async setTitle(title: string): Promise<void> {
    const expression = `document.title = ${JSON.stringify(title)}`
    await (await this.#page)?.send('Runtime.evaluate', { expression, userGesture: true })
  }

  /** Loads the page anew, also after its process or the whole browser died. */
  async reload(): Promise<void> {
    this.#crashed = false
    if (!this.#page) return this.#open()
    const page = await this.#page
    // a step back would throw away what the page holds
    this.once('loaded', () => page.send('Page.resetNavigationHistory').catch(() => {}))
    await this.#load(page)
  }

  async close(): Promise<void> {
    if (this.#closed) return
    const opened = this.#page
    if (opened) {
      const page = await opened.catch(() => null)
      if (page) await this.#browser.send('Target.closeTarget', { targetId: page.targetId }).catch(() => {})
    }
    this.#finish()
  }

  /** Pushes an event to the page; dropped while no page listens. */
  send(channel: string, payload?: unknown): void {
    this.#connection?.send({ t: 'push', channel, payload })
  }

  connected(socket: WebSocket): void {
    const connection = this.#messages.connect(socket, this, frame => {
      if (frame.t === 'link') this.emit('linkRefused', frame.url)
      else this.emit(frame.event)
    })
    this.#connection = connection
    socket.on('close', () => {
      if (this.#connection === connection) this.#connection = null
    })
  }

  async #open(): Promise<void> {
    this.#page = this.#openWindow()
    const page = await this.#page.catch(error => {
      this.#page = null
      throw error
    })
    const quietly = (method: string, params?: object) => page.send(method, params).catch(() => {})
    void quietly('Page.enable')
    void quietly('Runtime.enable')
    // from the first load on: the guard costs the first page a moment and has nothing to keep it from
    this.once('loaded', () => quietly('Fetch.enable', { patterns: [{ resourceType: 'Document' }] }))
    await this.#load(page)
    this.#heartbeat = setInterval(() => this.#beat(page), HEARTBEAT_MS)
    this.#heartbeat.unref()
  }

  /** Also after a crash: to reload could load a link that was refused shortly before. */
  async #load(page: BrowserPage): Promise<void> {
    const address = `${this.#origin}/?window=${this.id}${this.options.hash ? `#${this.options.hash}` : ''}`
    await page.send('Page.navigate', { url: address })
    // now, as the browser doesn't always tell where the first load leads
    this.#atHome = true
  }

  async #openWindow(): Promise<BrowserPage> {
    const { width, height, x, y, focusable, minSize } = this.options
    const isReal = !this.#browser.isHeadless
    const marker = focusable === false ? randomUUID() : undefined
    const overlay = marker && this.#browser.usesX ? await prepareOverlay(marker) : null
    const events: PageEvents = {
      event: (method, params) => this.#onPageEvent(method, params),
      detached: crashed => (crashed ? this.#browserCrashed() : this.#finish()),
    }
    this.#overlay = overlay
    const page = await this.#browser.openPage(this.options, events, marker)
    // by then its window shows, however busy the computer is
    const answered = page.send('Runtime.evaluate', { expression: '0' }).catch(() => {})
    if (overlay) {
      await answered
      await overlay.adopt()
      overlay.place(this.options, (await this.#screen()).scale)
      return page
    }
    const { scale, room } = await this.#screen()
    const size = within(room, this.options)
    // the browser gives every window but the first the size of the last one
    if (page.isLater || size.width < width || size.height < height)
      await this.#resize({ left: x, top: y, ...size }, page).catch(() => {})
    const looks = { ...this.options, minSize: minSize && within(room, minSize) }
    if (isReal) void answered.then(() => applyLooks(page.marker, looks, scale))
    return page
  }

  /** The primary one. Its scale isn't the page's pixel ratio, which also holds the user's zoom. */
  async #screen(): Promise<{ scale: number; room: Size }> {
    const screens = this.#browser.isHeadless ? [] : await this.#browser.screens().catch(() => [])
    const screen = screens.find(each => each.isPrimary)
    const width = Number(screen?.availWidth) || Infinity
    const height = Number(screen?.availHeight) - TITLE_BAR || Infinity
    return { scale: Number(screen?.devicePixelRatio) || 1, room: { width, height } }
  }

  /** The browser maximises what is far too large. That fits, and new bounds would only restore it. */
  async #resize(bounds: object, page: BrowserPage): Promise<void> {
    const { windowState } = (await this.#browserWindow(page)).bounds
    if (windowState === 'normal') await this.#setBounds(bounds, page)
  }

  async #browserWindow(page?: BrowserPage): Promise<BrowserWindow> {
    const targetId = (page ?? (await this.#page))?.targetId
    const found: unknown = await this.#browser.send('Browser.getWindowForTarget', { targetId })
    return found as BrowserWindow
  }

  async #setBounds(bounds: object, page?: BrowserPage): Promise<void> {
    const { windowId } = await this.#browserWindow(page)
    await this.#browser.send('Browser.setWindowBounds', { windowId, bounds })
  }

  #onPageEvent(method: string, params: Record<string, unknown>): void {
    if (method === 'Page.loadEventFired' && this.#atHome) this.emit('loaded')
    else if (method === 'Runtime.consoleAPICalled') this.emit('console', consoleMessage(params))
    else if (method === 'Inspector.targetCrashed') this.#pageCrashed()
    else if (method === 'Fetch.requestPaused') void this.#guardNavigation(params)
    else if (method === 'Page.javascriptDialogOpening') void this.#refuseQuestion()
  }

  /** The page may only go to itself; anything else leaves it where it is. */
  async #guardNavigation(params: Record<string, unknown>): Promise<void> {
    const { url } = params.request as { url: string }
    const requestId = params.requestId
    const page = await this.#page
    const target = URL.parse(url)
    const allowed = target?.origin === this.#origin && target.pathname === '/'
    const answer = allowed
      ? page?.send('Fetch.continueRequest', { requestId })
      : page?.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    await answer?.catch(() => {})
  }

  /** A page stands still while the browser asks whether it may close, and so does what it records. */
  async #refuseQuestion(): Promise<void> {
    const page = await this.#page
    // the browser brings a minimised window back for its question; answered before that, it would stay dark
    const isMinimized = async () => (await this.#browserWindow()).bounds.windowState === 'minimized'
    for (let i = 0; i < 20 && (await isMinimized().catch(() => false)); i++) await sleep(50)
    await page?.send('Page.handleJavaScriptDialog', { accept: false }).catch(() => {})
    // or the page couldn't close the window itself later
    await page?.send('Page.resetNavigationHistory').catch(() => {})
  }

  #beat(page: BrowserPage): void {
    const late = setTimeout(() => {
      this.#responsive = false
      this.emit('unresponsive')
    }, HEARTBEAT_MS / 2)
    page
      .send('Runtime.evaluate', { expression: '0' })
      .then(() => {
        if (!this.#responsive) this.emit('responsive')
        this.#responsive = true
      })
      .catch(() => {})
      .finally(() => clearTimeout(late))
  }

  #pageCrashed(): void {
    this.#crashed = true
    this.emit('gone', 'crashed')
  }

  #browserCrashed(): void {
    clearInterval(this.#heartbeat)
    this.#page = null
    // the next one first opens an empty page
    this.#atHome = false
    this.#dropOverlay()
    this.emit('gone', 'browser-crashed')
  }

  #finish(): void {
    if (this.#closed) return
    this.#closed = true
    clearInterval(this.#heartbeat)
    this.#dropOverlay()
    this.emit('closed')
  }

  #dropOverlay(): void {
    this.#overlay?.destroy()
    this.#overlay = null
  }
}

const within = (room: Size, { width, height }: Size): Size => ({
  width: Math.min(width, room.width),
  height: Math.min(height, room.height),
})

function consoleMessage(params: Record<string, unknown>): ConsoleMessage {
  const type = params.type as string
  const args = params.args as Array<{ value?: unknown; description?: string }>
  const text = args.map(
    arg => arg.description ?? (typeof arg.value === 'string' ? arg.value : JSON.stringify(arg.value)),
  )
  const level = type === 'error' || type === 'assert' ? 'error' : type === 'warning' ? 'warning' : 'info'
  return { level, text: text.join(' ') }
}
