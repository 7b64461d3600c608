/*
 * Measures what encryption costs the application: unlocking with a cached key, deriving keys from
 * a password, and sealing and opening a recording of 1 GB. Times are set against a derivation or
 * against bare AES-256-GCM on the same machine, so the limits are ratios and not milliseconds. The
 * file is also a program: the memory figure starts it again as a child process, whose only output
 * is the peak in bytes.
 */
import { execFile } from 'node:child_process'
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { BackendClient } from '../../main/accounts/backend-client.ts'
import { KeyFiles } from '../../main/accounts/keys/key-files.ts'
import { KeyService } from '../../main/accounts/keys/key-service.ts'
import { deriveAuthKeys, newMasterKey } from '../../main/accounts/sealing/key-derivation.ts'
import {
  decryptMediaStream,
  encryptMediaStream,
  freeBytes,
} from '../../main/accounts/sealing/media-stream.ts'
import { SecureStorage } from '../../platform/secure-storage.ts'
import { type Measure, median, milliseconds } from './measure.ts'

const MB = 2 ** 20
const RECORDING = 1024 * MB
const READ_CHUNK = 64 * 1024
const MEMORY_LIMIT = 64 * MB
const recording = { id: 'meeting', kind: 'video' } as const
const key = newMasterKey()
const chunk = randomBytes(READ_CHUNK)

/**
 * Yields the same 64 KB buffer again and again, 16,384 times for 1 GB, so the input itself takes
 * hardly any memory. Whoever consumes it must neither change nor free a piece.
 */
function* chunks(bytes: number) {
  for (let sent = 0; sent < bytes; sent += READ_CHUNK) yield chunk
}

const derive = () => milliseconds(() => deriveAuthKeys('ann@example.org', 'correct horse'))

/** What the cached key costs a start, its key ring included; 50 ms are 0.4 of a password derivation. */
async function cachedUnlock(): Promise<{ ratio: number; detail: string }> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrine-bench-'))
  // Stands outside the key ring because each SecureStorage below is a new one, and all must find
  // what the first has stored.
  let stored: string | null = null
  const keyRing = async () => ({
    getPassword: async () => stored,
    setPassword: async (value: string) => {
      stored = value
    },
  })
  await new KeyFiles(folder, new SecureStorage(keyRing)).writeMasterKey('user', key)
  // nobody is asked for a cached key
  const client = {} as BackendClient
  const unlock = await median(9, () =>
    milliseconds(async () => {
      // A new service for each round, so that no key left in memory by the last one shortens the
      // time.
      const keys = new KeyService({ folder, secureStorage: new SecureStorage(keyRing), client })
      await keys.setActiveUser('user', null)
      // Without this check a quick failure would pass for a quick unlock.
      if (!keys.isUnlocked()) throw new Error('the cached key did not open')
    }),
  )
  rmSync(folder, { recursive: true })
  const derivation = await median(5, derive)
  return {
    ratio: unlock / derivation,
    detail: `${unlock.toFixed(1)} ms, the derivation ${derivation.toFixed()} ms`,
  }
}

/** How long the main loop stands still at most while a password is stretched. */
async function pauseOfDerivation(): Promise<{ ratio: number; detail: string }> {
  let pause = 0
  const measure = async () => {
    let last = performance.now()
    let longest = 0
    // Due every millisecond, the timer can't fire while the loop is held up, so the gap between
    // two ticks shows the pause.
    const timer = setInterval(() => {
      const now = performance.now()
      longest = Math.max(longest, now - last)
      last = now
    }, 1)
    const time = await derive()
    clearInterval(timer)
    // Counts the time since the last tick too. If the derivation blocked the loop from start to
    // end, no tick would have come and the longest gap would still be 0.
    pause = Math.max(longest, performance.now() - last)
    return pause / time
  }
  const ratio = await median(5, measure)
  return { ratio, detail: `${pause.toFixed(1)} ms in the last run` }
}

async function sealing(): Promise<{ ratio: number; detail: string }> {
  const plain = () =>
    milliseconds(() => {
      const cipher = createCipheriv('aes-256-gcm', key, randomBytes(12))
      for (const piece of chunks(RECORDING)) freeBytes(cipher.update(piece))
      cipher.final()
    })
  const ours = () =>
    milliseconds(async () => {
      for await (const frame of encryptMediaStream(key, recording, chunks(RECORDING))) freeBytes(frame)
    })
  return compare(ours, plain)
}

async function opening(): Promise<{ ratio: number; detail: string }> {
  // sealing belongs to no measured time, and a whole gigabyte doesn't fit into every computer's memory
  const part = 64 * MB
  const sealed: Uint8Array[] = []
  for await (const frame of encryptMediaStream(key, recording, chunks(part))) sealed.push(frame)
  const plain = () =>
    milliseconds(() => {
      const decipher = createDecipheriv('aes-256-gcm', key, randomBytes(12))
      // There is no call of `final` here: these bytes were never sealed, so no tag belongs to them
      // and it would throw. The work for each byte is the same.
      for (const piece of chunks(RECORDING)) freeBytes(decipher.update(piece))
    })
  const ours = () =>
    milliseconds(async () => {
      // The 64 MB sealed above are opened 16 times to make up 1 GB, so the sealed frames must stay
      // intact and only the opened pieces are freed.
      for (let opened = 0; opened < RECORDING; opened += part) {
        for await (const piece of decryptMediaStream(key, recording, sealed)) freeBytes(piece)
      }
    })
  return compare(ours, plain)
}

async function compare(ours: () => Promise<number>, plain: () => Promise<number>) {
  // The first round isn't counted; it takes the cost of warming up.
  await plain()
  const [time, bare] = [await median(5, ours), await median(5, plain)]
  return { ratio: time / bare, detail: `${time.toFixed()} ms a GB, plain AES-256-GCM ${bare.toFixed()} ms` }
}

/** Measured in a process of its own, because this one has memory to spare from the other figures. */
async function memory(): Promise<{ ratio: number; detail: string }> {
  // The child prints nothing but the number, and any other output there would turn the figure into
  // NaN.
  const { stdout } = await promisify(execFile)(process.execPath, [import.meta.filename])
  const peak = Number(stdout)
  return { ratio: peak / MEMORY_LIMIT, detail: `${(peak / MB).toFixed()} MB at most` }
}

if (import.meta.main) {
  // Memory that the runtime and the imports already take is subtracted from the peak.
  const start = process.memoryUsage.rss()
  let peak = 0
  const sealed = async function* () {
    for await (const frame of encryptMediaStream(key, recording, chunks(RECORDING))) {
      yield frame
      // Runs only when the opening side asks for the next frame, so that side must be done with
      // this one by then.
      freeBytes(frame)
    }
  }
  for await (const piece of decryptMediaStream(key, recording, sealed())) {
    // Read before the piece is freed, so that the peak includes it.
    peak = Math.max(peak, process.memoryUsage.rss() - start)
    freeBytes(piece)
  }
  console.log(peak)
}

export const measures: Measure[] = [
  { name: 'unlocking from the cached key / a password derivation', limit: 0.4, run: cachedUnlock },
  { name: 'pause of the main loop by a password derivation / its time', limit: 0.1, run: pauseOfDerivation },
  { name: 'sealing a 1 GB recording / plain AES-256-GCM', limit: 2, run: sealing },
  { name: 'opening a 1 GB recording / plain AES-256-GCM', limit: 2, run: opening },
  { name: 'memory to seal and open a 1 GB recording / 64 MB', limit: 1, run: memory },
]
