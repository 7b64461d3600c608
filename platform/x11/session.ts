import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

/** Under Wayland the X server sees only some of the programs, and none of the others' keys. */
export function isX11Session(env: NodeJS.ProcessEnv = process.env): boolean {
  return hasXServer(env) && env.XDG_SESSION_TYPE !== 'wayland'
}

export function hasXServer(env: NodeJS.ProcessEnv = process.env): boolean {
  return process.platform === 'linux' && Boolean(env.DISPLAY)
}

/** GNOME's older way to fractional scales enlarges the pictures of X programs, which blurs their text. */
export async function blursXPrograms(): Promise<boolean> {
  if (isX11Session()) return false
  const question = ['get', 'org.gnome.mutter', 'experimental-features']
  const limits = { timeout: 1000, killSignal: 'SIGKILL' } as const
  const { stdout } = await promisify(execFile)('gsettings', question, limits).catch(() => ({ stdout: '' }))
  return stdout.includes('scale-monitor-framebuffer') && !stdout.includes('xwayland-native-scaling')
}
