/*
 * Reads the file ending from the address of a media object, and for an encrypted object the ending
 * beneath the one that encryption added.
 */
import { ENCRYPTED_MEDIA_EXT } from '../accounts/sealing/media-stream.ts'

const withoutQuery = (url: string) => url.split('?', 1)[0] ?? url

/**
 * "audio.M4A?x=1" gives "m4a". A text without a dot comes back whole, in lower case.
 */
export function urlExtension(text: string): string {
  return withoutQuery(text).split('.').at(-1)?.toLowerCase() ?? ''
}

export function isEncryptedMediaUrl(url: string): boolean {
  return (URL.parse(url)?.pathname ?? withoutQuery(url)).endsWith(ENCRYPTED_MEDIA_EXT)
}

/** "m4a" for "audio.m4a.tve". */
function innerMediaExtension(url: string): string {
  const path = withoutQuery(url)
  const inner = path.endsWith(ENCRYPTED_MEDIA_EXT) ? path.slice(0, -ENCRYPTED_MEDIA_EXT.length) : ''
  return inner.includes('.') ? urlExtension(inner) : ''
}

/** What the object says it is, encrypted or not. */
export function claimedExtension(url: string): string {
  return isEncryptedMediaUrl(url) ? innerMediaExtension(url) : urlExtension(url)
}

export function encryptedMediaName(name: string): string {
  return name + ENCRYPTED_MEDIA_EXT
}
