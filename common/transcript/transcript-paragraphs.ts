interface SpokenLine {
  speaker_id: number
  text: string
  start: number
  end?: number
}

const PAUSE_MS = 1000
/** From here on a paragraph ends with the next sentence. */
const LONG_PARAGRAPH = 250
const LONGEST_PARAGRAPH = 800

const SENTENCE_END = /[.!?。！？][)\]}"'“”‘’」』】]?\s*$/

/** Lines that one person says in one breath belong together, up to a length that is easy to read. */
export function groupTranscriptParagraphs<Line extends SpokenLine>(lines: readonly Line[]): Line[][] {
  const paragraphs: Line[][] = []
  let length = 0
  let previous: Line | undefined
  for (const line of lines) {
    if (!previous || startsParagraph(line, previous, length)) {
      paragraphs.push([])
      length = 0
    }
    paragraphs.at(-1)?.push(line)
    length += line.text.length
    previous = line
  }
  return paragraphs
}

function startsParagraph(line: SpokenLine, previous: SpokenLine, length: number): boolean {
  return (
    line.speaker_id !== previous.speaker_id ||
    Math.round((line.start - (previous.end ?? previous.start)) * 1000) > PAUSE_MS ||
    (length >= LONG_PARAGRAPH && SENTENCE_END.test(previous.text)) ||
    length + line.text.length > LONGEST_PARAGRAPH
  )
}
