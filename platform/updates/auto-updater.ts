import { spawn } from 'node:child_process'
import { createHash, verify } from 'node:crypto'
import {
  accessSync,
  constants,
  createWriteStream,
  existsSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
} from 'node:fs'
import { mkdir, readdir, readFile, rm, rmdir, writeFile } from 'node:fs/promises'
import { join, relative } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { compareVersions, type ReleaseNotes } from '../../common/updates.ts'
import { finishInstall, isOwnFile, updateFolder } from './finish-install.ts'

const CHECK_TIMEOUT_MS = 30_000
/** An update that drops one of these would leave an application that neither starts nor updates again. */
const NEEDED_TO_START = ['scripts/run.mjs', 'main/index.ts', 'dist/main', 'dist/pages', 'node_modules']

export interface UpdateInfo {
  version: string
  releaseNotes?: ReleaseNotes
  /** A gzipped tar archive of the whole application folder; `url` may be relative to the feed. */
  file: { url: string; size: number; sha256: string }
}

/** Trying again wouldn't help. */
export class NotInstallableError extends Error {}

/**
 * Brings a newer version into the application's folder. "update-feed.json" in that folder holds the feed's `url` and an
 * Ed25519 `publicKey` (PEM). The feed is `{ release, signature }`: an `UpdateInfo` as JSON text, and its signature in
 * base64. Until `install`, everything stays below ".update" in that folder.
 */
export class AutoUpdater {
  readonly #root: string
  readonly #version: string
  /** Its own, because two profiles may run from one folder. */
  readonly #staged: string

  constructor(root: string, version: string) {
    this.#root = root
    this.#version = version
    this.#staged = join(updateFolder(root), String(process.pid))
  }

  /** Null when there is nothing newer; also, without a request, when there is no feed or this is a git checkout. */
  async check(): Promise<UpdateInfo | null> {
    const config = join(this.#root, 'update-feed.json')
    if (!existsSync(config) || existsSync(join(this.#root, '.git'))) return null
    await this.#removeLeftovers()
    const { url, publicKey } = JSON.parse(readFileSync(config, 'utf8'))
    const feed = await get(url, AbortSignal.timeout(CHECK_TIMEOUT_MS))
    const { release, signature } = (await feed.json()) as { release: string; signature: string }
    if (!verify(null, Buffer.from(release), publicKey, Buffer.from(signature, 'base64')))
      throw new Error('The update feed has a wrong signature.')
    const info: UpdateInfo = JSON.parse(release)
    if (compareVersions(info.version, this.#version) <= 0) return null
    return { ...info, file: { ...info.file, url: new URL(info.file.url, url).href } }
  }

  /** Downloads, checks and unpacks the update below the application's folder. A failure leaves nothing behind. */
  async download(
    { version, file }: UpdateInfo,
    signal: AbortSignal,
    onProgress: (transferred: number, total: number) => void,
  ): Promise<void> {
    requireWritable(this.#root)
    const archive = join(this.#staged, 'update.tar.gz')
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
      await rm(this.#staged, { recursive: true, force: true })
      await mkdir(this.#staged, { recursive: true })
      const response = await get(file.url, signal)
      const saved = pipeline(counted(response.body!), createWriteStream(archive), { signal })
      // the connection may end at any time after the answer has begun
      await saved.catch(error => throwNetworkError(error, file.url))
      if (hash.digest('hex') !== file.sha256) throw new Error('The update is damaged: its hash is wrong.')
      await this.#unpack(archive, version)
      await rm(archive)
    } catch (error) {
      await rm(this.#staged, { recursive: true, force: true })
      await rmdir(updateFolder(this.#root)).catch(() => {})
      throw error
    }
  }

  /** Puts the downloaded version in place. Call it as the process exits: until then, modules are still loaded. */
  install(): void {
    finishInstall(this.#root)
    renameSync(this.#staged, join(updateFolder(this.#root), 'installing'))
    finishInstall(this.#root)
  }

  /** Ends a download as the process exits. */
  discard(): void {
    rmSync(this.#staged, { recursive: true, force: true })
  }

  relaunch(args: string[]): void {
    const starter = join(this.#root, 'scripts', 'run.mjs')
    spawn(process.execPath, [starter, 'start', ...args], { detached: true, stdio: 'ignore' }).unref()
  }

  /** What killed processes had downloaded. */
  async #removeLeftovers(): Promise<void> {
    const folder = updateFolder(this.#root)
    for (const name of await readdir(folder).catch(() => [])) {
      if (name !== 'installing' && !isRunning(Number(name)))
        await rm(join(folder, name), { recursive: true, force: true })
    }
  }

  async #unpack(archive: string, version: string): Promise<void> {
    const { extract } = await import('tar')
    const folder = join(this.#staged, 'files')
    await mkdir(folder)
    // reported at the end: a rejection would come while entries are still being written
    const problems: string[] = []
    await extract({
      file: archive,
      cwd: folder,
      preserveOwner: false,
      onwarn: (_, message) => problems.push(message),
    })
    if (problems.length) throw new Error(`The update could not be unpacked: ${problems[0]}`)
    const unpacked = JSON.parse(await readFile(join(folder, 'package.json'), 'utf8')).version
    if (unpacked !== version) throw new Error(`The update holds version ${unpacked}, not ${version}.`)
    const missing = NEEDED_TO_START.find(
      path => existsSync(join(this.#root, path)) && !existsSync(join(folder, path)),
    )
    if (missing) throw new Error(`The update is incomplete: it has no ${missing}.`)

    const own: string[] = []
    for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
      const path = relative(folder, join(entry.parentPath, entry.name))
      if (entry.isDirectory()) this.#requireReplaceable(join(this.#root, path))
      else if (isOwnFile(path)) own.push(path)
    }
    await writeFile(join(this.#staged, 'own-files.json'), JSON.stringify(own))
  }

  /** Once it has begun, an installation must not fail halfway. */
  #requireReplaceable(folder: string): void {
    if (!existsSync(folder)) return
    requireWritable(folder)
    if (statSync(folder).dev !== statSync(this.#root).dev)
      throw new NotInstallableError(`The update can't be installed: ${folder} lies on another disk.`)
  }
}

function requireWritable(folder: string): void {
  try {
    accessSync(folder, constants.W_OK)
  } catch {
    throw new NotInstallableError(`The update can't be installed: you may not change ${folder}.`)
  }
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}

async function get(address: string, signal: AbortSignal): Promise<Response> {
  const { protocol, hostname } = new URL(address)
  if (protocol !== 'https:' && hostname !== '127.0.0.1') throw new Error('Updates come over https only.')
  const response = await fetch(address, { headers: { 'Accept-Encoding': 'identity' }, signal }).catch(error =>
    throwNetworkError(error, address),
  )
  if (!response.ok) throw new Error(`The update server answered ${response.status}.`)
  return response
}

function throwNetworkError(error: unknown, address: string): never {
  throw error instanceof TypeError
    ? new Error(`network error: ${new URL(address).hostname} can't be reached`)
    : error
}
