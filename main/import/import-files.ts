export const MEDIA_EXTENSIONS = [
  'mp3',
  'm4a',
  'wav',
  'ogg',
  'webm',
  'mp4',
  'mov',
  'aac',
  'flac',
  'mkv',
  'avi',
  'm4v',
]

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

export function importMimeType(extension: string): string {
  return MIME_TYPES.get(extension) ?? 'application/octet-stream'
}

/** Safe for an address and for usage counts: it tells nothing of the file's name. */
export function importExtensionLabel(path: string, fallback = 'none'): string {
  return (
    nameParts(path)
      .extension.toLowerCase()
      .replace(/[^a-z0-9]/g, '')
      .slice(0, 5) || fallback
  )
}

export function importTitleFromPath(path: string, fallback = 'Imported meeting'): string {
  return nameParts(path).base.trim() || fallback
}

export function importFailureReason(message: string): 'no_audio' | 'signed_out' | 'transcribe' {
  if (/\(422\)|no_audio/i.test(message)) return 'no_audio'
  return message.includes('(401)') ? 'signed_out' : 'transcribe'
}

function nameParts(path: string): { base: string; extension: string } {
  const name = path.split(/[\\/]/).at(-1) ?? ''
  const dot = name.lastIndexOf('.')
  return dot > 0
    ? { base: name.slice(0, dot), extension: name.slice(dot + 1) }
    : { base: name, extension: '' }
}
