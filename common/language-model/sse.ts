/** The payloads of the complete "data:" lines, and the unfinished line to keep for the next chunk. */
export function splitSseLines(buffer: string): { payloads: string[]; rest: string } {
  const lines = buffer.split(/\r?\n/)
  const rest = lines.pop() ?? ''
  return {
    payloads: lines
      .map(line => line.trim())
      .filter(line => line.startsWith('data:'))
      .map(line => line.slice(5).trimStart()),
    rest,
  }
}
