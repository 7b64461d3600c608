import { readFileSync } from 'node:fs'
import type { XConnection } from '../../platform/x11/connection.ts'

export interface ActiveApp {
  /** 0 when no window has the focus. */
  window: number
  pid: number
  /** The window's class: what names an application here. */
  bundleId: string | null
  appName: string | null
  processName: string | null
}

export const activeWindow = (x: XConnection): number => x.numbers(x.root, '_NET_ACTIVE_WINDOW')[0] ?? 0

export function activeApp(x: XConnection): ActiveApp {
  const window = activeWindow(x)
  const [pid = 0] = x.numbers(window, '_NET_WM_PID')
  const name = x.classOf(window)[1] || null
  return { window, pid, bundleId: name, appName: name, processName: processName(pid) }
}

function processName(pid: number): string | null {
  try {
    return readFileSync(`/proc/${pid}/comm`, 'utf8').trim()
  } catch {
    return null
  }
}
