import writeExcelFile from 'write-excel-file/node'
import type { Outline } from './outline.ts'

const WIDTH = { narrow: 18, wide: 90 }
/** What a cell holds at most. */
const MAX_CELL = 32_767
/** In points; no row can be higher than the second. */
const LINE_HEIGHT = 15
const MAX_HEIGHT = 409

const cell = (text: string, width: number) => ({
  value: text.slice(0, MAX_CELL),
  type: String,
  wrap: true,
  alignVertical: 'top' as const,
  height: Math.min(linesOf(text, width) * LINE_HEIGHT, MAX_HEIGHT),
})
const label = (text: string) => ({ ...cell(text, WIDTH.narrow), fontWeight: 'bold' as const })

/** Roughly: not every program finds out by itself how high a row must be. */
function linesOf(text: string, width: number): number {
  const wideLetters = text.match(/[\u2e80-\uffef]/g)?.length ?? 0
  return Math.ceil((text.length * 0.85 + wideLetters * 1.35) / width)
}

/** The first sheet has the facts and the summary; each table has a sheet of its own. */
export function excelOf({ kind, title, facts, sections, notice }: Outline): Promise<Buffer> {
  const texts = sections.flatMap(section =>
    'lines' in section
      ? section.lines.map(({ text }, i) => [i === 0 ? section.heading : '', text] as const)
      : [],
  )
  const overview = {
    sheet: kind,
    columns: [{ width: WIDTH.narrow }, { width: WIDTH.wide }],
    data: [[kind, title] as const, ...facts, ...texts, ['', notice] as const].map(([name, text]) => [
      label(name),
      cell(text, WIDTH.wide),
    ]),
  }
  const tables = sections
    .filter(section => 'rows' in section)
    .map(({ heading, columns, rows, wideColumn }) => {
      const widths = columns.map((_, i) => (i === wideColumn ? WIDTH.wide : WIDTH.narrow))
      return {
        sheet: heading,
        columns: widths.map(width => ({ width })),
        data: [columns.map(label), ...rows.map(row => row.map((text, i) => cell(text, widths[i]!)))],
      }
    })
  return writeExcelFile([overview, ...tables]).toBuffer()
}
