const FNV_PRIME = 16_777_619

/** Two 32-bit FNV-1a lanes over UTF-16 code units. Keys made of it are synchronised: it must never change. */
export function hash64(text: string): string {
  let a = 0x811c9dc5
  let b = 0x5ad1e806
  for (let index = 0; index < text.length; index++) {
    const unit = text.charCodeAt(index)
    a = Math.imul(a ^ unit, FNV_PRIME)
    b = Math.imul(b ^ (unit + 0x9e37), FNV_PRIME)
  }
  return hex(a) + hex(b)
}

function hex(lane: number): string {
  return (lane >>> 0).toString(16).padStart(8, '0')
}
