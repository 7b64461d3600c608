import { createReadStream } from 'node:fs'
import { realpath, stat } from 'node:fs/promises'
import { basename, extname, resolve } from 'node:path'
import type { LocalAnswer } from '../../platform/browser/page-server.ts'
import { isInside } from '../basics/inside.ts'
import { importMimeType } from '../import/import-files.ts'
import { isMediaFileName } from '../library/meeting-folder.ts'

interface LocalMediaAccess {
  /** The folders whose recordings may be played, asked anew for every file. */
  folders: (file: string) => Promise<string[]>
  /** A file the user just picked for import may be read whatever its name. */
  isPickedImportFile: (path: string) => boolean
}

/** What is imported under no type of its own, and played all the same. */
const contentTypes: Record<string, string> = { '.mkv': 'video/x-matroska', '.avi': 'video/x-msvideo' }

export function mediaContentType(path: string): string {
  const extension = extname(path).toLowerCase()
  if (extension === '.webm')
    return basename(path).toLowerCase().startsWith('screen') ? 'video/webm' : 'audio/webm'
  return contentTypes[extension] ?? importMimeType(extension.slice(1))
}

/** Serves recordings of the library and picked import files to the pages, and nothing else. */
export async function serveLocalMedia(
  encodedPath: string,
  range: string | undefined,
  access: LocalMediaAccess,
): Promise<LocalAnswer> {
  const path = await realFile(encodedPath)
  if (!path) return refusal(404, 'Not found')
  // the real path decides: a link inside a meeting folder may point anywhere
  const isRecording = isMediaFileName(path) && (await isInside(path, await access.folders(path)))
  if (!isRecording && !access.isPickedImportFile(path)) return refusal(403, 'Forbidden')
  const stats = await stat(path).catch(() => null)
  if (!stats?.isFile()) return refusal(404, 'Not found')

  const headers = { 'Content-Type': mediaContentType(path), 'Accept-Ranges': 'bytes' }
  if (range === undefined) {
    return {
      status: 200,
      headers: { ...headers, 'Content-Length': stats.size },
      body: createReadStream(path),
    }
  }
  const { start, end } = parseRange(range, stats.size)
  if (start > end || start >= stats.size) {
    return refusal(416, 'Range Not Satisfiable', { 'Content-Range': `bytes */${stats.size}` })
  }
  return {
    status: 206,
    headers: {
      ...headers,
      'Content-Length': end - start + 1,
      'Content-Range': `bytes ${start}-${end}/${stats.size}`,
    },
    body: createReadStream(path, { start, end }),
  }
}

/** One range in bytes; a header of any other form means the whole file. */
function parseRange(header: string, size: number): { start: number; end: number } {
  const last = size - 1
  const [, first = '', final = ''] = /^bytes=(\d*)-(\d*)$/.exec(header.trim()) ?? []
  if (!first && !final) return { start: 0, end: last }
  if (!first) return { start: Math.max(0, size - Number(final)), end: last }
  const start = Number(first)
  return { start: Number.isFinite(start) ? start : 0, end: final ? Math.min(Number(final), last) : last }
}

async function realFile(encodedPath: string): Promise<string | null> {
  try {
    const path = decodeURIComponent(encodedPath)
    return await realpath(resolve(/^\/[A-Za-z]:\//.test(path) ? path.slice(1) : path))
  } catch {
    return null
  }
}

function refusal(status: number, body: string, headers: Record<string, string> = {}): LocalAnswer {
  return { status, headers: { 'Content-Type': 'text/plain', ...headers }, body }
}
