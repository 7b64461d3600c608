import { type InlinePart, type NoteLine, parseNoteDocument, serializeNoteLine } from './note-markup.ts'

const NOTE_TITLE_MAX_CHARS = 60
const NOTE_PREVIEW_MAX_CHARS = 140

interface NoteContent {
  title?: string | null
  markdown: string
}

/** The words of one line, without its marks. */
export function stripMarkdown(line: string): string {
  return line
    .replace(/^\s{0,3}#{1,6}\s+/, '')
    .replace(/^\s*>\s?/, '')
    .replace(/^\s*(?:[-*+]|\d+[.)])\s+/, '')
    .replace(/^\s*(?:-{3,}|\*{3,}|_{3,})\s*$/, '')
    .replace(/!?\[([^[\]]*)\]\((?:[^()]|\([^()]*\))*\)/g, '$1')
    .replace(/(\*\*|__)(.+?)\1/g, '$2')
    .replace(/(^|[^\w*])[*_]([^*_\s][^*_]*)[*_](?![\w*])/g, '$1$2')
    .replace(/~~(.+?)~~/g, '$1')
    .replace(/`([^`]+)`/g, '$1')
    .replace(/<\/?(?:em|strong|s)>/g, '')
    .replace(/<([\w.+-]+@[^\s<>]+|\w+:\/\/[^\s<>]+)>/g, '$1')
    .replace(/<br ?\/?>|&nbsp;/g, ' ')
    .replace(/&#(\d{1,6});/g, (_, code) => String.fromCodePoint(Number(code)))
    .replace(/&amp;/g, '&')
}

/** A link or a mention without a label is shown by the name in its id. */
function shownText(part: InlinePart): string {
  if (part.t === 'text') return part.text
  if (part.t === 'due') return `due:${part.date}`
  return part.label?.trim() ? part.label : part.id.slice(part.id.indexOf(':') + 1)
}

/** Tokens and escaped characters are set aside meanwhile, so that a name with an underscore isn't taken for emphasis. */
export function notePlainLine({ inline }: NoteLine): string {
  const kept: string[] = []
  const setAside = (text: string) => `\uE000${kept.push(text) - 1}\uE001`
  const text = inline
    .map(part =>
      part.t === 'text'
        ? part.text.replace(/\\([!-/:-@[-`{-~])/g, (_, escaped) => setAside(escaped))
        : setAside(shownText(part)),
    )
    .join('')
  return stripMarkdown(text)
    .replace(/\uE000(\d+)\uE001/g, (whole, i) => kept[Number(i)] ?? whole)
    .trim()
}

/** Code stands as it is, without its fences. */
function plainLines(markdown: string | null, { withBoxes = false } = {}): string[] {
  let fence = ''
  return parseNoteDocument(markdown).lines.flatMap(line => {
    const text = serializeNoteLine(line)
    const [, signs = '', info = ''] = /^(?:[\s>]|[-*+]\s|\d+[.)]\s)*(`{3,}|~{3,})([^`]*)$/.exec(text) ?? []
    if (!fence && !signs) {
      const words = notePlainLine(line)
      return withBoxes && line.type === 'task' && words ? `[${line.check.toLowerCase()}] ${words}` : words
    }
    const isEnd = fence && signs.startsWith(fence) && !info.trim()
    if (fence && !isEnd) return text
    fence = isEnd ? '' : signs
    return []
  })
}

export function noteMarkdownToPlainText(markdown: string | null, options?: { withBoxes: boolean }): string {
  return plainLines(markdown, options)
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

/** A stored note as a model reads it, which can't tell what is done without the boxes. Pages show none. */
export function noteTextWithBoxes({ text, markdown }: { text: string; markdown: string | null }): string {
  const source = markdown ?? text
  return /^[ \t]*[-*+] \[[ xX]\]/m.test(source)
    ? noteMarkdownToPlainText(source, { withBoxes: true })
    : text.trim()
}

export function withoutBoxes(text: string): string {
  return text.replace(/^\[[ x]\] /gm, '')
}

function meaningfulLines(markdown: string): string[] {
  return plainLines(markdown)
    .map(line => line.replace(/\s+/g, ' ').trim())
    .filter(line => /[^\s\p{P}]/u.test(line))
}

export function noteTitleFromMarkdown(markdown: string, max = NOTE_TITLE_MAX_CHARS): string {
  return clipNoteText(meaningfulLines(markdown)[0] ?? '', max)
}

export function noteDisplayTitle({ title, markdown }: NoteContent): string {
  return title?.trim() || noteTitleFromMarkdown(markdown)
}

/** Without the first line when that serves as the title. */
export function notePreview({ title, markdown }: NoteContent, max = NOTE_PREVIEW_MAX_CHARS): string {
  return clipNoteText(
    meaningfulLines(markdown)
      .slice(title?.trim() ? 0 : 1)
      .join(' '),
    max,
  )
}

/** Counts code points, and cuts between words where that costs less than half. */
function clipNoteText(text: string, max: number): string {
  const points = [...text]
  if (points.length <= max) return text
  const space = points.lastIndexOf(' ', max - 1)
  return `${points
    .slice(0, space > max / 2 ? space : max)
    .join('')
    .replace(/[\s,.;:、。]+$/, '')}…`
}

export function sameNoteContent(a: NoteContent, b: NoteContent): boolean {
  return (a.title ?? '') === (b.title ?? '') && a.markdown === b.markdown
}
