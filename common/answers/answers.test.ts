/*
 * Checks how the raw text of a model's answer becomes what a user sees: source keys are rewritten
 * and tied to transcript lines, and the markers for lookup and research are taken out.
 * buildCitations normalizes the keys itself, so its tests feed it unprepared text. The research
 * marker is read both from a whole answer and from a stream, and the two ways have to agree. The
 * fixtures are plain passages, built anew for each test that needs them.
 */
import { expect, test } from 'vitest'
import { buildCitations, normalizeHistoryCitations, normalizeSourceCitations } from './citations.ts'
import { needsLookup, takeLookupMarker } from './lookup-marker.ts'
import { researchMarkerFilter, takeResearchMarker } from './research-marker.ts'

/**
 * It starts at 5 seconds, so a line at [0:05] is its opening line, the one cited when no word of a
 * claim matches. "Ben" is the speaker only where no line can be parsed.
 */
const passage = (text: string) => ({
  meetingId: 'm',
  meetingTitle: 'Plan',
  meetingDate: '2024-01-01',
  utteranceId: 'u',
  startSec: 5,
  speakerLabels: ['Ben'],
  text,
})

test('only the passages that the model was given become citations', () => {
  // In S1 the first colon after the name ends the speaker, so "Ship it: now" stays whole. S3 has
  // no line with a clock, so its speaker and quote come from the passage itself.
  const passages = new Map([
    ['S1', passage('[0:05] Speaker 2: Ship it: now\n[0:09] Ben: No')],
    ['S3', passage('No clock')],
  ])
  const { answer, citations } = buildCitations('Yes (S3, S1) [I2] and no [S7]\n', passages)
  // The keys keep the order in which they were written, while the citations are sorted by number.
  expect(answer).toBe('Yes [S3][S1] and no')
  expect(citations).toMatchObject([
    { key: 'S1', speakerLabel: 'Speaker 2', quote: 'Ship it: now' },
    { key: 'S3', speakerLabel: 'Ben', quote: 'No clock' },
  ])
})

test('a citation leads to the line of its claim, and a further line of the same passage gets its own key', () => {
  // "Mm-hmm." is the opening line, so a citation at second 9 or 72 proves that a match was found
  // and not the fallback.
  const meeting = passage(
    [
      '[0:05] Ivan Dorn: Mm-hmm.',
      '[0:09] Ivan Dorn: The licence is forty thousand euros a year.',
      '[1:12] Mara: We are eighty percent done with the migration.',
      '[1:30] Mara: Excellent.',
      '[1:02:07] Ivan Dorn: 契約は来週の金曜日に送ります。',
    ].join('\n'),
  )
  // S9 is never cited, but as the highest key given it makes S10 the first one free for a further
  // line.
  const passages = new Map([
    ['S2', meeting],
    ['S9', passage('[0:07] Ben: Yes')],
  ])
  const lines = (text: string, ...rest: Array<Parameters<typeof buildCitations>[2] & object>) => {
    const { answer, citations } = buildCitations(text, passages, ...rest)
    return [answer, citations.map(({ key, startSec, speakerLabel }) => [key, startSec, speakerLabel])]
  }
  // "40,000" and "forty thousand" are both reduced to the term 40, and "80%" meets "eighty" as 80.
  // The third claim rests on a line already cited as S10, so it reuses that key.
  expect(
    lines('- The licence costs €40,000 [S2].\n- Mara said "eighty percent" [S2].\n- It is 80% done [S2].'),
  ).toEqual([
    '- The licence costs €40,000 [S2].\n- Mara said "eighty percent" [S10].\n- It is 80% done [S10].',
    [
      ['S2', 9, 'Ivan Dorn'],
      ['S10', 72, 'Mara'],
    ],
  ])
  // Nothing stands before the key, so the text after it is the claim. 1:02:07 is 3600 + 120 + 7 =
  // 3727 seconds.
  expect(lines('[S2]: 金曜日に契約を送ります')[1]).toEqual([['S2', 3727, 'Ivan Dorn']])
  // an answer in another language shares no words with its line, but can name its time
  expect(lines('8割が完了 [S2 1:12]。年4万 [S2 0:09, 0:30]。\n再び [S2, 01:12]')).toEqual([
    '8割が完了 [S2]。年4万 [S10]。\n再び [S2]',
    [
      ['S2', 72, 'Mara'],
      ['S10', 9, 'Ivan Dorn'],
    ],
  ])
  // neither the time of the passage nor one without a line says more than the words
  expect(lines('It costs 40,000 [S2 0:05] [S2 9:99].')[1]).toEqual([['S2', 9, 'Ivan Dorn']])
  // The Japanese claim shares no word with the line; the quote found earlier does, and its three
  // words add 30 to the score.
  const claims = [{ claim: 'Migration progress', keys: ['S2'], quote: 'eighty percent done' }]
  expect(lines('移行は八割です [S2]', claims)[1]).toEqual([['S2', 72, 'Mara']])
})

// Round brackets are rewritten only when they hold an S key, so "(N1)" stays text. Of several
// times after a key the first is kept.
test.each([
  ['a [S1, N1] [S1; I1] b', 'a [S1][N1] [S1][I1] b'],
  ['a [S1-S3] (S2 and S4)', 'a [S1][S2][S3] [S2][S4]'],
  ['the A road (N1), [S1–N2]', 'the A road (N1), [S1][N2]'],
  ['a 【S1†0:28】【S2 — 1:05】', 'a [S1 0:28][S2 1:05]'],
  ['a 【S1†source】【S2†L1-L3, S3†0:28】', 'a [S1][S2][S3 0:28]'],
  ['家賃（S1）、引っ越し［S2、S3 0:28］', '家賃[S1]、引っ越し[S2][S3 0:28]'],
  ['a [S1 at 12:05] [S2: 1:02:05, 1:03:00]', 'a [S1 12:05] [S2 1:02:05]'],
])('the keys in %j are written one by one', (text, expected) => {
  expect(normalizeSourceCitations(text)).toBe(expected)
})

test('a group of history keys is rewritten only when all are known', () => {
  expect(normalizeHistoryCitations('(H1 and H2) (H1, H3)', ['H1', 'H2'])).toBe('[H1][H2] (H1, H3)')
  // The range stays as written although all three keys are known, because the pattern for history
  // keys accepts no dash. A time after such a key is dropped.
  expect(normalizeHistoryCitations('[H1 12:05] [H1-H3]', ['H1', 'H2', 'H3'])).toBe('[H1] [H1-H3]')
})

test.each([
  ['One.\n\nTwo.\n<<RESEARCH: why?>>\n', 'One.\n\nTwo.', 'why?'],
  ['One.\n << research why?>>', 'One.', 'why?'],
  ['One.\n<<RESEARCH:>>', 'One.', null],
  ['**One.**\n`<<RESEARCH: why?>>`', '**One.**', 'why?'],
  ['One.\n<<RESEARCH: never closed', 'One.\n<<RESEARCH: never closed', null],
  ['<<OPEN>>', '<<OPEN>>', null],
])('the research marker of %j never shows, however the stream is cut', (answer, text, question) => {
  expect(takeResearchMarker(answer)).toEqual({ text, question })
  // Once in one piece and once character by character, where every prefix of the marker has to be
  // held back.
  for (const pieces of [[answer], [...answer]]) {
    let shown = ''
    const filter = researchMarkerFilter(piece => {
      shown += piece
    })
    for (const piece of pieces) filter.push(piece)
    // An unclosed marker is still held here, and only the end of the stream shows that it was
    // ordinary text.
    filter.end()
    expect(shown).toBe(text)
  }
})

// The first three tails are cut off in mid-marker, the last two are complete.
test.each(['<<', '<<LOO', '<<LOOKUP>', '<<LOOKUP>>\n', '`<< LOOKUP: budget >>`'])(
  'the lookup marker %j is not shown',
  tail => {
    expect(takeLookupMarker(`Looking.\n${tail}`).text).toBe('Looking.')
  },
)

// A question about the present moment overrules even a written marker. Without a marker, both the
// question and the "not found" wording have to point to earlier meetings, as the last two rows
// show.
test.each([
  ['What should I say right now?', 'Hm.\n<<LOOKUP>>', false],
  ['So far, has anything changed since last time?', 'Hm.\n<<LOOKUP>>', true],
  ['What is the budget?', 'The transcript does not mention it.', false],
  ['What was the budget last meeting?', 'The transcript does not mention it.', true],
])('"%s" answered with %j starts a lookup: %s', (question, answer, expected) => {
  expect(needsLookup(question, answer)).toBe(expected)
})
