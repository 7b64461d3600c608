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

/** For whole groups of five bytes, each of which gives eight characters. */
export function crockfordEncode(bytes: Uint8Array): string {
  const value = BigInt(`0x${Buffer.from(bytes).toString('hex')}`)
  const digits = value.toString(32).padStart((bytes.length / 5) * 8, '0')
  return Array.from(digits, digit => CROCKFORD_ALPHABET[Number.parseInt(digit, 32)]).join('')
}

export function crockfordDecode(text: string): Uint8Array {
  let value = 0n
  for (const character of text) {
    const digit = CROCKFORD_ALPHABET.indexOf(character)
    if (digit < 0) throw new Error('e2ee: invalid Crockford base32 character')
    value = value * 32n + BigInt(digit)
  }
  return Buffer.from(value.toString(16).padStart((text.length / 8) * 10, '0'), 'hex')
}
