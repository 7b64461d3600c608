import { execFile, spawn } from 'node:child_process'
import { createInterface } from 'node:readline'
import { promisify } from 'node:util'

const run = promisify(execFile)
const env = () => ({ ...process.env, LC_ALL: 'C' })

/**
 * Linux: tells when the computer plays or hears through another device than at the call. PulseAudio leaves a running
 * recording at the old output, and hands it to a first microphone. Returns how to end it.
 */
export function watchDefaultDevices(changed: () => void): () => void {
  const first = defaultDevices()
  const pactl = spawn('pactl', ['subscribe'], { env: env(), stdio: ['ignore', 'pipe', 'ignore'] })
  // without it everything works until a device changes
  pactl.on('error', () => {})
  createInterface(pactl.stdout).on('line', async line => {
    if (line.includes('on server') && (await defaultDevices()) !== (await first)) changed()
  })
  return () => pactl.kill()
}

async function defaultDevices(): Promise<string> {
  const { stdout } = await run('pactl', ['info'], { env: env() }).catch(() => ({ stdout: '' }))
  return String(stdout.match(/^Default (Sink|Source): .+$/gm))
}
