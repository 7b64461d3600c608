import { expect, test } from 'vitest'
import { buildCitations, normalizeHistoryCitations } from './citations.ts'
import { needsLookup, takeLookupMarker } from './lookup-marker.ts'
import { researchMarkerFilter, takeResearchMarker } from './research-marker.ts'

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
  const passages = new Map([
    ['S1', passage('[0:05] Speaker 2: Ship it: now\n[0:09] Ben: No')],
    ['S3', passage('No clock')],
  ])
  const { answer, citations } = buildCitations('Yes (S3, S1) [I2] and no [S7]\n', passages)
  expect(answer).toBe('Yes [S3][S1] and no')
  expect(citations).toMatchObject([
    { key: 'S1', speakerLabel: 'Speaker 2', quote: 'Ship it: now' },
    { key: 'S3', speakerLabel: 'Ben', quote: 'No clock' },
  ])
})

test('a group of history keys is rewritten only when all are known', () => {
  expect(normalizeHistoryCitations('(H1 and H2) (H1, H3)', ['H1', 'H2'])).toBe('[H1][H2] (H1, H3)')
})

test.each([
  ['One.\n\nTwo.\n<<RESEARCH: why?>>\n', 'One.\n\nTwo.', 'why?'],
  ['One.\n << research why?>>', 'One.', 'why?'],
  ['One.\n<<RESEARCH:>>', 'One.', null],
  ['One.\n<<RESEARCH: never closed', 'One.\n<<RESEARCH: never closed', null],
  ['<<OPEN>>', '<<OPEN>>', null],
])('the research marker of %j never shows, however the stream is cut', (answer, text, question) => {
  expect(takeResearchMarker(answer)).toEqual({ text, question })
  for (const pieces of [[answer], [...answer]]) {
    let shown = ''
    const filter = researchMarkerFilter(piece => {
      shown += piece
    })
    for (const piece of pieces) filter.push(piece)
    filter.end()
    expect(shown).toBe(text)
  }
})

test.each(['<<', '<<LOO', '<<LOOKUP>', '<<LOOKUP>>\n'])('the lookup marker %j is not shown', tail => {
  expect(takeLookupMarker(`Looking.\n${tail}`).text).toBe('Looking.')
})

test.each([
  ['What should I say right now?', 'Hm.\n<<LOOKUP>>', false],
  ['So far, has anything changed since last time?', 'Hm.\n<<LOOKUP>>', true],
  ['What is the budget?', 'The transcript does not mention it.', false],
  ['What was the budget last meeting?', 'The transcript does not mention it.', true],
])('"%s" answered with %j starts a lookup: %s', (question, answer, expected) => {
  expect(needsLookup(question, answer)).toBe(expected)
})
