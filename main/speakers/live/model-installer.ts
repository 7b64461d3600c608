/*
 * The installer fetches the model into a folder beside the final one, checks it there, and moves
 * it into place as the last step. Depending on the manifest the downloads are the model files
 * themselves or one archive that still has to be unpacked. Callers use ready for a quick look at
 * the disk and ensure to download what is missing; ensure reports a failed download as false and
 * keeps the reason in the state and the log.
 */
import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { cp, mkdir, readdir, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { promisify } from 'node:util'
import { messageOf } from '../../../common/values.ts'
import { SingleFlight } from '../../basics/single-flight.ts'
import { type Download, downloadChecked } from '../models/download.ts'
import type { EngineKind } from './engine-kind.ts'

const UNPACKER = '/usr/bin/aa'
const UNPACK_TIMEOUT_MS = 120_000
/**
 * The pauses grow by 250 ms up to 2 s: 7 s over the first seven attempts and 26 s over the other
 * thirteen, about 33 s in all.
 */
const RENAME_ATTEMPTS = 20

interface SpeakerModelManifest {
  version: string
  /** What the installed folder holds. */
  files: string[]
  /** The files themselves, or one archive of them. */
  downloads: Download[]
  /**
   * When true, the first download is unpacked and any others are ignored.
   */
  isArchive: boolean
}

/** No model is published yet. Until addresses and digests stand here, both forms are unavailable. */
const UNPUBLISHED = { url: '', sha256: '' }

/**
 * Any kind other than onnx, null included, gets the archive form.
 */
export function manifestFor(kind: EngineKind | null): SpeakerModelManifest {
  if (kind === 'onnx') {
    const downloads = [
      { ...UNPUBLISHED, name: 'model.onnx', bytes: 303_466 },
      { ...UNPUBLISHED, name: 'model.onnx_data', bytes: 398_184_448 },
    ]
    return {
      version: 'speakers-onnx-ultra-1',
      files: downloads.map(({ name }) => name),
      downloads,
      isArchive: false,
    }
  }
  return {
    version: 'speakers-ultra-1',
    files: ['SpeakerModel_ultra.mlmodelc', 'learnable_sil_emb.bin'],
    downloads: [{ ...UNPUBLISHED, name: 'speakers-ultra-1.aar', bytes: 154_637_391 }],
    isArchive: true,
  }
}

/** Downloads the live engine's model when first needed. Its folder appears only once every file is checked. */
export class SpeakerModelInstaller {
  /**
   * Follows the last check or download; it stays missing until one of them has run.
   */
  state: 'missing' | 'downloading' | 'ready' | 'failed' | 'unavailable' = 'missing'
  /**
   * The version is part of the path, so a new version is installed beside the old one instead of
   * over it.
   */
  readonly dir: string
  readonly #manifest: SpeakerModelManifest
  readonly #job = new SingleFlight<boolean>()

  constructor(userData: string, manifest: SpeakerModelManifest) {
    this.dir = join(userData, 'speaker-model', manifest.version)
    this.#manifest = manifest
  }

  /**
   * Looks for the names of the files and not at their contents, which were checked during the
   * download.
   */
  ready(): boolean {
    if (!this.#holdsModel(this.dir)) return false
    this.state = 'ready'
    return true
  }

  async ensure(): Promise<boolean> {
    if (this.ready()) return true
    const { downloads, isArchive } = this.#manifest
    // Every download needs an address, and the archive form also needs the system's unpacker;
    // otherwise nothing is started.
    if (downloads.every(({ url }) => url) && (!isArchive || existsSync(UNPACKER))) {
      // Calls that come while a download runs share it and its result.
      return this.#job.run('', () => this.#download())
    }
    this.state = 'unavailable'
    return false
  }

  #holdsModel(folder: string): boolean {
    return this.#manifest.files.every(name => existsSync(join(folder, name)))
  }

  async #download(): Promise<boolean> {
    const { version, downloads, isArchive } = this.#manifest
    const began = Date.now()
    // For the two onnx files, 398,487,914 bytes are logged as 398 MB.
    const megabytes = Math.round(downloads.reduce((sum, { bytes }) => sum + bytes, 0) / 1e6)
    this.state = 'downloading'
    console.log(`[LiveSpeakers] model download started (${version}, ${megabytes} MB)`)
    try {
      const folder = await (isArchive ? this.#fetchArchive() : this.#fetchFiles())
      // An incomplete folder may stand here from before, and a rename can't replace a folder that
      // has files in it.
      await rm(this.dir, { recursive: true, force: true })
      await moveFolderWithRetries(folder, this.dir)
      // Removes the archive, which is no longer needed; when single files were fetched there is
      // none, and force accepts that.
      await rm(`${this.dir}.part`, { force: true })
      console.log(
        `[LiveSpeakers] model ready (${version}, download + check${isArchive ? ' + unpack' : ''} ${Date.now() - began} ms)`,
      )
      return this.ready()
    } catch (error) {
      // A failure isn't final: the next call of ensure tries again.
      this.state = 'failed'
      console.warn(`[LiveSpeakers] model download failed: ${messageOf(error)}`)
      return false
    }
  }

  async #fetchFiles(): Promise<string> {
    const folder = `${this.dir}.parts`
    // The folder isn't emptied first, because files left by a broken download can be resumed.
    await mkdir(folder, { recursive: true })
    for (const download of this.#manifest.downloads)
      await downloadChecked(download, join(folder, download.name))
    return folder
  }

  async #fetchArchive(): Promise<string> {
    const [archive, folder] = [`${this.dir}.part`, `${this.dir}.unpack`]
    // Remains of an interrupted unpacking must not mix with the new files. The archive itself is
    // kept, so its download can go on.
    await rm(folder, { recursive: true, force: true })
    await mkdir(folder, { recursive: true })
    await downloadChecked(this.#manifest.downloads[0]!, archive)
    await promisify(execFile)(UNPACKER, ['extract', '-i', archive, '-d', folder], {
      timeout: UNPACK_TIMEOUT_MS,
    })
    // Checked before the move, so an incomplete archive never reaches the final folder.
    if (!this.#holdsModel(folder)) throw new Error('archive is missing model files')
    return folder
  }
}

/** A virus scanner may hold a new folder open for a good while. */
async function moveFolderWithRetries(source: string, target: string): Promise<void> {
  for (let attempt = 1; attempt <= RENAME_ATTEMPTS; attempt++) {
    if (await renameUnlessHeld(source, target)) return
    await sleep(Math.min(250 * attempt, 2000))
  }
  console.warn('[LiveSpeakers] model folder is held by another program; moving its files one by one')
  await mkdir(target, { recursive: true })
  // A program that holds the folder may still let single entries go; those it doesn't are copied
  // instead.
  for (const name of await readdir(source)) {
    const [from, to] = [join(source, name), join(target, name)]
    if (!(await renameUnlessHeld(from, to))) await cp(from, to, { recursive: true })
  }
  // The target is complete by now, so leftovers that can't be deleted are no reason to fail.
  await rm(source, { recursive: true, force: true }).catch(() => {})
}

/**
 * Returns false for the errors that a held file causes, which are worth another try; others, such
 * as a full disk, are thrown.
 */
async function renameUnlessHeld(source: string, target: string): Promise<boolean> {
  try {
    await rename(source, target)
    return true
  } catch (error) {
    if (['EPERM', 'EACCES', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? '')) return false
    throw error
  }
}
