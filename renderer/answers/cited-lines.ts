/** "[3]", "[3-5]" or "[2, 7]"; a date is none. */
export const LINE_CITATION = /\[(?!\d+-\d+-)(\d{1,4}(?:\s*[-–,]\s*\d{1,4})*)\]/

export function citedLines(citation: string): Array<{ line: number; label: string }> {
  return citation.split(',').flatMap(part => {
    const [, first, last = first] = /^(\d+)(?:\s*[-–]\s*(\d+))?$/.exec(part.trim()) ?? []
    const line = Number(first)
    if (!(line >= 1)) return []
    return { line, label: Number(last) === line ? `${line}` : `${line}–${Number(last)}` }
  })
}
