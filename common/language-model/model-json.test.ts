/*
 * Runs replies as models write them through parseLlmJson and parseLlmList. The first gives one
 * object, from strict JSON, else from a loose reading, else from the entries and texts that can be
 * salvaged. The second builds on it and falls back to the separate objects of the reply.
 */
import { expect, test } from 'vitest'
import { parseLlmJson, parseLlmList } from './model-json.ts'

/**
 * The text holds braces, escaped quotes and a bracket, so counting brackets has to skip strings.
 */
const entry = { id: 'a', text: 'Send {it}, "now" ]' }

// In the citation case [3] is found first, but the later list has two entries and replaces it. An
// object ends the search at once, so of two the first counts.
test.each([
  ['plain', JSON.stringify({ list: [entry] }), { list: [entry] }],
  [
    'in a fence, after prose with braces',
    `For {you} [3]:\n\`\`\`json\n${JSON.stringify({ list: [entry] })}\n\`\`\`\nDone {here}`,
    { list: [entry] },
  ],
  ['after prose with a quote in brackets', 'Asked by [Ann "the boss" Berg]: {"u":2}', { u: 2 }],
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
  [
    'with a comma too many and remarks',
    '{\n  // the deck\n  "list": [{"u": 1,}, /* and */ {"u": 2},],\n}',
    { list: [{ u: 1 }, { u: 2 }] },
  ],
  [
    'with bare quotes in a text',
    '{"list":[{"text":"She said "no", then left","u":1},{"text":"5" screens"}]}',
    { list: [{ text: 'She said "no", then left', u: 1 }, { text: '5" screens' }] },
  ],
  ['as a call', '<tool_call>{"name":"reply","arguments":"{\\"u\\":2}"}</tool_call>', { u: 2 }],
  ['in typographic quotes', '{“text”: “Don’t wait”, “u”: 2}', { text: 'Don’t wait', u: 2 }],
  ['in the form of Python', '{"due": None, "done": True}', { due: null, done: true }],
  ['with marks escaped', String.raw`{"text": "It\'s 5 \* 3"}`, { text: String.raw`It's 5 \* 3` }],
])('JSON in a reply: %s', (_, reply, found) => expect(parseLlmJson(reply)).toEqual(found))

test('a list may stand in an object', () => {
  expect(parseLlmList('{"ops": [1, 2]}')).toEqual([1, 2])
  expect(parseLlmList('[3, 0]')).toEqual([3, 0])
  expect(parseLlmList('None.')).toEqual([])
})

test('entries may come one by one, also when they hold lists themselves', () => {
  // parseLlmJson stops at {"id":1}, which holds no list, so the objects are then read one by one.
  expect(parseLlmList('{"id":1}\n{"id":2}')).toEqual([{ id: 1 }, { id: 2 }])
  // Without the field, "keys" would pass for the list and give ["S1"].
  expect(parseLlmList('{"claim":"a","keys":["S1"]}', 'claim')).toEqual([{ claim: 'a', keys: ['S1'] }])
})

test('an entry that can’t be read costs none of the others, and no time', () => {
  const entries = Array.from({ length: 3_000 }, (_, i) => (i % 2 ? `{"u":${i}}` : '{"u" = "'))
  const start = performance.now()
  // The entry with the bare word is no JSON, but its braces close, so reading goes on behind them.
  expect(parseLlmJson(`{"list":[{"u":0},{"u": what},{"u":2}],"x`)).toEqual({ list: [{ u: 0 }, { u: 2 }] })
  parseLlmJson(`{"list":[${entries.join(',')}`)
  expect(performance.now() - start).toBeLessThan(1_000)
})
