/*
 * Lists the screens and windows that can be captured, and arms the one chosen for capture. Both
 * tasks run through one wrapper that opens the capturer when first needed, keeps it for later
 * calls and gives every failure inside it an error code. Screens are matched with the desktop's
 * displays by id to add name, position and size. Arming looks the source up again, because it may
 * have closed since it was listed.
 */
import type { SourceList } from '../../bridge/capture.ts'
import { messageOf } from '../../common/values.ts'
import type { Desktop, Display } from '../../platform/desktop.ts'
import type { ScreenCapturer } from '../../platform/screen-capture/sources.ts'
import { CodedError } from '../basics/requests.ts'
import {
  captureSourceMode,
  chooseDefaultDisplaySource,
  displayMatching,
  displayPositionMap,
  filterOwnWindows,
} from './source-rules.ts'

/** A shorter data URL holds no picture. */
const MIN_THUMBNAIL_LENGTH = 64

interface ScreenSourcesDeps {
  desktop: Pick<Desktop, 'displays'>
  openCapturer: () => Promise<ScreenCapturer>
  mainWindowBounds: () => Promise<Display['bounds'] | undefined>
}

/** What the source picker shows, and which source the page's next display-media request gets. */
export class ScreenSources {
  readonly #deps: ScreenSourcesDeps
  #capturer: ScreenCapturer | null = null

  constructor(deps: ScreenSourcesDeps) {
    this.#deps = deps
  }

  listSources(): Promise<SourceList> {
    return this.#withCapturer(async capturer => {
      const { displays, positions, preferredDisplayId } = await this.#layout()
      const sources = [
        ...(await capturer.sources('screen')),
        ...filterOwnWindows(await capturer.sources('window')),
      ]
      // Thumbnails are matched to sources by index, so the order must stay the same; a missing one
      // becomes an empty string.
      const thumbnails = await capturer.thumbnails(sources)
      const all = sources.map((source, i) => ({
        ...source,
        thumbnailDataUrl: thumbnails[i] ?? '',
        isScreen: source.id.startsWith('screen:'),
      }))
      const screens = all
        .filter(({ isScreen }) => isScreen)
        .map(screen => {
          // A screen without a matching display is still listed, just without label, position and
          // size, and never as primary.
          const display = displays.find(({ id }) => id === screen.displayId)
          const facts = display && {
            displayLabel: display.label || undefined,
            position: positions.get(display.id),
            width: Math.round(display.bounds.width),
            height: Math.round(display.bounds.height),
          }
          return { ...screen, ...facts, isPrimary: display?.primary ?? false }
        })
      // One screen with a picture is enough to pass. On an empty list `every` is true, so the
      // length check below keeps a machine without screens from being reported as denied.
      const isBlank = screens.every(({ thumbnailDataUrl }) => thumbnailDataUrl.length < MIN_THUMBNAIL_LENGTH)
      if (capturer.hasThumbnails && screens.length > 0 && isBlank)
        throw new CodedError('denied', 'Screen Recording permission appears stale')
      return { screens, windows: all.filter(({ isScreen }) => !isScreen), preferredDisplayId }
    })
  }

  prepareCapture(wanted: {
    mode: string
    sourceId?: string
  }): Promise<{ sourceId: string; displayId?: string }> {
    const mode = captureSourceMode(wanted)
    // Thrown before the capturer is opened, as there is nothing to look for yet.
    if (mode === 'needs-selection') throw new CodedError(mode, 'No source selected')
    return this.#withCapturer(async capturer => {
      const sources = await capturer.sources(wanted.sourceId?.startsWith('window:') ? 'window' : 'screen')
      // An empty sourceId counts as none and leads to the default screen.
      const sourceId = wanted.sourceId || chooseDefaultDisplaySource(sources, await this.#layout())
      const source = sources.find(({ id }) => id === sourceId)
      // Only a source that was chosen explicitly is reported as gone. The plain error below
      // reaches the caller as 'sources-unavailable'.
      if (!source && mode === 'explicit-source')
        throw new CodedError('source-gone', 'Selected source is no longer available')
      if (!source) throw new Error('No capturable source found')
      await capturer.arm(source)
      console.log(`[Screen] armed ${source.id} (${mode})`)
      return { sourceId: source.id, displayId: source.displayId }
    })
  }

  release(): void {
    this.#capturer?.release()
  }

  async #layout() {
    const displays = await this.#deps.desktop.displays()
    // The window only helps to prefer a display, so failing to get its bounds must not stop the
    // listing.
    const window = await this.#deps.mainWindowBounds().catch(() => undefined)
    return {
      displays,
      positions: displayPositionMap(displays),
      preferredDisplayId: window && displayMatching(displays, window),
      primaryDisplayId: displays.find(display => display.primary)?.id,
    }
  }

  async #withCapturer<T>(work: (capturer: ScreenCapturer) => Promise<T>): Promise<T> {
    try {
      const opened = this.#capturer ?? (await this.#deps.openCapturer())
      // Another call may have stored a capturer during the wait; the stored one is then used.
      this.#capturer ??= opened
      return await work(this.#capturer)
    } catch (error) {
      // Coded errors such as 'denied' pass unchanged, so the caller can tell them from general
      // failures.
      throw error instanceof CodedError ? error : new CodedError('sources-unavailable', messageOf(error))
    }
  }
}
