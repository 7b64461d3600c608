/*
 * Checks how a model's written reply becomes verified records, using a three-line transcript and
 * replies built as JSON. Most cases go through parseExtraction, which keeps an entry only if its
 * quote is found near the line it points to. The later tests take parsed items further: changes
 * told by a later window are applied to them, and the lists of several windows are merged into
 * one. Long transcripts are cut into overlapping windows in a test of their own.
 */
import { expect, test } from 'vitest'
import { quoteFoundIn } from '../../prompts/quotes.ts'
import { mergeExtractionWindows } from './merge-windows.ts'
import { normalizePartialDate, normalizeRef, parseExtraction, verifiedEvidence } from './parse-reply.ts'
import { readItemChanges, withItemChanges } from './said-before.ts'
import { extractionWindows } from './windows.ts'

/**
 * Each line starts at second 5, which is why a rendered line shows [00:05] and the evidence has
 * startSec 5.
 */
const line = (id: string, text: string) => ({ id, speakerId: 1, label: 'Ana', text, start: 5, end: 9 })
const window = {
  utterances: [
    line('a', 'Good morning.'),
    line('b', 'Let us begin.'),
    line('c', 'I’ll send the deck by Friday!!'),
  ],
}
/**
 * Valid as it stands, although its quote has a small i and a straight apostrophe where line c has
 * a capital and a curly one. Fields in `more` win, and one set to undefined vanishes in
 * JSON.stringify, which is how a case drops `evidence`.
 */
const item = (more: object = {}) => ({
  kind: 'commitment',
  subject: 'Ana',
  statement: 'Ana sends the deck',
  evidence: [{ u: 3, quote: "i'll send the deck" }],
  ...more,
})
const itemsOf = (text: string) => parseExtraction(text, window).items
/**
 * Every argument becomes an entry, so the "unknown kind" case also puts a null and a 7 into the
 * list, and neither may break the parser.
 */
const json = (...items: unknown[]) => JSON.stringify({ items })

test.each([
  ['plain', json(item()), 1],
  ['fenced, with prose', `Here {it} is:\n\`\`\`json\n${json(item())}\n\`\`\` Enjoy`, 1],
  ['cut off', json(item(), item()).slice(0, -20), 1],
  ['one line off', json(item({ evidence: [{ u: 'u2', quote: 'send the deck by Friday!' }] })), 1],
  ['two lines off', json(item({ evidence: [{ u: 1, quote: 'send the deck' }] })), 0],
  ['a line that does not exist', json(item({ evidence: [{ u: 900, quote: 'send the deck' }] })), 0],
  ['an invented quote', json(item({ evidence: [{ u: 3, quote: 'I will pay a million' }] })), 0],
  ['unsure', json(item({ confidence: 0.59 })), 0],
  ['an unknown kind', json(item({ kind: 'errand' }), null, 7), 0],
  ['a kind in capitals', json(item({ kind: 'Commitment' })), 1],
  ['a kind of the other list', json(item({ kind: 'opinion' })), 1],
  ['unsure, in quotes', json(item({ confidence: '0.4' })), 0],
  ['evidence that is no list', json(item({ evidence: { u: 'u3 [00:05]', quote: 'send the deck' } })), 1],
  [
    'a quote in the entry itself',
    json({ ...item({ evidence: undefined }), u: 3, quote: 'send the deck' }),
    1,
  ],
  ['a long quote far off', json(item({ evidence: [{ u: 90, quote: 'I’ll send the deck by Friday!!' }] })), 1],
  ['a quote with words left out', json(item({ evidence: [{ u: 3, quote: 'I’ll send … by Friday' }] })), 1],
  ['no JSON', 'I cannot help with that.', 0],
  ['thousands of entries', json(...Array.from({ length: 5000 }, () => item())), 80],
])('a reply that is %s', (_, text, count) => {
  expect(itemsOf(text)).toHaveLength(count)
})

// Fillers and punctuation may differ, but a number must match in full: 500 is no quote of 5,000.
// An ellipsis may skip "by Friday" but not "not", since that would turn a refusal into a promise.
test.each([
  ['I’ll, um, send it over, the deck.', "I'll send it over the deck", true],
  ['えーっと、明日までに資料を送ります。', '明日までに、資料を送ります', true],
  ['I will not send the deck.', 'I will send the deck', false],
  ['We paid 5,000 for the printer.', 'We paid 500 for the printer', false],
  ['The price is 5,000 euros.', 'The price is 500', false],
  ['I will not send the deck to Omar.', 'I will … send the deck', false],
  ['I will, by Friday, send the deck to Omar.', 'I will … send the deck', true],
])('of "%s" is "%s" a quote: %s', (said, quote, isQuote) => {
  // The quote is the first argument, the reverse of the order in the table.
  expect(quoteFoundIn(quote, said)).toBe(isQuote)
})

// Speaker ids run 0, 1, 0, so the first and third line belong to one person and "Mm." to another.
test('a sentence that others interrupt may be quoted as one', () => {
  const said = ['I will send', 'Mm.', 'the signed lease to Omar'].map((text, i) => ({
    ...line(`${i}`, text),
    speakerId: i % 2,
  }))
  const quote = 'I will send the signed lease'
  expect(verifiedEvidence([{ u: 1, quote }], { utterances: said })).toMatchObject([
    { utteranceId: '2', quote: 'the signed lease to Omar' },
  ])
  // Joining words of two speakers would credit one of them with what the other said, so it yields
  // no evidence.
  expect(verifiedEvidence([{ u: 1, quote: 'I will send Mm.' }], { utterances: said })).toEqual([])
})

// A date keeps as much as is valid: February 30 shrinks to its month. Five digits in a row are not
// read as the year 2026 with a 0 behind it.
test.each([
  ['Friday, 2026-03-06', '2026-03-06'],
  ['2026/3/6', '2026-03-06'],
  ['2026年3月6日', '2026-03-06'],
  ['2026-03', '2026-03'],
  ['2026-02-30', '2026-02'],
  ['Friday', null],
  ['20260', null],
])('the date %j is %j', (written, date) => expect(normalizePartialDate(written)).toBe(date))

test('fields are brought into form, and the evidence takes the line that holds the quote', () => {
  const [read] = itemsOf(
    json(item({ due: '2024-3-5 or so', valid_from: 'Now', confidence: 1.4, predicate: 'Next Step' })),
  )
  expect(read).toMatchObject({ due: '2024-03-05', validFrom: 'now', confidence: 1, predicate: 'next_step' })
  expect(read!.evidence).toMatchObject([{ utteranceId: 'c', startSec: 5 }])
  // A bare number gets the C and leading zeros go, while C1000 is refused. The arrow function
  // keeps map's index from arriving as a second argument.
  expect([3, 'c03', 'C1000'].map(value => normalizeRef(value))).toEqual(['C3', 'C3', null])
})

test('an earlier promise may be told of in either list', () => {
  // An entry needs either a C key or a statement to count. The last has neither, and the P1 entry
  // belongs to readItemChanges, so both must be missing from the result.
  const earlier = [
    { promise: 'C1', now: 'withdrawn' },
    { promise: null, now: 'taken over', by: 'Priya', statement: 'The deck' },
    { promise: 'C2', now: 'done', statement: 'The lease' },
    { promise: 'C3', now: 'moved', statement: 'The plan', due: '2026-05-04' },
    { promise: 'P1', now: 'withdrawn', statement: 'The offer' },
    { promise: null, now: 'withdrawn' },
  ].map(entry => ({ ...entry, u: 3, quote: 'send the deck' }))
  expect(parseExtraction(JSON.stringify({ earlier }), window)).toMatchObject({
    withdrawn: [{ ref: 'C1' }, { ref: null, by: 'Priya' }],
    completions: [{ ref: 'C2' }],
    reminders: [{ ref: 'C3', due: '2026-05-04' }],
  })
})

test('a later window answers a question and takes back a fact', () => {
  const kinds = ['fact', 'open_question', 'decision']
  // The order of the kinds sets the keys: the fact is P1, the question P2 and the decision P3.
  // withItemChanges compares items by identity, so both calls need this same array.
  const items = itemsOf(json(...kinds.map(kind => item({ kind, statement: kind }))))
  const earlier = [
    { promise: 'P1', now: 'withdrawn', u: 3, quote: 'send the deck' },
    { promise: 'P2', now: 'done', u: 3, quote: 'send the deck' },
  ]
  const changes = readItemChanges(JSON.stringify({ earlier }), items, window)
  expect(withItemChanges(items, changes).map(({ kind }) => kind)).toEqual(['decision'])
})

test('windows overlap by at most 30 lines, and an overlong line stands alone', () => {
  // A line of 296 characters costs about 80 tokens, so 100 fill the budget of 8,000. The last line
  // exceeds it alone.
  const lines = Array.from({ length: 200 }, (_, i) => line(`l${i}`, 'x'.repeat(i === 199 ? 40_000 : 296)))
  const windows = extractionWindows(lines)
  // The first window ends before l100 and the next steps back min(30, 50) lines, to l70.
  expect(windows.slice(0, 2).map(({ utterances }) => [utterances[0]!.id, utterances.length])).toEqual([
    ['l0', 100],
    ['l70', 100],
  ])
  expect(windows[1]!.lines[0]).toMatch(/^u1 \[00:05\] Ana: x/)
  // The third window holds l140 to l198. Stepping back 29 lines from l199 would exceed the budget
  // again, so the overlap is dropped.
  expect(windows.at(-1)!.utterances.map(({ id }) => id)).toEqual(['l199'])
  // no request is spent on lines that the window before held already
  const ends = windows.map(({ utterances }) => utterances.at(-1)!.id)
  expect(new Set(ends).size).toBe(ends.length)
})

test('what two windows both found is listed once, with the evidence of both', () => {
  const other = item({ confidence: 0.9, subject: 'ANA', evidence: [{ u: 2, quote: 'Let us begin' }] })
  const { items } = mergeExtractionWindows(
    [item(), other, item()].map(one => parseExtraction(json(one), window)),
  )
  // The first spelling of the subject stays, the highest confidence wins, and the third reply adds
  // no second copy of line c.
  expect(items).toMatchObject([
    { subject: 'Ana', confidence: 0.9, evidence: [{ utteranceId: 'c' }, { utteranceId: 'b' }] },
  ])
})

test('a line that two windows share gives each promise once, and two promises in like words stay two', () => {
  const promised = (statement: string, object: string, due: string | null, u = 3) =>
    item({ statement, object, due, evidence: [{ u, quote: u === 3 ? 'send the deck' : 'Let us begin' }] })
  // May and June differ in due date, so they stay apart despite their like wording. "Ana shares
  // June's deck" has June's date and line and is taken as the same promise, and the first wording
  // is kept.
  const { items } = mergeExtractionWindows(
    [
      json(
        promised('Ana sends the deck for May', 'deck', '2026-05-02'),
        promised('Ana sends the deck for June', 'deck', '2026-06-02'),
      ),
      json(
        promised("Ana shares June's deck", 'a deck', '2026-06-02'),
        promised('Ana books a room', 'room', null),
      ),
    ].map(reply => parseExtraction(reply, window)),
  )
  expect(items.map(({ statement }) => statement)).toEqual([
    'Ana sends the deck for May',
    'Ana sends the deck for June',
    'Ana books a room',
  ])
})

test('"the offer" for each person is a promise of its own, however windows name them', () => {
  const offer = (counterparty: string, u: number) =>
    item({
      statement: `Offer to ${counterparty}`,
      object: 'the offer',
      counterparty,
      evidence: [quotes[u - 1]],
    })
  const quotes = ['Good morning', 'Let us begin', 'send the deck'].map((quote, i) => ({ u: i + 1, quote }))
  const { items } = mergeExtractionWindows(
    [
      json(offer('Anna Berg', 1), offer('Tom', 2), offer('self', 1)),
      json(offer('the client', 2), offer('Anna', 3)),
    ].map(reply => parseExtraction(reply, window)),
  )
  expect(items.map(({ counterparty }) => counterparty)).toEqual(['Anna Berg', 'Tom', 'self'])
})
