/*
 * Ties the browser, a local port and the application's windows together. `start` takes the port
 * first, gives its number to the browser and only then loads the page server, which takes over the
 * sockets that arrived in the meantime. Windows are kept by id, and the server's callbacks use
 * that id to find the window a socket or bridge script belongs to. `createWindow` works only once
 * `start` has made the browser, while the answers from `serve` may come later.
 */
import { randomBytes } from 'node:crypto'
import { EventEmitter } from 'node:events'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { Browser, type BrowserOptions, type PageBounds } from './browser/browser.ts'
import type { PageServer, PageServerOptions } from './browser/page-server.ts'
import { LocalPort } from './local-port.ts'
import { Messages } from './messages.ts'
import { AppWindow, type WindowOptions } from './window.ts'
import { pointerPosition } from './window-looks.ts'
import { blursXPrograms, hasXServer } from './x11/session.ts'

type DesktopOptions = Omit<BrowserOptions, 'port' | 'secret' | 'usesX'> &
  Pick<PageServerOptions, 'pageFolder' | 'background' | 'title'>

/** What pages get, besides the files of their folder. */
interface PageAnswers extends Pick<PageServerOptions, 'pageHeaders' | 'localFile'> {
  /** Plain values that every page's bridge reads once. */
  pageEnvironment: (window: AppWindow) => Record<string, unknown>
}

export interface Display {
  id: string
  primary: boolean
  /** Screen pixels for each unit of `workArea`. */
  scale: number
  workArea: { x: number; y: number; width: number; height: number }
  bounds: Display['workArea']
  label: string
}

/** The windows of the application, what their pages ask for, and the one local server behind both. */
export class Desktop extends EventEmitter<{ allWindowsClosed: []; quitRequested: [] }> {
  readonly messages = new Messages<AppWindow>()
  readonly #options: DesktopOptions
  readonly #secret = randomBytes(32).toString('base64url')
  /**
   * Holds a window from its creation until its "closed" event, whether or not it is showing.
   */
  readonly #windows = new Map<string, AppWindow>()
  readonly #port = new LocalPort()
  #server: PageServer | null = null
  #browser: Browser | null = null
  /**
   * Null until `serve`. The server's callbacks look here at each call, so a request that comes
   * earlier gets no extra headers, and one for a local file is rejected.
   */
  #answers: PageAnswers | null = null
  /**
   * Ids count up from "1" and aren't used again, so a socket that connects late for a closed
   * window can't reach a newer one.
   */
  #lastWindowId = 0

  constructor(options: DesktopOptions) {
    super()
    this.#options = options
  }

  get isHeadless(): boolean {
    return this.#options.headless
  }

  /** The pages' host name, which the browser also puts into the class names of their windows. */
  get host(): string {
    return new URL(this.#options.origin).hostname
  }

  /** Once this is known, windows may open their pages. */
  serve(answers: PageAnswers): void {
    this.#answers = answers
  }

  /** With `firstWindow`, an empty window of that size shows while the application gets ready. */
  async start(firstWindow?: PageBounds): Promise<void> {
    const port = await this.#port.listen()
    // The last check is awaited only when the browser shows windows and there is an X server.
    const usesX = !this.isHeadless && hasXServer() && !(await blursXPrograms())
    this.#browser = new Browser({ ...this.#options, port, secret: this.#secret, usesX })
    // Comes before the import below, so the first window needn't wait for the server's code to
    // load.
    if (firstWindow) this.#browser.warmUp(firstWindow)

    const { PageServer } = await import('./browser/page-server.ts')
    const server = new PageServer({
      ...this.#options,
      secret: this.#secret,
      pageHeaders: () => this.#answers?.pageHeaders() ?? {},
      localFile: (path, range) =>
        this.#answers?.localFile(path, range) ?? Promise.reject(new Error('not ready')),
      bridgeScript: windowId => this.#bridgeScript(windowId),
      connected: (windowId, socket) => {
        const window = this.#windows.get(windowId)
        if (window) window.connected(socket)
        else socket.terminate()
      },
    })
    this.#server = server
    // From here on the server gets new sockets directly, after those that were waiting at the
    // port.
    this.#port.serve(socket => server.accept(socket))
  }

  /** Makes a window; `show` opens it. */
  createWindow(options: WindowOptions): AppWindow {
    if (!this.#browser) throw new Error('The desktop was not started.')
    const id = String(++this.#lastWindowId)
    const window = new AppWindow(id, options, this.#browser, this.#options.origin, this.messages)
    this.#windows.set(id, window)
    window.once('closed', () => {
      this.#windows.delete(id)
      // a window that can't take the focus only accompanies the others
      const counts = (each: AppWindow) => each.options.focusable !== false
      // The closed window has left the map by now, and windows that were made but aren't open
      // don't count. With a main window and an unfocusable one open, closing the main one emits
      // the event; closing the unfocusable one first emits nothing.
      const othersOpen = [...this.#windows.values()].some(other => other.isOpen && counts(other))
      if (counts(window) && !othersOpen) this.emit('allWindowsClosed')
    })
    return window
  }

  /** The primary one where the pointer can't be asked for. */
  async displayAtPointer(): Promise<Display | undefined> {
    const [displays, pointer] = await Promise.all([this.displays(), pointerPosition()])
    if (!pointer) return displays.find(display => display.primary)
    // How far a coordinate lies outside a span, or 0 within it. For a span from 0 with length
    // 1920, 2000 gives 80, -50 gives 50 and 700 gives 0.
    const outside = (at: number, from: number, length: number) => Math.max(from - at, 0, at - from - length)
    // The pointer comes in screen pixels and the area in scaled units, so at scale 2 a pointer at
    // 3000 is compared as 1500.
    const distance = ({ workArea: area, scale }: Display) =>
      Math.hypot(
        outside(pointer.x / scale, area.x, area.width),
        outside(pointer.y / scale, area.y, area.height),
      )
    // The nearest work area wins, so a pointer over a panel outside every work area still finds a
    // display. Equal distances keep the browser's order, and an empty list gives undefined.
    return displays.sort((a, b) => distance(a) - distance(b))[0]
  }

  /**
   * Empty before `start`, as there is no browser to ask yet.
   */
  async displays(): Promise<Display[]> {
    const screens = (await this.#browser?.screens()) ?? []
    return screens.map(screen => ({
      id: String(screen.id),
      primary: screen.isPrimary === true,
      scale: Number(screen.devicePixelRatio) || 1,
      workArea: {
        x: Number(screen.availLeft),
        y: Number(screen.availTop),
        width: Number(screen.availWidth),
        height: Number(screen.availHeight),
      },
      bounds: {
        x: Number(screen.left),
        y: Number(screen.top),
        width: Number(screen.width),
        height: Number(screen.height),
      },
      label: String(screen.label ?? ''),
    }))
  }

  requestQuit(): void {
    this.emit('quitRequested')
  }

  async stop(): Promise<void> {
    // Awaited first, so the port and the server stay up until the browser's `close` has finished.
    await this.#browser?.close()
    this.#port.close()
    this.#server?.close()
  }

  async #bridgeScript(windowId: string): Promise<string> {
    const window = this.#windows.get(windowId)
    // `windowId` comes last, so the page environment can't override it. An unknown window gets
    // nothing but its id.
    const environment = { ...(window ? this.#answers?.pageEnvironment(window) : {}), windowId }
    const script = await readFile(join(this.#options.pageFolder, 'bridge.js'), 'utf8')
    // The assignment stands before the script, which can therefore read the environment as soon as
    // it runs.
    return `globalThis.shellEnvironment=${JSON.stringify(environment)};\n${script}`
  }
}
