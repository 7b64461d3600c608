/*
 * Turns raw screen pixels into a PNG data URL: rows are regrouped as RGB, compressed and wrapped
 * in three chunks.
 */
import { crc32, deflateSync } from 'node:zlib'

const SIGNATURE = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a])
const EIGHT_BIT_RGB = [8, 2, 0, 0, 0]

/** `pixels` holds blue, green, red and one unused byte for each. */
export function pngDataUrl(pixels: Buffer, width: number, height: number): string {
  // each row begins with its filter, which is none
  const rows = Buffer.alloc(height * (1 + width * 3))
  for (let i = 0; i < width * height; i++) {
    // Reading little-endian and writing big-endian turns blue, green, red into red, green, blue.
    // With width 2, pixel 2 lands at 6 + 1 + 1 = 8, just after the second row's filter byte.
    rows.writeUIntBE(pixels.readUIntLE(i * 4, 3), i * 3 + Math.floor(i / width) + 1, 3)
  }
  const header = Buffer.concat([uint32(width), uint32(height), Buffer.from(EIGHT_BIT_RGB)])
  const chunks = [chunk('IHDR', header), chunk('IDAT', deflateSync(rows)), chunk('IEND', Buffer.alloc(0))]
  return `data:image/png;base64,${Buffer.concat([SIGNATURE, ...chunks]).toString('base64')}`
}

function chunk(type: string, data: Buffer): Buffer {
  const body = Buffer.concat([Buffer.from(type), data])
  // The length counts the data alone, while the checksum covers type and data.
  return Buffer.concat([uint32(data.length), body, uint32(crc32(body))])
}

function uint32(value: number): Buffer {
  const bytes = Buffer.alloc(4)
  bytes.writeUInt32BE(value)
  return bytes
}
