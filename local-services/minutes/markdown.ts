/*
 * Writes an outline as Markdown: title, facts as a list, the sections under second-level headings,
 * and the notice in italics. Blank lines part the blocks.
 */
import { withPicturesAsText } from '../../common/summary/summary-text.ts'
import type { Outline, Section } from './outline.ts'

export function markdownOf({ kind, title, facts, sections, notice }: Outline): Buffer {
  const blocks = [
    `# ${kind}: ${title}`,
    facts.map(([label, value]) => `- **${label}**: ${value}`).join('\n'),
    ...sections.flatMap(section => [`## ${section.heading}`, bodyOf(section)]),
    `*${notice}*`,
  ]
  return Buffer.from(withPicturesAsText(`${blocks.join('\n\n')}\n`))
}

function bodyOf(section: Section): string {
  if ('lines' in section)
    return section.lines
      .map(({ text, isBullet }, i) => {
        // Only a bullet right after another follows without a blank line, which keeps them in one
        // list.
        const isListItem = isBullet && section.lines[i - 1]?.isBullet
        return `${isListItem ? '\n' : '\n\n'}${isBullet ? '- ' : ''}${text}`
      })
      .join('')
      .trim()
  const rows = [section.columns, section.columns.map(() => '---'), ...section.rows]
  // A bare "|" in a text would start another cell.
  return rows.map(cells => `| ${cells.map(cell => cell.replaceAll('|', '\\|')).join(' | ')} |`).join('\n')
}
