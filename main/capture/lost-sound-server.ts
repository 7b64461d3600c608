import { execFile } from 'node:child_process'
import { readdir, readFile } from 'node:fs/promises'
import { promisify } from 'node:util'

const run = promisify(execFile)

/**
 * Linux: when the sound server was restarted, the browser finds no device any more until its own sound process is a new
 * one. Recordings go on meanwhile. Does nothing while there is no server.
 */
export async function findSoundServerAgain(userData: string): Promise<void> {
  if (process.platform !== 'linux') return
  await run('pactl', ['info'])
  for (const pid of await readdir('/proc')) {
    const command = await readFile(`/proc/${pid}/cmdline`, 'utf8').catch(() => '')
    const isOurs = command.includes(`--user-data-dir=${userData}/`)
    if (isOurs && command.includes('audio.mojom.AudioService')) process.kill(Number(pid), 'SIGKILL')
  }
}
