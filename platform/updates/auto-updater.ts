import { spawn } from 'node:child_process'
import { createHash, verify } from 'node:crypto'
import { createWriteStream, existsSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { mkdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { compareVersions, type ReleaseNotes } from '../../common/updates.ts'

const CHECK_TIMEOUT_MS = 30_000
/** An update that drops one of these would leave an application that neither starts nor updates again. */
const NEEDED_TO_START = ['main/index.ts', 'dist/main', 'dist/pages', 'node_modules']

export interface UpdateInfo {
  version: string
  releaseNotes?: ReleaseNotes
  /** A gzipped tar archive of the whole application folder; `url` may be relative to the feed. */
  file: { url: string; size: number; sha256: string }
}

/**
 * Replaces the application's folder by a newer one. "update-feed.json" in that folder holds the feed's `url` and an
 * Ed25519 `publicKey` (PEM). The feed is `{ release, signature }`: an `UpdateInfo` as JSON text, and its signature in
 * base64. Nothing touches the installed folder before `install`.
 */
export class AutoUpdater {
  readonly #root: string
  readonly #version: string
  readonly #staged: string

  constructor(root: string, version: string) {
    this.#root = root
    this.#version = version
    this.#staged = `${root}.update`
  }

  /** Null when there is nothing newer; also, without a request, when there is no feed or this is a git checkout. */
  async check(): Promise<UpdateInfo | null> {
    const config = join(this.#root, 'update-feed.json')
    if (!existsSync(config) || existsSync(join(this.#root, '.git'))) return null
    const { url, publicKey } = JSON.parse(readFileSync(config, 'utf8'))
    const feed = await get(url, AbortSignal.timeout(CHECK_TIMEOUT_MS))
    const { release, signature } = (await feed.json()) as { release: string; signature: string }
    if (!verify(null, Buffer.from(release), publicKey, Buffer.from(signature, 'base64')))
      throw new Error('The update feed has a wrong signature.')
    const info: UpdateInfo = JSON.parse(release)
    if (compareVersions(info.version, this.#version) <= 0) return null
    return { ...info, file: { ...info.file, url: new URL(info.file.url, url).href } }
  }

  /** Downloads, checks and unpacks the update beside the application. A failure leaves nothing behind. */
  async download(
    { version, file }: UpdateInfo,
    signal: AbortSignal,
    onProgress: (transferred: number, total: number) => void,
  ): Promise<void> {
    const archive = `${this.#staged}.tar.gz`
    const hash = createHash('sha256')
    async function* counted(body: AsyncIterable<Uint8Array>) {
      let transferred = 0
      for await (const chunk of body) {
        transferred += chunk.length
        if (transferred > file.size) throw new Error('The update is larger than announced.')
        hash.update(chunk)
        onProgress(transferred, file.size)
        yield chunk
      }
    }
    try {
      await pipeline(counted((await get(file.url, signal)).body!), createWriteStream(archive), { signal })
      if (hash.digest('hex') !== file.sha256) throw new Error('The update is damaged: its hash is wrong.')
      await this.#unpack(archive, version)
    } catch (error) {
      await rm(this.#staged, { recursive: true, force: true })
      throw error
    } finally {
      await rm(archive, { force: true })
    }
  }

  /** Swaps the downloaded folder in; the earlier one stays beside it as ".previous". Call it as the process exits. */
  install(): void {
    const previous = `${this.#root}.previous`
    rmSync(previous, { recursive: true, force: true })
    renameSync(this.#root, previous)
    try {
      renameSync(this.#staged, this.#root)
    } catch (error) {
      renameSync(previous, this.#root)
      throw error
    }
  }

  relaunch(args: string[]): void {
    spawn(process.execPath, args, { cwd: this.#root, detached: true, stdio: 'ignore' }).unref()
  }

  async #unpack(archive: string, version: string): Promise<void> {
    const { extract } = await import('tar')
    await rm(this.#staged, { recursive: true, force: true })
    await mkdir(this.#staged)
    // reported at the end: a rejection would come while entries are still being written
    const problems: string[] = []
    await extract({
      file: archive,
      cwd: this.#staged,
      preserveOwner: false,
      onwarn: (_, message) => problems.push(message),
    })
    if (problems.length) throw new Error(`The update could not be unpacked: ${problems[0]}`)
    const unpacked = JSON.parse(await readFile(join(this.#staged, 'package.json'), 'utf8')).version
    if (unpacked !== version) throw new Error(`The update holds version ${unpacked}, not ${version}.`)
    const missing = NEEDED_TO_START.find(
      path => existsSync(join(this.#root, path)) && !existsSync(join(this.#staged, path)),
    )
    if (missing) throw new Error(`The update is incomplete: it has no ${missing}.`)
  }
}

async function get(address: string, signal: AbortSignal): Promise<Response> {
  const { protocol, hostname } = new URL(address)
  if (protocol !== 'https:' && hostname !== '127.0.0.1') throw new Error('Updates come over https only.')
  const response = await fetch(address, { headers: { 'Accept-Encoding': 'identity' }, signal }).catch(
    error => {
      throw error instanceof TypeError ? new Error(`network error: ${hostname} can't be reached`) : error
    },
  )
  if (!response.ok) throw new Error(`The update server answered ${response.status}.`)
  return response
}
