/*
 * Extracts short plain texts from a Markdown summary: its opening paragraph and at most three
 * follow-ups. Both split the summary at its headings and pick sections by English or Japanese
 * titles, then drop placeholders, strip the Markdown and clip what is left.
 */
import { stripMarkdown } from '../../common/notes/note-text.ts'

const GIST_HEADING = /^(tl;?dr|overview|summary|要約|概要|要点)$/i
const FOLLOW_UP_HEADING =
  /^(action items?|next steps?|follow[ -]?ups?|to ?dos?|アクションアイテム|次のステップ|宿題)$/i
/**
 * Captures the text after the bullet or number and an optional checkbox: "- [x] Send notes" gives
 * "Send notes".
 */
const LIST_ITEM = /^\s*(?:[-*+]|\d+[.)])\s+(?:\[[ xX]\]\s+)?(.*)$/

function splitMarkdownSections(markdown: string): Array<{ heading: string; lines: string[] }> {
  // Text before the first heading goes into this untitled section.
  const sections = [{ heading: '', lines: [] as string[] }]
  for (const line of markdown.split(/\r?\n/)) {
    const heading = /^#{1,6}\s+(\S.*)$/.exec(line)?.[1]
    if (heading)
      sections.push({
        heading: heading
          .trimEnd()
          .replace(/(?<!#)#+$/, '')
          .trim(),
        lines: [],
      })
    else sections.at(-1)?.lines.push(line)
  }
  return sections
}

function clipAtSentence(text: string, limit: number): string {
  if (text.length <= limit) return text
  const cut = text.slice(0, limit)
  const fullStop = Math.max(cut.lastIndexOf('. '), cut.lastIndexOf('。'))
  // With a limit of 220, a full stop at index 150 ends the text there. One at 90 would lose too
  // much, so the whole cut is kept with an ellipsis.
  return fullStop > limit / 2 ? cut.slice(0, fullStop + 1) : `${cut.trimEnd()}…`
}

function isPlaceholder(line: string): boolean {
  return /^_(.*_)?$/.test(line.trim()) || /^(none|n\/a|なし)\.?$/i.test(stripMarkdown(line).trim())
}

const saysSomething = (line: string) => line.trim() !== '' && !isPlaceholder(line)

/** The first paragraph of a summary's overview, as plain text. */
export function summaryGist(summary: string | null): string | null {
  const sections = splitMarkdownSections(summary ?? '')
  const section =
    sections.find(({ heading }) => GIST_HEADING.test(heading)) ??
    sections.find(({ lines }) => lines.some(saysSomething))
  const kept: string[] = []
  for (const line of section?.lines ?? []) {
    // Blank lines before the paragraph are skipped; the first one after it ends it.
    if (!line.trim() && kept.length > 0) break
    if (saysSomething(line)) kept.push(stripMarkdown(line).trim())
  }
  return clipAtSentence(kept.join(' '), 220) || null
}

export function summaryFollowUps(summary: string | null): string[] {
  const items = splitMarkdownSections(summary ?? '')
    .filter(({ heading }) => FOLLOW_UP_HEADING.test(heading))
    .flatMap(({ lines }) => lines.map(line => LIST_ITEM.exec(line)?.[1] ?? ''))
    .filter(saysSomething)
    .map(item => clipAtSentence(stripMarkdown(item).trim(), 160))
  // Duplicates are removed after cleaning, so items that differ only in Markdown count once
  // towards the three.
  return [...new Set(items)].filter(Boolean).slice(0, 3)
}
