import { expect, test } from 'vitest'
import { parseLlmJson, parseLlmList } from './model-json.ts'

const entry = { id: 'a', text: 'Send {it}, "now" ]' }

test.each([
  ['plain', JSON.stringify({ list: [entry] }), { list: [entry] }],
  [
    'in a fence, after prose with braces',
    `For {you} [3]:\n\`\`\`json\n${JSON.stringify({ list: [entry] })}\n\`\`\`\nDone {here}`,
    { list: [entry] },
  ],
  ['a bare list after a citation', `As in [3]: ${JSON.stringify([entry, entry])}`, { items: [entry, entry] }],
  ['two objects: the first', '{"action":"search"} {"action":"answer"}', { action: 'search' }],
  ['cut within an entry', '{"list":[{"u":1},{"u":2,"te', { list: [{ u: 1 }] }],
  ['a cut list', `Sure! [${JSON.stringify(entry)},{"id":`, { items: [entry] }],
  [
    'with a line break in a text',
    '{"answer":"He said \\"yes\\".\nThen left"}',
    { answer: 'He said "yes".\nThen left' },
  ],
  ['prose', 'I cannot help {with} that.', null],
])('JSON in a reply: %s', (_, reply, found) => expect(parseLlmJson(reply)).toEqual(found))

test('a list may stand in an object', () => {
  expect(parseLlmList('{"ops": [1, 2]}')).toEqual([1, 2])
  expect(parseLlmList('[3, 0]')).toEqual([3, 0])
  expect(parseLlmList('None.')).toEqual([])
})
