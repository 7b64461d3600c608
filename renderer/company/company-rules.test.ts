/*
 * Checks the rules behind the company's views without rendering a component: error sentences, the
 * folding of agentic events, the history that is sent, neighbours in a contact's graph, notice
 * lines and dates. Several tests compare with English sentences from the text tables, so rewording
 * a text can fail them.
 */
import { expect, test } from 'vitest'
import type { CompanyChatEvent } from '../../common/company/chat-events.ts'
import { readContactDetail } from '../../common/company/directory.ts'
import { companyErrorCodes } from '../../common/company/errors.ts'
import { readNotices } from '../../common/company/identity.ts'
import { translateNow as t } from '../texts/translate.ts'
import { summarizeFields } from './agentic/summarize-fields.ts'
import { foldAgenticEvent, historyOf, withoutFailed } from './chat-turns.ts'
import { formatDate, formatMinutesShort } from './controls/formatters.ts'
import { companyErrorText } from './controls/texts.ts'
import { neighboursOf } from './directory/neighbours.ts'
import { noticeText } from './workspace/notice-text.ts'

test('every error code has a sentence of its own', () => {
  // A code that nobody defined yields the general sentence; a listed code without its own sentence
  // would yield the same and show up in the filtered list.
  const general = companyErrorText(t, 'never heard of')
  expect(
    [...companyErrorCodes, 'agent_failed', 'stream_interrupted'].filter(
      code => companyErrorText(t, code) === general,
    ),
  ).toEqual(['unavailable'])
})

test('steps are kept in order, and a result completes the newest open call', () => {
  // The result for step 3 comes first and without a call, so it creates both the step and a
  // finished call. Of the two open `find` calls the later one takes the count of 4.
  const events: CompanyChatEvent[] = [
    { type: 'tool_result', step: 3, tool: 'read', count: null, summary: '', error: 'gone' },
    { type: 'tool_call', step: 2, tool: 'find', args: { q: 'a' } },
    { type: 'tool_call', step: 2, tool: 'find', args: { q: 'b' } },
    { type: 'tool_result', step: 2, tool: 'find', count: 4, summary: '' },
  ]
  expect(events.reduce(foldAgenticEvent, [])).toMatchObject([
    { step: 2, calls: [{ done: false }, { args: { q: 'b' }, done: true, count: 4 }] },
    { step: 3, calls: [{ args: {}, done: true, error: 'gone' }] },
  ])
  // `meeting_ID` goes because the id pattern ignores case, and `nested` because a record reads as
  // empty. The limit of 0 stays, since it is tested as the text "0".
  expect(summarizeFields({ meeting_ID: 'x', query: 'q', nested: {}, limit: 0, tags: ['a', 'b'] })).toBe(
    'query: q · limit: 0 · tags: a, b',
  )
})

test('a failed answer is no part of the conversation, and its question only where questions may stand alone', () => {
  const turns = [
    { question: 'One?', content: 'Yes.', used: [1] },
    { question: 'Two?', content: 'Hal', error: 'network' },
  ]
  // The partial "Hal" appears in neither list.
  const texts = (answeredOnly?: boolean) => historyOf(turns, answeredOnly).map(({ content }) => content)
  expect([texts(), texts(true)]).toEqual([
    ['One?', 'Yes.', 'Two?'],
    ['One?', 'Yes.'],
  ])
  expect(withoutFailed(turns)).toEqual([turns[0], { question: 'Two?', content: '' }])
})

test('the edges to a neighbour add up', () => {
  // Edges count in both directions, so two add up for `a`. The one to `missing` has no node and
  // the one between `a` and `b` doesn't touch `me`, so neither shows in the result.
  const edges = [
    ['a', 'me', 'owns_account'],
    ['me', 'a', 'met_with'],
    ['me', 'b', 'reports_to'],
    ['me', 'b', 'odd'],
    ['me', 'missing', 'odd'],
    ['a', 'b', 'odd'],
  ]
  const { graph } = readContactDetail({
    graph: {
      nodes: ['me', 'a', 'b'].map(id => ({ id })),
      edges: edges.map(([from, to, kind]) => ({ from, to, kind, weight: 4 })),
    },
  })
  expect(neighboursOf(graph, 'me', t, 'en')).toMatchObject([
    { id: 'a', strength: 7, reasons: ['Account owner', 'Met in 4 meetings'] },
    { id: 'b', strength: 3, reasons: ['Their manager', 'Linked'] },
  ])
})

test('a notice shows the lines that belong to its kind', () => {
  const detail = {
    reason_type: 'legal_request',
    reason_text: 'Court',
    meeting_owner_name: 'Tom',
    category: 'hr',
  }
  const { notifications } = readNotices({
    notifications: [
      { kind: 'emergency.denied', detail },
      { kind: 'new', detail: { ...detail, reason_type: 'new' } },
    ],
  })
  expect(notifications.map(notice => noticeText(notice, t, 'en', []).lines)).toEqual([
    ['Reason: Legal request: Court', 'Category: hr', 'Meeting owner: Tom'],
    ['Category: hr'],
  ])
})

test("days are those of the computer's own clock", () => {
  // `Date` reads a time without an offset as local. Half past midnight would slip to 1 March in
  // zones east of Greenwich if it were turned into UTC on the way.
  expect(['2026-03-02T00:30:00', ''].map(time => formatDate(time, 'en'))).toEqual(['Mon, 2 Mar 2026', ''])
  // The lengths are in seconds: 20 still reads as one minute, and 150, which is 2.5 minutes, reads
  // as 3.
  expect([formatMinutesShort(20, 'en'), formatMinutesShort(150, 'ja')]).toEqual(['1 min', '3 分'])
})
