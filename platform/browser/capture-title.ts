import { randomBytes } from 'node:crypto'

/**
 * The browser lets no program name the source of a display-media request. But it can be told at its start to
 * take, without asking, a window of a given title; whichever window should be taken gets this one.
 */
export const CAPTURE_TITLE = `capture-${randomBytes(8).toString('hex')}`

export const CAPTURE_SWITCHES = [
  `--auto-select-window-capture-source-by-title=${CAPTURE_TITLE}`,
  '--system-audio-capture-default_checked',
]
