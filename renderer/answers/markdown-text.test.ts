import { createElement } from 'react'
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test } from 'vitest'
import { MarkdownText } from './MarkdownText.tsx'

/** Without the frame and the attributes; a chip reads "‹key›". */
const drawn = (text: string, onPassage?: () => void) =>
  renderToStaticMarkup(createElement(MarkdownText, { text, onPassage }))
    .replace(/^<div[^>]*>|<\/div>$/g, '')
    .replace(/<button[^>]*>(.*?)<\/button>/g, '‹$1›')
    .replace(/<\/?span>/g, '')

test.each([
  ['[3-5]', '‹3–5›'],
  ['[2, 7]', '‹2›‹7›'],
  ['[0][1-2-3]', ''],
  ['*Ana* said _no_ to 5 * 3 * 2 and a_b_c', 'Ana said no to 5 * 3 * 2 and a_b_c'],
  ['**Yes**[S4][8]`x`', '<strong>Yes</strong>‹S4›‹8›<code>x</code>'],
  ['**Ship in May [3][S1] soon**', '<strong>Ship in May ‹3›‹S1› soon</strong>'],
  ['<script>[a](b)', '&lt;script&gt;[a](b)'],
])('%s', (line, html) => {
  expect(drawn(line, () => {})).toBe(`<p>${html}</p>`)
})

test('a passage key is plain text where nobody can open it', () => {
  expect(drawn('[S4]')).toBe('<p>[S4]</p>')
})

test('lists go on over blank lines, nest once, and end at a rule', () => {
  expect(drawn('  - a\n      - b\n\n3. c\n\n4) d\n---\n- - -\n## Head\n##### five')).toBe(
    '<ul><li>a<ul><li>b</li></ul></li></ul><ol start="3"><li>c</li><li>d</li></ol>' +
      '<ul><li>- -</li></ul><h2>Head</h2><p>##### five</p>',
  )
})
