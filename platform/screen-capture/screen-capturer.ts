/*
 * Picks how screens and windows are found: an X11 session that isn't headless gets the capturer
 * that lists windows and makes thumbnails, anything else a plain object that lists the displays
 * and one placeholder window, with nothing to arm or release.
 */
import type { Desktop } from '../desktop.ts'
import { isX11Session } from '../x11/session.ts'
import { type ScreenCapturer, screenSourceOf } from './sources.ts'

/** `anyWindowName` stands for all windows where they can't be listed. */
export async function openScreenCapturer(
  desktop: Desktop,
  anyWindowName: () => string,
): Promise<ScreenCapturer> {
  if (isX11Session() && !desktop.isHeadless) {
    const { X11Capturer } = await import('./x11-capturer.ts')
    return new X11Capturer(desktop)
  }
  return {
    hasThumbnails: false,
    sources: async kind =>
      kind === 'screen'
        ? (await desktop.displays()).map(screenSourceOf)
        : [{ id: 'window:0:0', name: anyWindowName() }],
    thumbnails: async sources => sources.map(() => ''),
    arm: async () => {},
    release: () => {},
  }
}
