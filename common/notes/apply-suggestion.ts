/*
 * Applies a suggestion chip to a note and returns a changed copy, leaving the note passed in as it
 * was. Title and project chips replace one field, while the others edit the Markdown. A person
 * chip turns the first fitting words into a mention and adds a line only if there are none.
 * Existing tokens stay whole because the search goes through the parser of the note markup.
 */
import type { NoteSuggestionChip } from '../memory/notes.ts'
import { escapeRegExp } from '../values.ts'
import { parseNoteLine, serializeInline, serializeNoteLine } from './note-markup.ts'

export interface SuggestedNote {
  title: string | null
  markdown: string
  projectId: string | null
}

export function applySuggestionChip(note: SuggestedNote, chip: NoteSuggestionChip): SuggestedNote {
  const { markdown } = note
  const withLine = (line: string) => ({ ...note, markdown: appendNoteLine(markdown, line) })
  switch (chip.kind) {
    case 'title':
      return { ...note, title: chip.value.title }
    case 'project':
      return { ...note, projectId: chip.value.projectId }
    case 'person': {
      const { entityId, name, text } = chip.value
      // The chip's own wording is tried before the full name, and the words found become the
      // label, so the sentence reads as before.
      const mentioned =
        mentionFirstOccurrence(markdown, text ?? '', entityId) ??
        mentionFirstOccurrence(markdown, name, entityId)
      return mentioned ? { ...note, markdown: mentioned } : withLine(mention(entityId, name))
    }
    case 'meeting': {
      const { meetingId: id, title: label } = chip.value
      return withLine(serializeInline([{ t: 'link', kind: 'meeting', id, label }]))
    }
    case 'task': {
      const { text, ownerId, ownerName, due } = chip.value
      // Missing parts drop out. With all four, the line is "- [ ] Send offer @[person:7|Ann]
      // due:2026-01-31".
      const parts = ['- [ ]', text, ownerId && mention(ownerId, ownerName), due && `due:${due}`]
      return withLine(parts.filter(Boolean).join(' '))
    }
    case 'tag': {
      // "sales" and "##sales" both become "#sales".
      const tag = `#${chip.value.tag.replace(/^#+/, '')}`
      const body = markdown.trimEnd()
      const lastWords = body
        .slice(body.lastIndexOf('\n') + 1)
        .trim()
        .split(/\s+/)
      // A last line made of tags alone takes the new one too. A heading such as "# Plan" fails the
      // test, as does an empty note, whose single word is empty.
      return lastWords.every(word => /^#[^#]+$/.test(word))
        ? { ...note, markdown: `${body} ${tag}` }
        : withLine(tag)
    }
  }
}

const LETTER = String.raw`[[\p{L}\p{N}]--[\p{sc=Han}\p{sc=Hira}\p{sc=Kana}\p{sc=Hang}\p{sc=Thai}]]`

/** Links, code and addresses, which a mention would break. */
const NO_PROSE = String.raw`\[[^\[\]]*\]\([^\(\)]*\)|\x60[^\x60]+\x60|(?<![a-zA-Z])[a-zA-Z]+:\/\/\S+|(?<![\w.+\-])[\w.+\-]+@[\w.\-]+`

/**
 * "Ann" isn't meant by "Annual" or "Ann-Marie", but "Tanaka" is by "Tanaka-san". Scripts that put no space between
 * words have no such edges.
 */
function wholeWords(words: string): RegExp {
  // An edge is only checked where the words themselves begin or end with such a letter. The "--"
  // in the class subtracts scripts and needs the "v" flag.
  const startsWord = new RegExp(`^${LETTER}`, 'v').test(words)
  const endsWord = new RegExp(`${LETTER}$`, 'v').test(words)
  const before = startsWord ? String.raw`(?<!${LETTER}|\p{L}-)` : ''
  const after = endsWord ? String.raw`(?!${LETTER}|-\p{Lu})` : ''
  // NO_PROSE stands first, so a link or address is consumed whole and the words inside it can't
  // match.
  return new RegExp(`${NO_PROSE}|(?<words>${before}${escapeRegExp(words)}${after})`, 'gv')
}

/** Null when the words are nowhere outside a token. */
export function mentionFirstOccurrence(markdown: string, words: string, id: string): string | null {
  if (!words.trim()) return null
  const pattern = wholeWords(words)
  const lines = markdown.split('\n')
  for (const [i, source] of lines.entries()) {
    const line = parseNoteLine(source)
    for (const part of line.inline) {
      // A match without the group "words" is one of those consumed stretches. matchAll works on a
      // copy of the pattern, so one pattern serves all parts.
      const found = part.t === 'text' && [...part.text.matchAll(pattern)].find(({ groups }) => groups!.words)
      if (!found) continue
      // The mention goes in as raw text, which serializeInline writes unchanged, so the part
      // needn't be split.
      part.text =
        part.text.slice(0, found.index) + mention(id, words) + part.text.slice(found.index + words.length)
      return lines.with(i, serializeNoteLine(line)).join('\n')
    }
  }
  return null
}

function appendNoteLine(markdown: string, line: string): string {
  // Blank lines at the end are dropped first, so the new line follows the last text directly.
  return markdown.trim() ? `${markdown.trimEnd()}\n${line}` : line
}

function mention(id: string, label: string | null): string {
  return serializeInline([{ t: 'mention', id, label }])
}
