const strictUtf8 = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true })

export function utf8Encode(text: string): Uint8Array {
  return Buffer.from(text, 'utf8')
}

export function utf8Decode(bytes: Uint8Array): string {
  return strictUtf8.decode(bytes)
}

export function base64UrlEncode(bytes: Uint8Array): string {
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64url')
}

/**
 * Takes only text that the encoder would write: no "=", no white space, no impossible length, no stray bits at
 * the end. So a sealed value that differs in any character from the stored one is refused.
 */
export function base64UrlDecode(text: string): Uint8Array {
  const bytes = Buffer.from(text, 'base64url')
  if (bytes.toString('base64url') !== text) throw new Error('e2ee: invalid base64url')
  return bytes
}

/** No I, L, O and U, which people mistake for other characters. */
export const CROCKFORD_ALPHABET = '0123456789ABCDEFGHJKMNPQRSTVWXYZ'

export function crockfordEncode(bytes: Uint8Array): string {
  let text = ''
  let value = 0
  let bits = 0
  for (const byte of bytes) {
    value = (value << 8) | byte
    bits += 8
    while (bits >= 5) {
      bits -= 5
      text += CROCKFORD_ALPHABET[(value >> bits) & 31]
    }
    value &= 31
  }
  return bits > 0 ? text + CROCKFORD_ALPHABET[(value << (5 - bits)) & 31] : text
}

export function crockfordDecode(text: string): Uint8Array {
  const bytes: number[] = []
  let value = 0
  let bits = 0
  for (const character of text) {
    const digit = CROCKFORD_ALPHABET.indexOf(character)
    if (digit < 0) throw new Error('e2ee: invalid Crockford base32 character')
    value = ((value << 5) | digit) & 0xfff
    bits += 5
    if (bits >= 8) {
      bits -= 8
      bytes.push((value >> bits) & 255)
    }
  }
  return Uint8Array.from(bytes)
}
