/** An answer may end with the line "<<RESEARCH: question>>" to offer a research task. Users never see it. */

const MARKER_START = '<<RESEARCH:'
const markerLine = /^[\s`*]*<<\s*RESEARCH\s*:?(.*)>>[\s`*]*$/i
const MAX_QUESTION_LENGTH = 500

export function takeResearchMarker(answer: string): { text: string; question: string | null } {
  const lines = answer.split('\n')
  const kept = lines.filter(line => !markerLine.test(line))
  const question = lines.map(line => markerLine.exec(line)?.[1]?.trim()).findLast(Boolean)
  return {
    text: kept.length < lines.length ? kept.join('\n').trimEnd() : answer,
    question: question?.slice(0, MAX_QUESTION_LENGTH) ?? null,
  }
}

function mayBecomeMarker(line: string): boolean {
  const start = line.replace(/^[\s`*]+/, '').toUpperCase()
  if (MARKER_START.startsWith(start) || /^<<\s*R?E?S?$/.test(start)) return true
  const word = /^<<\s*(.*)$/s.exec(start)?.[1]
  return word !== undefined && ('RESEARCH'.startsWith(word) || word.startsWith('RESEARCH'))
}

/** Forwards a streamed answer, holding a line back for as long as it may turn out to be the marker.
 * Line breaks go out only in front of later text, so that none is left where the marker stood. */
export function researchMarkerFilter(sink: (text: string) => void): {
  push(piece: string): void
  end(): void
} {
  let held = ''
  let passing = false
  let breaks = 0

  function send(text: string) {
    if (!text) return
    sink('\n'.repeat(breaks) + text)
    breaks = 0
  }

  function add(text: string) {
    held += text
    passing ||= !mayBecomeMarker(held)
    if (!passing) return
    send(held)
    held = ''
  }

  function finishLine() {
    if (!markerLine.test(held)) {
      send(held)
      breaks += 1
    }
    held = ''
    passing = false
  }

  return {
    push(piece) {
      piece.split('\n').forEach((part, index) => {
        if (index > 0) finishLine()
        add(part)
      })
    },
    end() {
      finishLine()
      breaks = 0
    },
  }
}
