/*
 * Turns an outline into the bytes of a Word document. Title, facts, sections and notice become one
 * flat list of paragraphs and tables in reading order, which the docx library packs. Headings,
 * lines and table cells each get their direction from their own text, so one document can mix
 * both.
 */
import {
  Document,
  HeadingLevel,
  Packer,
  Paragraph,
  Table,
  TableCell,
  TableRow,
  TextRun,
  WidthType,
} from 'docx'
import type { Outline, Table as Rows, Section } from './outline.ts'

/** In twentieths of a point. */
const WIDTH = { narrow: 1400, wide: 6200 }

export function wordOf({ kind, title, facts, sections, notice }: Outline): Promise<Buffer> {
  const children = [
    new Paragraph({ text: `${kind}: ${title}`, heading: HeadingLevel.HEADING_1 }),
    ...facts.map(
      ([label, value]) =>
        new Paragraph({ children: [new TextRun({ text: `${label}: `, bold: true }), new TextRun(value)] }),
    ),
    ...sections.flatMap(section => [
      new Paragraph({
        text: section.heading,
        ...directionOf(section.heading),
        heading: HeadingLevel.HEADING_2,
        spacing: { before: 280, after: 80 },
      }),
      ...bodyOf(section),
    ]),
    new Paragraph({ children: [new TextRun({ text: notice, italics: true })], spacing: { before: 280 } }),
  ]
  // the first is for Latin letters: called Japanese, their words break anywhere
  const run = { language: { value: 'en', eastAsia: 'ja-JP' } }
  // The library's sections are stretches of pages, not the outline's: a single one holds
  // everything.
  return Packer.toBuffer(
    new Document({ title, styles: { default: { document: { run } } }, sections: [{ children }] }),
  )
}

/** Arabic and Hebrew run from the right, which nothing but the paragraph can tell. */
const directionOf = (text: string) => ({ bidirectional: /^\P{L}*[\u0590-\u08ff]/u.test(text) || undefined })

/**
 * Direction follows the first letter, skipping digits and signs: "3) " before a Hebrew word runs
 * from the right, a Latin word before it doesn't. Spreading a false isBullet adds nothing, which
 * leaves a plain paragraph.
 */
function bodyOf(section: Section): Array<Paragraph | Table> {
  if ('rows' in section) return [tableOf(section)]
  return section.lines.map(
    ({ text, isBullet }) =>
      new Paragraph({ text, ...directionOf(text), ...(isBullet && { bullet: { level: 0 } }) }),
  )
}

/**
 * Three columns with a wide one come to 1400 + 6200 + 1400 = 9000, or 450 points. Grid and cells
 * take their widths from the same array, so they agree.
 */
function tableOf({ columns, rows, wideColumn }: Rows): Table {
  const columnWidths = columns.map((_, i) => (i === wideColumn ? WIDTH.wide : WIDTH.narrow))
  // A header row is repeated on every page the table reaches, and cantSplit moves a row to the
  // next page whole.
  const row = (cells: string[], isHeader: boolean) =>
    new TableRow({
      tableHeader: isHeader || undefined,
      cantSplit: true,
      children: cells.map(
        (text, i) =>
          new TableCell({
            width: { size: columnWidths[i] ?? 0, type: WidthType.DXA },
            children: [
              new Paragraph({ ...directionOf(text), children: [new TextRun({ text, bold: isHeader })] }),
            ],
          }),
      ),
    })
  return new Table({ columnWidths, rows: [row(columns, true), ...rows.map(cells => row(cells, false))] })
}
