import { spawn } from 'node:child_process'
import { dirname } from 'node:path'

/** Starts a program of the system and forgets it; a missing one is logged, not thrown. */
function launch(program: string, args: string[]): void {
  const child = spawn(program, args, { detached: true, stdio: 'ignore' })
  child.on('error', error => console.warn(`[Platform] ${program} could not be started: ${error.message}`))
  child.unref()
}

/** Opens an address in the system's browser or mail program; other schemes are never handed out. */
export function openOutside(address: string): boolean {
  const url = URL.parse(address)
  if (!url || !['http:', 'https:', 'mailto:'].includes(url.protocol)) return false
  if (process.platform === 'darwin') launch('open', [url.href])
  else if (process.platform === 'win32') launch('rundll32', ['url.dll,FileProtocolHandler', url.href])
  else launch('xdg-open', [url.href])
  return true
}

export function showInFolder(file: string): void {
  if (process.platform === 'darwin') launch('open', ['-R', file])
  else if (process.platform === 'win32') launch('explorer', [`/select,${file}`])
  else launch('xdg-open', [dirname(file)])
}

/** Only macOS has such a permission. */
export function openScreenRecordingSettings(): void {
  if (process.platform === 'darwin')
    launch('open', ['x-apple.systempreferences:com.apple.preference.security?Privacy_ScreenCapture'])
}
