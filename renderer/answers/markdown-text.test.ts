/*
 * Renders MarkdownText to static HTML and compares it with the expected markup, after drawn has
 * cut it down to bare tags and chips.
 */
import { createElement } from 'react'
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test } from 'vitest'
import { MarkdownText } from './MarkdownText.tsx'

/** Without the frame and the attributes; a chip reads "‹key›". */
const drawn = (text: string, onPassage?: () => void) =>
  renderToStaticMarkup(createElement(MarkdownText, { text, onPassage }))
    .replace(/^<div[^>]*>|<\/div>$/g, '')
    .replace(/<button[^>]*>(.*?)<\/button>/g, '‹$1›')

// Zero names no line, so [0] vanishes without a chip, while the date stays as text because
// LINE_CITATION refuses it.
test.each([
  ['[3-5]', '‹3–5›'],
  ['one\ntwo', 'one<br/>two'],
  ['[2, 7]', '‹2›‹7›'],
  ['[0] of [2026-03-02]', ' of [2026-03-02]'],
  ['**Yes**[S4][8]`x`', '<strong>Yes</strong>‹S4›‹8›<code>x</code>'],
  ['**Ship in May [3][S1] soon**', '<strong>Ship in May ‹3›‹S1› soon</strong>'],
])('%s', (line, html) => {
  expect(drawn(line, () => {})).toBe(`<p>${html}</p>`)
})

test('a passage key is plain text where nobody can open it', () => {
  expect(drawn('[S4]')).toBe('<p>[S4]</p>')
})
