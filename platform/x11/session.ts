/** Under Wayland the X server sees only some of the programs, and none of the others' keys. */
export function isX11Session(env: NodeJS.ProcessEnv = process.env): boolean {
  return hasXServer(env) && env.XDG_SESSION_TYPE !== 'wayland'
}

export function hasXServer(env: NodeJS.ProcessEnv = process.env): boolean {
  return process.platform === 'linux' && Boolean(env.DISPLAY)
}
