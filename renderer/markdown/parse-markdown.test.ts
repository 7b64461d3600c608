/*
 * Parses Markdown and compares the tree in a compact notation, first for blocks and then for marks
 * within a paragraph. `inline` and `short` call themselves for nested content, so a wrong nesting
 * shows up as a wrong string.
 */
import { expect, test } from 'vitest'
import { type Block, type Inline, parseMarkdown } from './parse-markdown.ts'

/** Short forms, so that a whole document fits into a line. */
const inline = (nodes: Inline[]): string =>
  nodes
    .map(node => {
      if (node.type === 'text') return node.value
      if (node.type === 'code') return `<code ${node.value}>`
      return `<${node.type}${node.type === 'link' ? ` ${node.href}` : ''} ${inline(node.content)}>`
    })
    .join('')
const short = (block: Block): string => {
  if (block.type === 'hr') return 'hr'
  if (block.type === 'code') return `code ${block.value}`
  if (block.type === 'table') return block.rows.map(row => row.map(inline).join(' | ')).join(' // ')
  if (block.type !== 'list') {
    return `${block.type}${block.type === 'heading' ? block.level : ''} ${inline(block.content)}`
  }
  // Null, an item without a box, prints nothing and so stays distinct from an unchecked one.
  const box = (checked: boolean | null) => (checked === null ? '' : checked ? '[x] ' : '[ ] ')
  const items = block.items.map(
    ({ checked, content, children }) =>
      box(checked) + inline(content) + children.map(list => ` (${short(list)})`).join(''),
  )
  // Bullets have a null start and print none; a list written from 1 prints none either, so only a
  // start like 2 becomes " from 2".
  const start = block.start !== null && block.start !== 1 ? ` from ${block.start}` : ''
  return `${block.ordered ? 'ol' : 'ul'}${start} ${items.join(' / ')}`
}

// "- -" has two signs where a rule needs three, so it is a bullet with a dash as its text. A fence
// closes only with its own sign, and one without an end runs to the last line. In the row of
// months, the blank line before "2. June" ends the list because June isn't indented, and a new one
// starts from 2; the blank line before "c" is skipped because its indent of 3 reaches the 2 that
// nest it.
test.each([
  ['# Title\n#Title\n####### Title', ['heading1 Title', 'paragraph #Title ####### Title']],
  ['a\r\nb\n\nc', ['paragraph a b', 'paragraph c']],
  ['- a\n\n- b\n1. c\n4) d', ['ul a', 'ul b', 'ol c / d']],
  ['- [x] done\n- plain\n- [ ]  open', ['ul [x] done / plain / [ ] open']],
  ['text\n* * *\n___\n- -', ['paragraph text', 'hr', 'hr', 'ul -']],
  ['> one\n>two\nafter', ['blockquote one two', 'paragraph after']],
  ['```js\n# no\n~~~\n```\n~~~\nopen', ['code # no\n~~~', 'code open']],
  ['- a\n    deeper', ['ul a', 'paragraph deeper']],
  ['  \n', []],
  [
    '1. May\n   - a\n   - b\n\n2. June\n\n   * c\n     - d\n3. July',
    ['ol May (ul a / b)', 'ol from 2 June (ul c (ul d)) / July'],
  ],
  [
    'Sums\n| Who | Fee |\n|---|:-:|\n| Ben | **4** \\| 5 |\nafter',
    ['paragraph Sums', 'Who | Fee // Ben | <strong 4> | 5', 'paragraph after'],
  ],
  ['a | b\n---', ['paragraph a | b', 'hr']],
])('%j', (source, blocks) => {
  expect(parseMarkdown(source).map(short)).toEqual(blocks)
})

// Underscores and asterisks count inside words too, hence the emphasis in the first row. In
// "***x***", strong text takes the first two signs and ends at the next pair, which leaves one
// asterisk inside and one behind.
test.each([
  ['snake_case_name and 2*3*4', 'snake<em case>name and 2<em 3>4'],
  ['***x***', '<strong *x>*'],
  ['**a _b_** `**c**` __d__', '<strong a <em b>> <code **c**> <strong d>'],
  ['[S1][S2] [S1](/notes)', '[S1][S2] <link /notes S1>'],
  ['see [**it**](HTTPS://a.b) or [click](notes.txt)', 'see <link HTTPS://a.b <strong it>> or click'],
  ['[x](javascript:alert`1`) <img src=x>', 'x <img src=x>'],
  ['a ** b ` c [ d', 'a ** b ` c [ d'],
])('%j', (source, nodes) => {
  // The marks are tested through a whole document, since parseInline isn't exported; the single
  // entry also proves that no source splits into several blocks.
  expect(parseMarkdown(source).map(short)).toEqual([`paragraph ${nodes}`])
})
