import { execFile } from 'node:child_process'
import { setTimeout as sleep } from 'node:timers/promises'

/** Looks that the browser can't give its windows; on Linux with X11 the window manager is asked instead. */
export interface WindowLooks {
  frame?: boolean
  alwaysOnTop?: boolean
  skipTaskbar?: boolean
  allWorkspaces?: boolean
  focusable?: boolean
}

/** It takes the window manager a moment to learn of a window and its title. */
const TRIES = 20
const TRY_AGAIN_MS = 50

export function hasLooks({ frame, alwaysOnTop, skipTaskbar, allWorkspaces }: WindowLooks): boolean {
  return frame === false || Boolean(alwaysOnTop || skipTaskbar || allWorkspaces)
}

/** Never fails: a window that looks plainer still does its work. Call it while the window has that title. */
export async function applyLooks(title: string, looks: WindowLooks): Promise<void> {
  try {
    if (process.platform !== 'linux' || !process.env.DISPLAY) throw new Error('not on this system')
    const window = await findWindow(title)
    const states = [
      ...(looks.alwaysOnTop ? ['above'] : []),
      ...(looks.skipTaskbar ? ['skip_taskbar', 'skip_pager'] : []),
      ...(looks.allWorkspaces ? ['sticky'] : []),
    ]
    for (const state of states) await run('wmctrl', ['-i', '-r', window, '-b', `add,${state}`])
    if (looks.frame === false) {
      const noDecorations = ['-f', '_MOTIF_WM_HINTS', '32c', '-set', '_MOTIF_WM_HINTS', '2, 0, 0, 0, 0']
      await run('xprop', ['-id', window, ...noDecorations])
    }
  } catch (error) {
    if (!told) console.warn('[Windows] small windows keep their frame and place:', (error as Error).message)
    told = true
  }
}

let told = false

async function findWindow(title: string): Promise<string> {
  for (let tries = 0; tries < TRIES; tries++) {
    const line = (await run('wmctrl', ['-l'])).split('\n').find(each => each.endsWith(title))
    if (line) return line.split(' ')[0] ?? ''
    await sleep(TRY_AGAIN_MS)
  }
  throw new Error('the window manager does not show the window')
}

function run(program: string, args: string[]): Promise<string> {
  return new Promise((resolve, reject) => {
    execFile(program, args, (error, stdout) => (error ? reject(error) : resolve(stdout)))
  })
}
