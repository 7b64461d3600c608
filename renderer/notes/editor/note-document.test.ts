import { getSchema } from '@tiptap/core'
import { Transform } from '@tiptap/pm/transform'
import { expect, test } from 'vitest'
import { noteMarkdownToPlainText } from '../../../common/notes/note-text.ts'
import { blockExtensions } from './markdown-dialect.ts'
import { readNoteDocument } from './note-document.ts'
import { NoteToken } from './note-token.ts'

const schema = getSchema([...blockExtensions, NoteToken])

function open(markdown: string) {
  const note = readNoteDocument(markdown)
  const doc = schema.nodeFromJSON(note.content)
  doc.check()
  const serialize = note.track(doc)
  const type = (text: string, at = 1) => serialize(new Transform(doc).insert(at, schema.text(text)).doc)
  return { doc, serialize, type }
}

test.each([
  '',
  '\n\n',
  '* one\n* two\n\n\n\n__bold__   and *more*\n',
  'Setext\n======\n# Heading\ntext right below\n\n\n',
  '| a | b |\n|---|---|\n| 1 | 2 |',
  '<script>alert(1)</script>\n\n<b>x</b> ![alt](a.png)',
  '[ref]: https://example.com\n[ref]: twice\n\nafter',
  '+ [X] done due:2026-01-31\n\t+ [ ]tight\n1) one\n   \n~~~js\ncode\n~~~',
  '**`code in bold`** \\[[note:a]] [[note:a|]] @[team:x]',
  '>\n\n-\n\n```\n```\n\n#',
])('what was not edited keeps every byte: %j', markdown => {
  const { doc, serialize } = open(markdown)
  expect(serialize(doc)).toBe(markdown)
  expect(open(`first\n\n${markdown}`).type('My ')).toBe(`My first\n\n${markdown}`)
})

test.each([
  'x @[person:ann-lee|Ann \\] Lee] [[meeting:abc]] [[note:abc|]] @[org:a_b|*A* \\\\ B]',
  'x R&D <b>1 < 2</b> snake_case ~5 #tag',
  'x **bold** *italic* `a & b` [site](https://example.com)',
  'x  \nsecond line',
  'x ![plan](floor_1_.png)',
  'これは**「重要」**です。*注意：*明日、~~済み。~~次',
  'x\r\n\r\nWindows\r\n',
])('an edited paragraph is written as it was read: %j', markdown => {
  expect(open(markdown).type('y')).toBe(`y${markdown}`)
})

test('an edited numbered list keeps its numbers', () => {
  expect(open('9. a\n10. b\n11. c').type('y', 3)).toBe('9. ya\n10. b\n11. c')
})

test('a fence inside edited code stays inside it', () => {
  expect(open('````md\n```\nx\n```\n````').type('y')).toBe('````md\ny```\nx\n```\n````')
})

test('checklists keep the form that the tasks list reads', () => {
  const list = '- [ ] Call @[person:ann|Ann] due:2026-01-31\n  - [x] Dial\n- [ ] '
  expect(open(list).type('Do: ', 3)).toBe(list.replace('Call', 'Do: Call'))
})

test.each([
  '# no heading',
  '1. no list',
  'Q. no list',
  '- [ ] no task',
  '> no quote',
  '*a* _b_ ~c~ &lt;',
  '@[person:x] [[note:y]]',
])('typed text comes back as that text: %j', text => {
  const { doc } = open(open('').type(text))
  expect(doc.toJSON().content).toEqual([{ type: 'paragraph', content: [{ type: 'text', text }] }])
})

test.each(['10~20 or 30~40', '> 5 _a_ *b*', '[a](b)'])('titles and search see what was typed: %j', text => {
  expect(noteMarkdownToPlainText(open('').type(text))).toBe(text)
})
