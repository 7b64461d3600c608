/*
 * Renders MarkdownView to static HTML and compares strings, first for marks within a paragraph,
 * then for blocks, then for an answer that is still streaming. The helper `drawn` removes wrappers
 * and styling attributes and shortens buttons and checkboxes, so that an expected result fits into
 * a line.
 */
import { createElement } from 'react'
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test } from 'vitest'
import { MarkdownView } from './MarkdownView.tsx'

/**
 * `onPassage` has to be there, even if it does nothing: without it, keys such as "[S1]" stay plain
 * text and no button is drawn. Addresses and list starts survive the replacements, as the tables
 * below check them.
 */
const drawn = (source: string, isStreaming = false) =>
  renderToStaticMarkup(createElement(MarkdownView, { source, isStreaming, onPassage: () => {} }))
    .replace(/<\/?div[^>]*>/g, '')
    .replace(/<button[^>]*>(.*?)<\/button>/g, '‹$1›')
    .replace(/<input[^>]*?( checked="")?\/>/g, (_, checked) => (checked ? '[x]' : '[ ]'))
    .replace(/ (?:class|target|rel|dir)="[^"]*"/g, '')

// Digits on both sides keep the asterisks of "5*3*2" as text. "[97]" lacks its letter and
// "[S1234]" has a digit too many to be a key. Links that are neither web nor mail addresses leave
// only their label.
test.each([
  ['5 * 3 * 2 = 5*3*2', '5 * 3 * 2 = 5*3*2'],
  ['file_name and other_name', 'file_name and other_name'],
  ['**「料金」**は**¥1,200**です。', '<strong>「料金」</strong>は<strong>¥1,200</strong>です。'],
  ['**Owner:**Ann *soon* `a*b*c`', '<strong>Owner:</strong>Ann <em>soon</em> <code>a*b*c</code>'],
  ['[S1][N12] [97] [S1234] `[S2]`', '‹S1›‹N12› [97] [S1234] <code>[S2]</code>'],
  ['[it](HTTPS://a.b) [S1](/notes)', '<a href="HTTPS://a.b">it</a> S1'],
  ['[x](javascript:alert(1)) [file](notes.txt) <https://a.b>', 'x file &lt;https://a.b&gt;'],
  ['<b>x</b> <img src=x> AT&T', '&lt;b&gt;x&lt;/b&gt; &lt;img src=x&gt; AT&amp;T'],
  ['\\\\srv\\my_files\\_new, C:\\me\\.ssh, a\\_b', '\\\\srv\\my_files\\_new, C:\\me\\.ssh, a_b'],
  ['[1]: a\n#tag\n2026 was', '[1]: a #tag 2026 was'],
])('%s', (source, html) => {
  expect(drawn(source)).toBe(`<p>${html}</p>`)
})

// In the row with a tab, "b" is indented by 6 and "c" by 4. That is too little to nest below "b",
// which needs 8, but enough for "a", which needs 2, so both become its points. In the row with a
// js fence inside a markdown fence, three fences remain once the opening one is gone; the count is
// odd, so the last bare one goes too.
test.each([
  ['# Title\r\ntext\n---\nmore', '<h1>Title</h1><p>text</p><hr/><p>more</p>'],
  ['Why?\n• a\n• b\nSo', '<p>Why?</p><ul><li>a</li><li>b</li></ul><p>So</p>'],
  ['次回\n・資料\n・見積', '<p>次回</p><ul><li>資料</li><li>見積</li></ul>'],
  ['1. a\n  - b\n2. c', '<ol><li>a<ul><li>b</li></ul></li><li>c</li></ol>'],
  ['- a\n      - b\n\t- c', '<ul><li>a<ul><li>b</li><li>c</li></ul></li></ul>'],
  ['3. a\n4. b', '<ol start="3"><li>a</li><li>b</li></ol>'],
  [
    '- [x] done\n- [ ] open\n  - point\n- plain',
    '<ul><li>[x]done</li><li>[ ]open<ul><li>point</li></ul></li><li>[ ]plain</li></ul>',
  ],
  [
    '| Who | Fee |\n|---|--:|\n| Ben | 4 \\| 5 |\nSum',
    '<table><thead><tr><th>Who</th><th>Fee</th></tr></thead>' +
      '<tbody><tr><td>Ben</td><td>4 | 5</td></tr></tbody></table><p>Sum</p>',
  ],
  ['> a\nb', '<blockquote><p>a</p></blockquote><p>b</p>'],
  ['1. a\n   ```\n   - x\n     • y\n   ```', '<ol><li>a<pre><code>- x\n  • y\n</code></pre></li></ol>'],
  ['```markdown\n**a**\n```\n', '<p><strong>a</strong></p>'],
  ['```markdown\na\n```js\nb\n```\n```\n\nc', '<p>a</p><pre><code>b\n</code></pre><p>c</p>'],
  ['````\n```js\n  - a\n```\n````', '<pre><code>```js\n  - a\n```\n</code></pre>'],
])('%j', (source, html) => {
  expect(drawn(source)).toBe(html)
})

test('what shows while an answer streams stays', () => {
  const answer = `## Plan
**Ship** in *May*, ***not*** ~~June~~ [S1]. See [the plan](https://example.com/a_b) or \`a*b\`

- [ ] **「料金」**を送る。
1. run \`make\`

| a | b |
|---|---|
| 1 | **2** |

\`\`\`sh
echo **
\`\`\`
Done.`
  // Spaces go as well as tags, since a cut may fall before the block that brings the next line
  // break.
  const text = (html: string) => html.replace(/<[^>]*>|\s/g, '')
  const whole = text(drawn(answer))
  for (let end = 1; end < answer.length; end++) {
    const shown = text(drawn(answer.slice(0, end), true))
    // What shows at each cut must be the beginning of the finished text. An asterisk that shows
    // first and turns into emphasis later would fail here.
    expect(whole.slice(0, shown.length)).toBe(shown)
  }
})
