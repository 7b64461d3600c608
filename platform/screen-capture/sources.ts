import type { Display } from '../desktop.ts'

export interface DesktopSource {
  /** "screen:N:0", "window:N:0"; for a window of our own, "window:N:1". */
  id: string
  name: string
  displayId?: string
}

/** The screens and windows that can be recorded, and which of them a page gets when it asks for display media. */
export interface ScreenCapturer {
  /** False where the browser asks the user itself, and we can't see other programs. */
  hasThumbnails: boolean
  sources: (kind: 'screen' | 'window') => Promise<DesktopSource[]>
  /** PNG data URLs in the order of the sources; empty where there is no picture. */
  thumbnails: (sources: DesktopSource[]) => Promise<string[]>
  /** Until the next `arm` or `release`, requests get this source. */
  arm: (source: DesktopSource) => Promise<void>
  release: () => void
}

export function screenSourceOf({ id, label }: Display): DesktopSource {
  return { id: `screen:${id}:0`, name: label, displayId: id }
}
