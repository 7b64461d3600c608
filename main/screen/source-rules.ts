/*
 * Decides which displays and windows a capture may offer, and which screen it takes when nobody
 * chose one. The functions keep no state and sort copies, so the caller's lists stay as they are.
 * The id from displayMatching and the numbers from displayPositionMap fit the choice that
 * chooseDefaultDisplaySource takes.
 */
import { PRODUCT_NAME } from '../../common/product.ts'
import type { Display } from '../../platform/desktop.ts'
import type { DesktopSource } from '../../platform/screen-capture/sources.ts'

type Rectangle = Display['bounds']
type PlacedDisplay = Pick<Display, 'id' | 'bounds'>

const OWN_NAMES = [PRODUCT_NAME.toLowerCase(), 'pellwyn']

/**
 * A source id wins whatever the mode is; an empty one counts as none.
 */
export function captureSourceMode({ mode, sourceId }: { mode: string; sourceId?: string }) {
  if (sourceId) return 'explicit-source'
  return ['fullscreen', 'custom', 'camera-screen'].includes(mode) ? 'default-screen' : 'needs-selection'
}

/** Counted from 1, from left to right and then from top to bottom. */
export function displayPositionMap(displays: readonly PlacedDisplay[]): Map<string, number> {
  // Displays with the same corner are ordered by id, so their numbers don't depend on the order in
  // which they are given.
  const ordered = displays.toSorted(
    (a, b) => a.bounds.x - b.bounds.x || a.bounds.y - b.bounds.y || Number(a.id) - Number(b.id),
  )
  return new Map(ordered.map(({ id }, i) => [id, i + 1]))
}

/** The display that holds most of a window. */
export function displayMatching(displays: readonly PlacedDisplay[], window: Rectangle): string | undefined {
  // The shared area in pixels. Without the zeros, a window apart from the display in both
  // directions would multiply two negative lengths into a positive area.
  const overlap = ({ bounds: { x, y, width, height } }: PlacedDisplay) =>
    Math.max(0, Math.min(x + width, window.x + window.width) - Math.max(x, window.x)) *
    Math.max(0, Math.min(y + height, window.y + window.height) - Math.max(y, window.y))
  // A window outside every display overlaps none, and the first display given is taken.
  return displays.toSorted((a, b) => overlap(b) - overlap(a))[0]?.id
}

interface DisplayChoice {
  preferredDisplayId?: string
  primaryDisplayId?: string
  positions: Map<string, number>
}

export function chooseDefaultDisplaySource(
  sources: readonly DesktopSource[],
  { preferredDisplayId, primaryDisplayId, positions }: DisplayChoice,
): string | null {
  const showing = (id?: string) => (id ? sources.find(source => source.displayId === id) : undefined)
  // A source whose display is unknown goes last.
  const position = ({ displayId = '' }: DesktopSource) => positions.get(displayId) ?? Number.MAX_SAFE_INTEGER
  const first = sources.toSorted((a, b) => position(a) - position(b))[0]
  return (showing(preferredDisplayId) ?? showing(primaryDisplayId) ?? first)?.id ?? null
}

export function filterOwnWindows(windows: readonly DesktopSource[]): DesktopSource[] {
  // "window:5:1" is dropped by its id, "window:5:10" is kept.
  return windows.filter(({ id, name }) => {
    const title = name.trim().toLowerCase()
    return title !== '' && !OWN_NAMES.includes(title) && !/^window:[^:]*:1(:|$)/.test(id)
  })
}
