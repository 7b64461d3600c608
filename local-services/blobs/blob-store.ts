import { randomBytes, randomUUID } from 'node:crypto'
import { createReadStream, createWriteStream, mkdirSync, readdirSync, rmSync } from 'node:fs'
import { rm, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { HOUR_MS } from '../../common/clock.ts'
import type { TableAccess } from '../database/tables.ts'

const SCHEMA = `
  CREATE TABLE IF NOT EXISTS blobs (
    pathname TEXT PRIMARY KEY, user_id TEXT NOT NULL, file TEXT NOT NULL, size INTEGER NOT NULL
  );
`
const GRANT_LIFETIME_MS = 6 * HOUR_MS
const URL_PREFIX = '/blobs/'

export interface StoredBlob {
  pathname: string
  userId: string
  /** Where its bytes are on disk. */
  path: string
  size: number
}

/** The permission to write one object. */
export interface Grant {
  userId: string
  pathname: string
  expires: number
  /** The files of the parts uploaded so far, by upload id and part number. */
  uploads: Map<string, Map<number, string>>
}

/** Public objects in a folder, each with an owner. File names are random, so a pathname never becomes a path. */
export class BlobStore {
  readonly access: TableAccess
  readonly #folder: string
  readonly #grants = new Map<string, Grant>()

  constructor(access: TableAccess, dataFolder: string) {
    this.access = access
    this.#folder = join(dataFolder, 'blobs')
    mkdirSync(this.#folder, { recursive: true })
    access.database.exec(SCHEMA)
    access.onDelete?.(userId => {
      const files = access.database.prepare('SELECT file FROM blobs WHERE user_id = ?').all(userId)
      for (const { file } of files) rmSync(join(this.#folder, String(file)), { force: true })
    })
    // parts of abandoned uploads
    const used = new Set(
      access.database
        .prepare('SELECT file FROM blobs')
        .all()
        .map(({ file }) => file),
    )
    for (const file of readdirSync(this.#folder)) if (!used.has(file)) rmSync(join(this.#folder, file))
  }

  /** A client token; null when the object is another account's. */
  grant(userId: string, pathname: string): string | null {
    if ((this.find(pathname)?.userId ?? userId) !== userId) return null
    for (const [token, { expires }] of this.#grants) if (expires < Date.now()) this.#grants.delete(token)
    const token = `vercel_blob_client_local_${randomBytes(24).toString('hex')}`
    this.#grants.set(token, { userId, pathname, expires: Date.now() + GRANT_LIFETIME_MS, uploads: new Map() })
    return token
  }

  grantOf(token: string): Grant | null {
    const grant = this.#grants.get(token)
    return grant && grant.expires > Date.now() ? grant : null
  }

  find(pathname: string): StoredBlob | null {
    const row = this.access.database.prepare('SELECT * FROM blobs WHERE pathname = ?').get(pathname)
    if (!row) return null
    return {
      pathname,
      userId: String(row.user_id),
      path: join(this.#folder, String(row.file)),
      size: Number(row.size),
    }
  }

  findByUrl(url: string): StoredBlob | null {
    const path = URL.parse(url)?.pathname
    return path?.startsWith(URL_PREFIX) ? this.find(path.slice(URL_PREFIX.length)) : null
  }

  urlOf(origin: string, pathname: string): string {
    return origin + URL_PREFIX + pathname
  }

  async writePart(bytes: ArrayBuffer): Promise<string> {
    const path = join(this.#folder, randomUUID())
    await writeFile(path, new Uint8Array(bytes))
    return path
  }

  /** Joins the parts into the granted object, which appears whole or not at all. */
  async publish({ userId, pathname }: Grant, parts: string[]): Promise<void> {
    const file = randomUUID()
    const path = join(this.#folder, file)
    await pipeline(async function* () {
      for (const part of parts) yield* createReadStream(part, { highWaterMark: 1 << 20 })
    }, createWriteStream(path))
    const { size } = await stat(path)
    const replaced = this.find(pathname)
    this.access.database
      .prepare('INSERT OR REPLACE INTO blobs VALUES (?, ?, ?, ?)')
      .run(pathname, userId, file, size)
    for (const old of replaced ? [replaced.path, ...parts] : parts) await rm(old, { force: true })
  }

  /** Nobody can fetch it any more. Its file stays for who still reads it, until the next start at the latest. */
  unpublish({ pathname }: StoredBlob): void {
    this.access.database.prepare('DELETE FROM blobs WHERE pathname = ?').run(pathname)
  }

  async remove(blob: StoredBlob): Promise<void> {
    this.unpublish(blob)
    await rm(blob.path, { force: true })
  }

  /** The account's objects whose pathname begins so. */
  list(userId: string, prefix: string): StoredBlob[] {
    return this.access.database
      .prepare('SELECT pathname FROM blobs WHERE user_id = ? AND instr(pathname, ?) = 1')
      .all(userId, prefix)
      .flatMap(({ pathname }) => this.find(String(pathname)) ?? [])
  }
}
