/*
 * Derives a title, a file ending, a MIME type and a failure reason from plain strings, without
 * touching the disk. The Windows path rules apply on every platform, since they accept both kinds
 * of slash.
 */
import { win32 } from 'node:path'

const MIME_TYPES = new Map([
  ['mp3', 'audio/mpeg'],
  ['m4a', 'audio/mp4'],
  ['wav', 'audio/wav'],
  ['ogg', 'audio/ogg'],
  ['webm', 'audio/webm'],
  ['aac', 'audio/aac'],
  ['flac', 'audio/flac'],
  ['mp4', 'video/mp4'],
  ['mov', 'video/quicktime'],
  ['m4v', 'video/mp4'],
])

/**
 * The last two can be picked but have no entry above, so `importMimeType` answers with the general
 * binary type.
 */
export const MEDIA_EXTENSIONS = [...MIME_TYPES.keys(), 'mkv', 'avi']

export function importMimeType(extension: string): string {
  return MIME_TYPES.get(extension) ?? 'application/octet-stream'
}

/** Safe for an address and for usage counts: it tells nothing of the file's name. */
export function importExtensionLabel(path: string, fallback = 'none'): string {
  const extension = win32.extname(path).replace(/[^a-z0-9]/gi, '')
  return extension.slice(0, 5).toLowerCase() || fallback
}

export function importTitleFromPath(path: string, fallback = 'Imported meeting'): string {
  return win32.parse(path).name.trim() || fallback
}

export function importFailureReason(message: string): 'no_audio' | 'signed_out' | 'transcribe' {
  // Tested first, so a message with both codes counts as no audio.
  if (/\(422\)|no_audio/i.test(message)) return 'no_audio'
  return message.includes('(401)') ? 'signed_out' : 'transcribe'
}
