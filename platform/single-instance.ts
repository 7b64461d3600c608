import { createHash } from 'node:crypto'
import { mkdirSync, openSync, rmdirSync, rmSync, statSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { setTimeout as sleep } from 'node:timers/promises'

/** A start that died while it held the start lock counts as gone after this long. */
const STALE_LOCK_MS = 5000
const AGAIN_MS = 100
/** The running process's replies to a later start; older versions reply nothing. */
const TAKEN = 'taken'
const ENDING = 'ending'

let isEnding = false

/** This process is quitting: whoever starts now waits for its end and then runs instead. */
export function endInstance(): void {
  isEnding = true
}

/**
 * Lets one process a profile run. Returns true to the first; a later one hands its arguments over to it, gets
 * false and should end. `onSecond` may be called before the application is ready.
 */
export async function takeInstanceLock(
  profile: string,
  args: string[],
  onSecond: (args: string[]) => void,
): Promise<boolean> {
  const address = lockAddress(profile)
  const startLock = join(profile, 'starting')
  let isWaiting = false
  for (;;) {
    await acquireStartLock(startLock)
    try {
      const reply = await handOver(address, args)
      if (reply === null) {
        await listen(address, onSecond)
        return true
      }
      // while one waits, no reply means that the process has just ended
      isWaiting ||= reply === ENDING
      if (!isWaiting || reply === TAKEN) return false
    } finally {
      rmdirSync(startLock)
    }
    await sleep(AGAIN_MS)
  }
}

/** Two starts at the same moment would both find nobody; only one at a time may look. */
async function acquireStartLock(startLock: string): Promise<void> {
  for (;;) {
    try {
      mkdirSync(startLock)
      return
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
      const made = statSync(startLock, { throwIfNoEntry: false })?.mtimeMs ?? 0
      // it may even lie ahead, when the clock was set back
      if (made && Math.abs(Date.now() - made) > STALE_LOCK_MS)
        rmSync(startLock, { recursive: true, force: true })
      await sleep(20)
    }
  }
}

function lockAddress(profile: string): string {
  const name = createHash('sha256').update(profile).digest('hex').slice(0, 16)
  if (process.platform === 'win32') return `\\\\.\\pipe\\tavrine-${name}`
  const inProfile = join(profile, 'running')
  // socket addresses are limited to about 100 bytes
  if (Buffer.byteLength(inProfile) < 100) return inProfile
  // in the shared temporary folder another user could listen first, and get the links of a sign-in
  if (process.platform === 'linux') return `/proc/self/fd/${openSync(profile, 'r')}/running`
  return join(tmpdir(), `tavrine-${name}`)
}

/** Returns what the running process replies, or null when there is none. */
function handOver(address: string, args: string[]): Promise<string | null> {
  const socket = connect(address)
  socket.end(JSON.stringify(args))
  return text(socket).catch(() => null)
}

function listen(address: string, onSecond: (args: string[]) => void): Promise<void> {
  const server = createServer({ allowHalfOpen: true }, socket => {
    let text = ''
    socket.setEncoding('utf8')
    socket.on('data', chunk => {
      text += chunk
    })
    socket.on('error', () => {})
    socket.on('end', () => {
      socket.end(isEnding ? ENDING : TAKEN)
      if (isEnding) return
      try {
        const args = JSON.parse(text)
        if (Array.isArray(args)) onSecond(args.filter(arg => typeof arg === 'string'))
      } catch {
        // not one of our own starts
      }
    })
  })
  if (process.platform !== 'win32') rmSync(address, { force: true })
  server.unref()
  return new Promise((resolve, reject) => {
    server.once('error', reject)
    server.listen(address, () => resolve())
  })
}
