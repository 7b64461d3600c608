/*
 * Downloads a file to a given path, resuming a partial one, and accepts it only when its SHA-256
 * digest matches.
 */
import { createHash } from 'node:crypto'
import { createReadStream, createWriteStream } from 'node:fs'
import { rm, stat } from 'node:fs/promises'
import { pipeline } from 'node:stream/promises'

export interface Download {
  name: string
  url: string
  bytes: number
  sha256: string
}

/** Goes on where an earlier attempt stopped. A file with the wrong digest is deleted. */
export async function downloadChecked({ name, url, bytes, sha256 }: Download, file: string): Promise<void> {
  const size = (await stat(file).catch(() => null))?.size ?? 0
  // With 400 of 1000 bytes present it asks for the rest; a file that is too long starts over at 0,
  // and one of the right size goes straight to the digest.
  if (size !== bytes) await fetchFrom(url, file, size < bytes ? size : 0)
  const hash = createHash('sha256')
  for await (const chunk of createReadStream(file)) hash.update(chunk)
  if (hash.digest('hex') === sha256) return
  await rm(file)
  throw new Error(`checksum mismatch (${name})`)
}

async function fetchFrom(url: string, file: string, have: number): Promise<void> {
  const response = await fetch(url, { headers: have > 0 ? { Range: `bytes=${have}-` } : {} })
  if (!response.ok || !response.body) throw new Error(`HTTP ${response.status}`)
  // A server may ignore `Range` and send everything with status 200; appending that would double
  // the beginning.
  await pipeline(
    response.body,
    createWriteStream(file, { flags: have > 0 && response.status === 206 ? 'a' : 'w' }),
  )
}
