import { execFile } from 'node:child_process'

/** Looks that the browser can't give its windows; on Linux with X11 the window manager is asked instead. */
export interface WindowLooks {
  frame?: boolean
  alwaysOnTop?: boolean
  skipTaskbar?: boolean
  allWorkspaces?: boolean
  focusable?: boolean
}

export function hasLooks({ frame, alwaysOnTop, skipTaskbar, allWorkspaces }: WindowLooks): boolean {
  return frame === false || Boolean(alwaysOnTop || skipTaskbar || allWorkspaces)
}

/** Never fails: a window that looks plainer still does its work. Call it while the window has that title. */
export async function applyLooks(title: string, looks: WindowLooks): Promise<void> {
  const states = [
    ...(looks.alwaysOnTop ? ['above'] : []),
    ...(looks.skipTaskbar ? ['skip_taskbar', 'skip_pager'] : []),
    ...(looks.allWorkspaces ? ['sticky'] : []),
  ]
  if (process.platform !== 'linux' || !process.env.DISPLAY) return cannot('this system')
  // the window manager takes two states a call
  for (let i = 0; i < states.length; i += 2) {
    await run('wmctrl', ['-F', '-r', title, '-b', `add,${states.slice(i, i + 2).join(',')}`])
  }
  if (looks.frame === false) {
    const noDecorations = ['-f', '_MOTIF_WM_HINTS', '32c', '-set', '_MOTIF_WM_HINTS', '2, 0, 0, 0, 0']
    await run('xprop', ['-name', title, ...noDecorations])
  }
}

function run(program: string, args: string[]): Promise<void> {
  return new Promise(resolve => {
    execFile(program, args, error => {
      if (error) cannot(program)
      resolve()
    })
  })
}

let told = false
function cannot(what: string): void {
  if (!told) console.warn(`[Windows] small windows keep their frame and place: ${what} can't change them`)
  told = true
}
