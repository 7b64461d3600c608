/*
 * Turns text into hexadecimal digests, hashing its UTF-8 bytes.
 */
import { hash } from 'node:crypto'

export function sha256Hex(text: string): string {
  return hash('sha256', text)
}

export function sha1Hex(text: string): string {
  return hash('sha1', text)
}
