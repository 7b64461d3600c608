import writeExcelFile from 'write-excel-file/node'
import type { Outline } from './outline.ts'

const WIDTH = { narrow: 18, wide: 90 }
/** What a cell holds at most. */
const MAX_CELL = 32_767

const cell = (text: string) => ({
  value: text.slice(0, MAX_CELL),
  type: String,
  wrap: true,
  alignVertical: 'top' as const,
})
const label = (text: string) => ({ ...cell(text), fontWeight: 'bold' as const })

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
      cell(text),
    ]),
  }
  const tables = sections
    .filter(section => 'rows' in section)
    .map(({ heading, columns, rows, wideColumn }) => ({
      sheet: heading,
      columns: columns.map((_, i) => ({ width: i === wideColumn ? WIDTH.wide : WIDTH.narrow })),
      data: [columns.map(label), ...rows.map(row => row.map(cell))],
    }))
  return writeExcelFile([overview, ...tables]).toBuffer()
}
