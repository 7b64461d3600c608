/*
 * Checks the text that the meeting chat sends to the model and how its suggestions are read back.
 * The cases run on made-up meetings with evenly spaced lines, so the line that belongs to a time
 * can be worked out by hand.
 */
import { expect, test } from 'vitest'
import type { MeetingChatContext } from '../../common/meeting-chat.ts'
import { meetingChatBlocks, meetingChatMessages, meetingChatPrompt } from './chat-prompt.ts'
import { presentMomentSection } from './present-moment.ts'
import { questionExcerpts } from './question-excerpts.ts'
import { parseSuggestions, suggestNextPrompt } from './suggestions.ts'

/** A line every ten seconds. */
const meeting = (lines: number, text = 'words'): MeetingChatContext => ({
  title: 'Plan',
  date: '2026-01-01T10:00:00Z',
  duration_seconds: lines * 10,
  speakers: [{ id: 0, label: 'Me' }],
  utterances: Array.from({ length: lines }, (_, i) => ({ speaker_id: 0, text, start: i * 10 })),
  summary: null,
  live: true,
})

// Lines count from 1 and times from 0: 12:30 is 750 seconds, so 75 lines come before it and [76]
// starts there. The null cases hold lengths of time, clock times, ticket numbers, a wanted number
// of lines, or places that a meeting of 180 lines and 30 minutes doesn't have.
test.each([
  ['at 12:30', 'Line [76] at [12:30]'],
  ['３分２０秒', 'Line [21] at [03:20]'],
  ['ln. #2', 'Line [2] at [00:10].\n[1] '],
  ['7行目', 'Line [7] '],
  ['12分のところで何と言いましたか？', 'Line [73] at [12:00]'],
  ['録音の12分頃', 'Line [73] at [12:00]'],
  ['12分以降に決まったことは？', 'Line [73] at [12:00]'],
  ['10分〜12分', 'Line [73] at [12:00]'],
  ['What about #7?', 'Line [7] '],
  ['第7行', 'Line [7] '],
  ['最後の10分では何が話し合われましたか？', null],
  ['最初の30分の要点', null],
  ['あと5分で何を話しますか', null],
  ['15分の休憩は決まった？', null],
  ['チケット #42 はどうなった？', null],
  ['Was the 15 minute break agreed?', null],
  ['直近10分のまとめ', null],
  ['5分前に何と言いましたか？', null],
  ['30分の会議でしたか？', null],
  ['15時30分に始まりましたか？', null],
  ['Who said that the demo is at 3:30 pm?', null],
  ['Who has ticket #42?', null],
  ['3行でまとめて', null],
  ['at 45:10', null],
  ['12:75 or line 999', null],
])('the question "%s" gets its lines', (question, expected) => {
  const excerpts = questionExcerpts(meeting(180), question)
  // Two parts after the split mean that the expected text occurs exactly once.
  if (expected) expect(excerpts.split(expected)).toHaveLength(2)
  else expect(excerpts).toBe('')
})

test('the first two blocks stay the same while a meeting grows, and only the relay is asked to cache', () => {
  const [early, late] = [meetingChatBlocks(meeting(401), 'memory'), meetingChatBlocks(meeting(599), 'memory')]
  expect(late.slice(0, 2)).toEqual(early.slice(0, 2))
  expect(late[2]?.text).toContain('(lines 401 to 599)')
  const cached = (viaRelay: boolean) =>
    meetingChatMessages(meeting(401), '?', [], { viaRelay, memoryBlock: 'm', cacheBlock1: true }).map(
      ({ cache }) => cache,
    )
  expect(cached(true)).toEqual([true, undefined, undefined, undefined])
  expect(cached(false)).not.toContain(true)
})

test('a very long transcript loses its middle, at line ends', () => {
  // The lines alone come to a million characters, so more than a quarter has to go. The pattern
  // wants a full stop before the cut and a numbered line right after it.
  const prompt = meetingChatPrompt(meeting(1000, `${'x'.repeat(999)}.`))
  expect(prompt).toMatch(/\.\n\[\.\.\. transcript truncated.*\]\n\[\d+\] /)
  expect(prompt.length).toBeLessThan(730_000)
})

test('the present moment has three lines at least, and beyond them none older than two minutes', () => {
  // The meeting lasts 300 seconds, so these lines began 300, 200, 50 and 10 seconds ago. The
  // second is older than two minutes and stays only to make up three; the first drops out.
  const utterances = [0, 100, 250, 290].map(start => ({ speaker_id: 0, text: 'x', start }))
  expect(presentMomentSection({ ...meeting(30), utterances }).match(/\(.*? ago\) Me/g)).toEqual([
    '(3m 20s ago) Me',
    '(50s ago) Me',
    '(10s ago) Me',
  ])
})

test.each([
  ['自分', '"自分" is the Tavrine user'],
  ['Speaker 1', 'none of the speakers is known to be the Tavrine user'],
])('the model is told whether "%s" is the user', (label, told) => {
  const context = { ...meeting(3), speakers: [{ id: 0, label }] }
  for (const prompt of [meetingChatPrompt(context), suggestNextPrompt(context)])
    expect(prompt).toContain(told)
})

// The first reply keeps three of its seven entries: "a" repeats "A", the blank and the number
// don't count, and "D" comes after the third. A reply that was cut off gives none instead of
// throwing.
test.each([
  ['```json\n{"suggestions": ["A", "a", " ", 1, "B", "C", "D"]}\n```', ['A', 'B', 'C']],
  ['Here: ["A"]', ['A']],
  ['{"suggestions": "A"}', []],
  ['{"cut', []],
])('suggestions from %j', (reply, expected) => expect(parseSuggestions(reply)).toEqual(expected))
