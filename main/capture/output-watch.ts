import { execFile, spawn } from 'node:child_process'
import { createInterface } from 'node:readline'
import { promisify } from 'node:util'

const run = promisify(execFile)
const env = () => ({ ...process.env, LC_ALL: 'C' })

/** Linux: tells when the computer plays through another output than at the call. Answers how to end it. */
export function watchOutput(changed: () => void): () => void {
  const first = currentOutput()
  const pactl = spawn('pactl', ['subscribe'], { env: env(), stdio: ['ignore', 'pipe', 'ignore'] })
  // without it everything works until the output changes
  pactl.on('error', () => {})
  createInterface(pactl.stdout).on('line', async line => {
    if (line.includes('on server') && (await currentOutput()) !== (await first)) changed()
  })
  return () => pactl.kill()
}

async function currentOutput(): Promise<string | undefined> {
  const { stdout } = await run('pactl', ['info'], { env: env() }).catch(() => ({ stdout: '' }))
  return /^Default Sink: (.+)$/m.exec(stdout)?.[1]
}
