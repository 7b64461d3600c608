/*
 * Checks the way from Markdown to an editor document and back. The tests open a note, change the
 * document or replace it with one built by hand, and compare what is written with the expected
 * text, or read it again and compare the documents. Unedited blocks must keep their bytes, and
 * edited ones their meaning. Random documents and a second Markdown parser cover combinations that
 * the listed cases don't.
 */
import type { Node } from '@tiptap/pm/model'
import { Transform } from '@tiptap/pm/transform'
import MarkdownIt from 'markdown-it'
import { expect, test } from 'vitest'
import { noteMarkdownToPlainText } from '../../../common/notes/note-text.ts'
import { readNoteDocument } from './note-document.ts'
import { noteSchema as schema } from './note-schema.ts'
import { formOf } from './same-document.ts'

/**
 * `track` must get the very `doc` that is edited later, since the serializer finds unedited blocks
 * by node identity. `type` leaves `doc` as it was, so each call starts from the opened note.
 * Position 1 is the start of the text in a first block that holds text directly.
 */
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
  // An unchanged document returns the original string at once, so the line above doesn't reach the
  // block writer. Here an edited paragraph in front makes it run, and the blocks below must come
  // out of their stored sources.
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
  'x see [docs][1] and a[0], git://a.b [http://a.b c](http://a.b)',
  'x one\ntwo',
  'x | a | b |\n|---|---|\n| 1 | 2 |',
  'x **Owner:**Ann *d* [`code`](https://example.com/a) **`code`**',
  'x https://example.com/a_b <ann@example.com> **https://example.com/c**',
])('an edited paragraph is written as it was read: %j', markdown => {
  // The typed letter makes the first block differ from the opened one, so its Markdown is really
  // written anew and not copied.
  expect(open(markdown).type('y')).toBe(`y${markdown}`)
})

test('definitions of links stay such, indented or not', () => {
  const definitions = '[a]: https://example.com/a\n  [b]: https://example.com/b'
  // A block written anew may lose its indentation, so only an unescaped `[b]: ` at the start of a
  // line is asked for.
  expect(open(`${definitions}\n[c]`).type('d', definitions.length)).toContain('\n[b]: ')
})

test.each([
  ['see https://example.com/a (b)', 'see https\\://example.com/a (b)'],
  ['Hello (all), \nBen', 'Hello (all),&nbsp;  \nBen'],
])('only what needs it is escaped: %j', (text, markdown) => {
  const lines = text
    .split('\n')
    .flatMap((line, i) => [...(i ? [schema.nodes.hardBreak!.create()] : []), schema.text(line)])
  const doc = schema.nodes.doc!.create(null, schema.nodes.paragraph!.create(null, lines))
  // None of the nodes come from the opened empty note, so all are written. A space before a hard
  // break must become `&nbsp;`, or it would be lost among the two spaces that mark the break.
  expect(open('').serialize(doc)).toBe(markdown)
})

test('an empty line between a list and a checklist stays', () => {
  const list = open('- a').doc.firstChild!
  const tasks = open('- [ ] b').doc.firstChild!
  // Both lists use the sign `-`, and with mere blank lines between them Markdown could take them
  // for one list.
  const doc = schema.nodes.doc!.create(null, [list, schema.nodes.paragraph!.create(), tasks])
  expect(formOf(open(open('').serialize(doc)).doc)).toBe(formOf(doc))
})

test('an edited numbered list keeps its numbers', () => {
  // Position 3 is the start of the first item's text: the list, the item and its paragraph each
  // take one position to open.
  expect(open('9. a\n10. b\n11. c').type('y', 3)).toBe('9. ya\n10. b\n11. c')
})

test.each([
  ['steps with code', '1. Install\n\n   Run this:\n\n   ```sh\n   npm install\n   ```\n2. Start'],
  ['tasks in a numbered list', '1. Agenda\n   - [ ] one\n   - [ ] two\n   - [ ] three'],
  ['a list and a list', '1. \n   - topic\n\n   1. step'],
  ['lines that end a word with a full stop', 'OK. We ship  \nPS. bring keys'],
])('an edited block keeps its shape: %s', (_, markdown) => {
  const { doc, type } = open(markdown)
  const at = markdown.startsWith('OK') ? 1 : 3
  const edited = type('y', at)
  expect(formOf(open(edited).doc)).toBe(formOf(new Transform(doc).insert(at, schema.text('y')).doc))
  // `replace` removes just the first "y", which is the typed one, as it stands in front of the
  // text in each case.
  expect(edited.replace('y', '')).toBe(markdown)
})

test('what would lose text as rich text is edited as the source that it is', () => {
  // Neighbouring links with the same address merge into one in the editor, which would be written
  // with the address once. The words then differ from the source, so the block is kept as
  // `noteSource`.
  const source = '[one](https://example.com)[two](https://example.com)'
  const { doc, type } = open(`first\n\n${source}`)
  expect(doc.child(1)).toMatchObject({ type: { name: 'noteSource' }, textContent: source })
  // The paragraph "first" takes 7 positions, five letters and its two ends, so the text of the
  // second block starts at 8.
  expect(type('My ', 8)).toBe(`first\n\nMy ${source}`)
})

test('a lone carriage return ends a line, as it does in old files', () => {
  // One `\r\n` anywhere makes that the line end of the whole written note, including the places
  // where a lone `\r` stood.
  expect(open('a\r\rb\r\r\nc').type('y')).toBe('ya\n\nb\n\nc'.replaceAll('\n', '\r\n'))
})

test.each([
  ['~~~\ncode\n~~~', '~~~\ncode\n~~~\n\ntext'],
  ['    code', '    code\n\ntext'],
  ['~~~\ncode', '```\ncode\n```\n\ntext'],
  ['~~~\ncode\n\n', '```\ncode\n\n```\n\n\n\ntext'],
])('text below the code %j is none, and closed code stays as it is', (code, markdown) => {
  const { doc, serialize } = open(`a\n\n${code}`)
  const below = schema.nodes.paragraph!.create(null, schema.text('text'))
  // `addToEnd` keeps the opened nodes themselves, so the code block is still recognised. A closed
  // or indented block keeps its source, while one without its last fence is written anew, as it
  // would take in the text below.
  expect(serialize(doc.copy(doc.content.addToEnd(below)))).toBe(`a\n\n${markdown}`)
})

test.each(['合計**$1,200**です', 'この**`npm`**を使う', '案**(仮)**の'])(
  '%s is bold without spaces',
  text => {
    // A block that fell back to plain source would still show the asterisks, so this rules that
    // out too.
    expect(open(text).doc.textContent).not.toContain('**')
  },
)

test('asterisks of powers and arguments are signs', () => {
  const formula = '2**(n+1)**2 = f(**a)|f(**b)'
  expect(open(formula).doc.textContent).toBe(formula)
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
  // Comparing the whole content shows that the text became no other block, mark or token, and
  // wasn't split.
  const { doc } = open(open('').type(text))
  expect(doc.toJSON().content).toEqual([{ type: 'paragraph', content: [{ type: 'text', text }] }])
})

test.each(['10~20 or 30~40', '> 5 _a_ *b*', '[a](b)'])('titles and search see what was typed: %j', text => {
  expect(noteMarkdownToPlainText(open('').type(text))).toBe(text)
})

/** The same numbers for the same seed. */
function randomFrom(seed: number) {
  let state = seed
  const next = (below: number) => {
    // The product stays below 2^53, so it is exact. The modulus is prime, so a seed from 1 up to
    // just below it never leads to 0, where the sequence would stick. Seed 1 gives 48271 first,
    // and `next(12)` then returns 7.
    state = (state * 48_271) % 2_147_483_647
    return state % below
  }
  const pick = <T>(values: readonly T[]): T => values[next(values.length)]!
  // Makes between 1 and `most` values, never none. The count is drawn before the values.
  const some = <T>(most: number, make: () => T): T[] => Array.from({ length: 1 + next(most) }, make)
  return { next, pick, some }
}

/**
 * Pieces that are Markdown signs, or close to them, beside ordinary words. They are also joined
 * without spaces, so that signs meet in ways nobody would list by hand. None may be empty, because
 * ProseMirror refuses an empty text node.
 */
const WORDS = [
  ...[
    'plan',
    'Owner:',
    'OK.',
    'PS.',
    '1.',
    '12)',
    '-',
    '+',
    '#',
    '>',
    '===',
    '---',
    'a*b',
    '_a_',
    '**',
    '*',
    '~~',
    '~',
    '`',
  ],
  ...[
    '[x]',
    '[a](b)',
    '](',
    '[',
    '!',
    '![',
    '\\',
    '<em>',
    '<br>',
    '</s>',
    '&amp;',
    '&',
    '|',
    '明日',
    '「重要」',
    '確認。',
    '（',
  ],
  ...[
    'https://example.com/a_b',
    'ann@x.org',
    'due:2026-01-31',
    '[[note:a]]',
    '@[person:a|A]',
    '$5',
    '```',
    'é',
    '😀',
    '...',
    '<from>',
    '<!--',
    '</p>',
    '[TODO]:',
    '~/bin',
    '&nbsp;',
  ],
]

/**
 * The order of the draws decides which document belongs to a seed, so a draw added or moved here
 * changes the documents of all seeds.
 */
function randomDocument(seed: number) {
  const { next, pick, some } = randomFrom(seed)
  const { marks, nodes } = schema
  const inline = () => {
    if (next(12) === 0) return nodes.hardBreak!.create()
    // A link needs an address and is added apart, in one of eight cases. The `source` mark is left
    // out.
    const { link, source: _, ...plain } = marks
    const chosen = Object.values(plain).filter(() => next(4) === 0)
    const href = pick(['https://example.com/a(b)', 'a b', 'https://example.com/a_b', 'x>y'])
    const set = [...chosen.map(mark => mark.create()), ...(next(8) ? [] : [link!.create({ href })])]
    if (next(12) === 0)
      return nodes.noteToken!.create({ kind: 'note', id: 'a', label: pick([null, 'A ] b']) }, null, set)
    return schema.text(
      pick(['', '', ' ', '\t', '\u3000']) +
        some(3, () => pick(WORDS)).join(pick([' ', ' ', '', '  '])) +
        pick(['', ' ', '    ', '\u00a0']),
      set,
    )
  }
  const text = () => (next(8) === 0 ? [] : some(5, inline))
  const paragraph = () => nodes.paragraph!.create(null, text())
  const block = (depth: number): Node => {
    // An item starts with a paragraph, which may be empty, and about one in three has further
    // blocks below it.
    const item = () => [paragraph(), ...(next(3) ? [] : some(2, () => block(depth + 1)))]
    // Below the third level only kinds 0 to 3 are drawn: paragraphs, headings and code, which hold
    // no blocks. That ends the recursion.
    const kind = next(depth > 2 ? 4 : 10)
    if (kind < 2) return paragraph()
    if (kind === 2) return nodes.heading!.create({ level: 1 + next(6) }, text())
    if (kind === 3) {
      const code = some(3, () => pick(['```', '  x = 1', '', '\ty', '~~~', '</pre>'])).join('\n')
      // The lines may join to an empty string, which can't be a text node, so the block then gets
      // no content.
      return nodes.codeBlock!.create({ language: pick([null, 'js', 'a`b']) }, code ? schema.text(code) : null)
    }
    if (kind === 4) return nodes.horizontalRule!.create()
    if (kind === 5)
      return nodes.blockquote!.create(
        null,
        some(3, () => block(depth + 1)),
      )
    if (kind < 8)
      return nodes.bulletList!.create(
        null,
        some(3, () => nodes.listItem!.create(null, item())),
      )
    if (kind === 8)
      return nodes.orderedList!.create(
        { start: next(12) },
        some(3, () => nodes.listItem!.create(null, item())),
      )
    return nodes.taskList!.create(
      null,
      some(3, () => nodes.taskItem!.create({ checked: next(2) === 0 }, item())),
    )
  }
  // `createChecked` throws if the content doesn't fit the schema, which `create` would let pass.
  return nodes.doc!.createChecked(
    null,
    some(5, () => block(0)),
  )
}

test('whatever the editor can hold is read back as it was', () => {
  const before = open('')
  for (let seed = 1; seed <= 500; seed++) {
    const doc = randomDocument(seed)
    // `before` is an empty note that shares no nodes with the random document, so all blocks are
    // written anew. A failure names its seed, which is enough to build the same document again.
    const markdown = before.serialize(doc)
    expect(formOf(open(markdown).doc), `seed ${seed}:\n${markdown}`).toBe(formOf(doc))
  }
})

const TECHNICAL = `rm *.tmp *.log && echo \`date\` > ~/logs:~/tmp
SELECT a.*, count(*), sum(*) FROM \`t\` WHERE x <> 2 AND y ** 2 ** 3;
def __init__(self, *args, **kwargs):
    return a*b*c  # <from> @decorator _private_
---
- name: "x"
   key: [a, b]  |
[TODO]: see https://example.com/a_b_c?x=1&copy=2
![not an image](x.png) <b>not bold</b> <!-- shown -->
1986. A year
# no heading
Dear Ann,\t
  *  *  *
　日本語 　
C:\\Users\\ann\\ 5 > 3 | a || b
+49 30 123`.split('\n')

test('every program reads each character of a text, in one paragraph or in many', () => {
  const { paragraph, hardBreak } = schema.nodes
  const other = new MarkdownIt('commonmark')
  // Strips just the paragraph and line break tags. If the other parser saw emphasis, a link or a
  // heading, its tags stay and the comparison fails.
  const shown = (markdown: string) =>
    other
      .render(markdown)
      .replace(/<br \/>\n|<\/p>\n<p>/g, '\n')
      .replace(/^<p>|<\/p>\n$/g, '')
  const { escapeHtml } = other.utils
  // The whole text comes first, then each line with the one below it, since a line can change the
  // meaning of its neighbour. The last slice holds one line.
  for (const lines of [TECHNICAL, ...TECHNICAL.map((_, i) => TECHNICAL.slice(i, i + 2))]) {
    const asBreaks = lines.flatMap((line, i) => [...(i ? [hardBreak!.create()] : []), schema.text(line)])
    for (const nodes of [
      [paragraph!.create(null, asBreaks)],
      lines.map(line => paragraph!.create(null, schema.text(line))),
    ]) {
      const doc = schema.nodes.doc!.create(null, nodes)
      const markdown = open('').serialize(doc)
      expect(formOf(open(markdown).doc)).toBe(formOf(doc))
      // others drop the space behind the last word, which nobody sees
      const text = lines.map((line, i) =>
        nodes.length > 1 || i === lines.length - 1 ? line.replace(/[ \t]+$/, '') : line,
      )
      // Spaces that Markdown would drop are written as `&nbsp;` and count as plain ones here. The
      // expected text is escaped because the other side is rendered HTML, where `<` reads `&lt;`.
      expect(shown(markdown).replace(/\u00a0/g, ' ')).toBe(escapeHtml(text.join('\n')))
    }
  }
})
