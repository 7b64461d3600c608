import { createReadStream } from 'node:fs'
import { open, readdir, rename, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { MediaKind } from '../../../common/key-labels.ts'
import {
  decryptMediaStream,
  encryptMediaStream,
  freeBytes,
  type MediaReference,
} from '../../accounts/sealing/media-stream.ts'
import { removeLeftovers, temporaryName, writeWhole } from '../../basics/atomic-file.ts'
import { AUDIO_EXTENSIONS } from '../../library/media-format.ts'
import { claimedExtension, isEncryptedMediaUrl } from '../../library/media-url.ts'
import type { BlobClient } from '../blobs/blob-client.ts'
import { mediaExtension } from './transfer-rules.ts'

// Recordings are streamed a frame at a time in both directions, for meetings and for shares alike.

const READ_BYTES = 1024 * 1024
const FILE_NAMES = { audio: 'audio', video: 'screen' } as const

interface Transfer {
  blobs: BlobClient
  reference: MediaReference
  signal?: AbortSignal
}

/** Returns the object's URL. */
export async function uploadEncryptedFile(
  { blobs, reference, signal }: Transfer,
  upload: { key: Uint8Array; file: string; pathname: string; accessToken: string },
): Promise<string> {
  const { key, file, pathname, accessToken } = upload
  if ((await stat(file)).size === 0) throw new Error('empty file')
  const body = encryptMediaStream(key, reference, readLazily(file))
  return blobs.upload({ tokenRoute: '/api/share/upload', accessToken, pathname, body, signal })
}

/** Opens the file only once the upload was granted. */
async function* readLazily(file: string): AsyncGenerator<Uint8Array> {
  yield* createReadStream(file, { highWaterMark: READ_BYTES })
}

export function plainMedia(
  blobs: BlobClient,
  url: string,
  key: Uint8Array | null,
  reference: MediaReference,
  signal?: AbortSignal,
): AsyncIterable<Uint8Array> {
  if (!isEncryptedMediaUrl(url)) return blobs.download(url, signal)
  if (!key) throw new Error('no content key locally')
  return decryptMediaStream(key, reference, blobs.download(url, signal))
}

export interface Download {
  url: string
  key: Uint8Array | null
  folder: string
  audioFallback?: string
  /** A smaller result is thrown away. */
  minBytes?: number
}

/**
 * Puts the object into a meeting's folder, whole or not at all, and never in place of a recording that is as
 * large. Returns whether it did.
 */
export async function downloadMedia(
  { blobs, reference, signal }: Transfer,
  { url, key, folder, audioFallback, minBytes = 0 }: Download,
): Promise<boolean> {
  const { kind } = reference
  const target = join(
    folder,
    `${FILE_NAMES[kind]}.${mediaExtension(claimedExtension(url), kind, audioFallback)}`,
  )
  const source = plainMedia(blobs, url, key, reference, signal)
  await removeLeftovers(folder)
  const temporary = temporaryName(join(folder, `.${FILE_NAMES[kind]}.dl`))
  try {
    const size = await writeStream(temporary, source, isEncryptedMediaUrl(url))
    const siblings = await siblingMediaFiles(folder, kind)
    if (size < minBytes || siblings.some(sibling => sibling.size >= size)) return false
    await rename(temporary, target)
    // compared by file, not by name: "AUDIO.mp3" is the new file where names ignore case
    const { ino } = await stat(target)
    for (const { path } of siblings) if ((await stat(path)).ino !== ino) await rm(path)
    return true
  } finally {
    await rm(temporary, { force: true })
  }
}

/** `ownsChunks`: nobody else holds them, so their memory is given back at once. */
async function writeStream(
  path: string,
  source: AsyncIterable<Uint8Array>,
  ownsChunks: boolean,
): Promise<number> {
  await using file = await open(path, 'wx')
  let size = 0
  for await (const chunk of source) {
    await writeWhole(file, chunk, size)
    size += chunk.length
    if (ownsChunks) freeBytes(chunk)
  }
  await file.sync()
  return size
}

async function siblingMediaFiles(
  folder: string,
  kind: MediaKind,
): Promise<Array<{ path: string; size: number }>> {
  const pattern = new RegExp(`^${FILE_NAMES[kind]}\\.(${AUDIO_EXTENSIONS.join('|')}|opus)$`, 'i')
  const paths = (await readdir(folder)).filter(name => pattern.test(name)).map(name => join(folder, name))
  return Promise.all(paths.map(async path => ({ path, size: (await stat(path)).size })))
}
