import type { ChildProcess } from 'node:child_process'
import { messageOf } from '../common/values.ts'
import type { Overlay } from './x11/overlay.ts'
import { hasXServer } from './x11/session.ts'
import type { WindowLooks } from './x11/window-hints.ts'

let told = false

/** Never fails: a window that looks plainer still does its work. */
async function withX11<T>(work: () => Promise<T>): Promise<T | null> {
  try {
    if (!hasXServer()) throw new Error('not on this system')
    return await work()
  } catch (error) {
    if (!told) console.warn('[Windows] windows keep the looks that the browser gives them:', messageOf(error))
    told = true
    return null
  }
}

export async function applyLooks(marker: string, looks: WindowLooks, scale: number): Promise<void> {
  await withX11(async () => (await import('./x11/window-hints.ts')).applyHints(marker, looks, scale))
}

/** Keeps a dialog of another program above the window whose class name holds `marker`. */
export async function keepAbove(dialog: ChildProcess, marker: string): Promise<void> {
  await withX11(async () => (await import('./x11/window-hints.ts')).setOwner(dialog, marker))
}

export function prepareOverlay(marker: string): Promise<Overlay | null> {
  return withX11(async () => new (await import('./x11/overlay.ts')).Overlay(marker))
}

/** In the screen's own pixels. */
export function pointerPosition(): Promise<{ x: number; y: number } | null> {
  return withX11(async () => (await import('./x11/connection.ts')).sharedConnection().pointer())
}
