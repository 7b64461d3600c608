/*
 * Pins down by example how the memory rules judge wording: whether a quote puts a job in the past,
 * whether two promises may be one, and which words can be a name. The table rows hold the inputs
 * and, where the answer varies, the expected result. The rules are called directly on short
 * phrases, so the rows share no state and can run in any order.
 */
import { expect, test } from 'vitest'
import type { EvidenceRef } from '../../../common/memory/records.ts'
import { soundsLikePastJob } from './employment-tense.ts'
import { isWrittenLikeName, mayBeName } from './plausible-names.ts'
import { promiseTerms } from './promise-terms.ts'
import { mayBeSamePromise } from './same-promise.ts'
import { replaceSelfWord } from './statements.ts'

// The answer belongs to the name, not to the quote: the first two rows share one sentence and
// differ in result. Somebody else's leaving, as in "when Petra left", must not end the job.
test.each([
  ['I used to be at Mizuho and now I run Harbor Labs', 'Harbor Labs', false],
  ['I used to be at Mizuho and now I run Harbor Labs', 'Mizuho', true],
  ['She worked for Acme', 'Acme', true],
  ['It was my last day at Acme', 'Acme Ltd', true],
  ['I was the head of sales', 'head of sales', true],
  ['アクメで3年くらい働きました', 'アクメ', true],
  ['I’ve worked at Acme since 2019', 'Acme', false],
  ['I left the bank to start at Vogt Kunststoffe', 'Vogt Kunststoffe', false],
  ['I joined Vogt when Petra left', 'Vogt', false],
  ['When Petra left I joined Vogt', 'Vogt', false],
  ['Since my boss quit I run sales at Vogt', 'Vogt', false],
  ['I became head of sales after Jürgen left', 'head of sales', false],
  ['Vogt took me on after I quit teaching', 'Vogt', false],
  ['Acme, you know', 'Acme', false],
])('"%s" tells of a past job (%s): %s', (quote, name, past) => {
  expect(soundsLikePastJob([quote], name)).toBe(past)
})

// Two promises are told apart only if both sides have a mark the other lacks, so "the draft" may
// still be "the second draft". A "may" that is a verb must not clash with March.
test.each([
  ['the sales report for October', 'the November sales report', false],
  ['10月の売上レポート', '11月の売上レポート', false],
  ['invoice 1042', 'invoice 1043', false],
  ['the first draft', 'the second draft', false],
  ['the draft', 'the second draft', true],
  ['chapter one of the handbook', 'chapter two of the handbook', false],
  ['手引きの第一章', '手引きの第二章', false],
  ['the drawings for Lot B', 'the drawings for Lot C', false],
  ["Monday's minutes", "Thursday's minutes", false],
  ['A案の図面', 'B案の図面', false],
  ['英語版のパンフレット', '中国語版のパンフレット', false],
  ['the report for May by June 3', 'the report for May', true],
  ['the slides, as I may have said', 'the slides from March', true],
])('"%s" and "%s" may be one promise: %s', (a, b, same) => {
  // Only the first promise has a due date, so the dates never clash and the marks decide. In "the
  // report for May by June 3" the 3 and the June match that date and are taken out, which leaves
  // May on both sides.
  expect(mayBeSamePromise({ text: a, dueDate: '2026-06-03' }, { text: b })).toBe(same)
})

// The name is passed in as well, since only one side of some pairs has it.
test.each([
  ['Ben Lee sends the 2027 budget', 'Ben Lee will send the budget for 2027'],
  ['Ben Lee orders the windows', 'The windows were ordered'],
  ['広報写真は来週になります', 'Ben Leeさんが広報写真を送付する'],
  ['会議のまとめ', 'Ben Leeが会議のまとめを準備して渡すと約束した'],
])('"%s" and "%s" are in the same words', (a, b) => {
  // Sorted because the two wordings put the same terms in a different order.
  expect(promiseTerms(a, ['Ben Lee']).sort()).toEqual(promiseTerms(b, ['Ben Lee']).sort())
})

test.each([
  ...['Petra de Vries', 'Mohammed bin Salman', 'Łukasz Nowak', 'Šárka Nová', 'Zoë O’Neil', '田中'],
  ...['adidas', 'The Body Shop', 'Marks and Spencer', 'Bank of Kyoto', '3M', 'X7', '1&1', 'IT', 'Site A'],
])('%s may be a name', name => {
  expect(mayBeName(name)).toBe(true)
})

// Case and digits matter: "it" fails where "IT" passes above, and "2026" fails where "3M" passes.
test.each(['the client', 'A client', 'it', 'Okay, well', 'クライアント', '2026', 'x', '"Nora"'])(
  '%s is no name',
  name => {
    expect(mayBeName(name)).toBe(false)
  },
)

// German writes ordinary nouns with a capital too, so the capital alone doesn't make "Finanzamt" a
// name.
test.each([
  ['Telemax', 'Telemax will 100 Euro', true],
  ['Finanzamt', 'Das Finanzamt will 100 Euro', false],
])('%s in "%s" is written like a name: %s', (name, quote, isName) => {
  expect(isWrittenLikeName(name, [{ quote } as EvidenceRef])).toBe(isName)
})

test('"self" in a statement becomes the name', () => {
  // The name holds "$&", which a plain replacement string would turn into the matched text. A
  // lower-case "self" is replaced only at the start, and "self-service" is left whole.
  expect(replaceSelfWord("self's plan for self-service pleased Self and self", 'A$&a')).toBe(
    "A$&a's plan for self-service pleased A$&a and self",
  )
})
