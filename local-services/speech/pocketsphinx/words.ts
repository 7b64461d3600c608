/** What the decoder took a piece of sound for: a word, a pause or a noise. */
export interface Segment {
  text: string
  startMs: number
  endMs: number
  confidence: number
}

export interface SpokenWord extends Segment {
  /** Silence after it. */
  pauseMs: number
}

const SILENCE = ['<s>', '<sil>', '</s>']

export function wordsOf(segments: readonly Segment[]): SpokenWord[] {
  const words: SpokenWord[] = []
  for (const segment of segments) {
    const last = words.at(-1)
    if (SILENCE.includes(segment.text)) {
      if (last) last.pauseMs += segment.endMs - segment.startMs
    } else if (/^[a-z]/.test(segment.text)) {
      // "read(2)" is the second way to say it
      words.push({ ...segment, text: segment.text.replace(/\(\d+\)$/, ''), pauseMs: 0 })
    }
  }
  return words
}
