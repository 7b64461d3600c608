/*
 * Decides which program serves as the dictation helper and starts it. The choice is made anew at
 * each call, from the files present and the kind of session.
 */
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isX11Session } from '../../../platform/x11/session.ts'

function helperBinaryPath(resources: string): string {
  return join(
    resources,
    process.platform === 'win32' ? 'tavrine-dictate-helper.exe' : 'tavrine-dictate-helper',
  )
}

/** A native helper where one is installed, else ours for X11; null where there is none. */
export function helperCommand(resources: string): [program: string, ...args: string[]] | null {
  if (existsSync(helperBinaryPath(resources))) return [helperBinaryPath(resources)]
  // The X11 helper is a script run by this same executable, so its path is the first argument.
  return isX11Session() ? [process.execPath, join(resources, 'dictate-helper', 'main.ts')] : null
}

export function spawnHelper(resources: string): ChildProcessWithoutNullStreams {
  const [program, ...args] = helperCommand(resources) ?? []
  if (!program) throw new Error('helper missing')
  // Taken out of what the helper inherits; the other variables are passed on.
  const { TAVRINE_DICTATE_ACCEPT_INJECTED: _, ...env } = process.env
  return spawn(program, args, { env, windowsHide: true })
}
