export interface NumberedLine {
  n: number
  stamp: string
  sec: number
  /** The line with those that continue it. */
  raw: string
}

const LINE_START = /^\[(\d{1,6})\] \[(\d{1,3}(?::\d{2}){1,2})\] /

/** Reads lines of the form "[12] [03:45] …"; what stands before the first is the header. */
export function parseNumberedTranscript(text: string): { header: string; lines: NumberedLine[] } {
  const header: string[] = []
  const lines: NumberedLine[] = []
  for (const raw of text.split('\n')) {
    const [, n, stamp] = LINE_START.exec(raw) ?? []
    const last = lines.at(-1)
    if (n && stamp) lines.push({ n: Number(n), stamp, sec: clockSeconds(stamp), raw })
    else if (last) last.raw += `\n${raw}`
    else header.push(raw)
  }
  return { header: header.join('\n'), lines }
}

export function clockSeconds(clock: string): number {
  return clock.split(':').reduce((seconds, part) => seconds * 60 + Number(part), 0)
}
