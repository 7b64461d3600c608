/*
 * Pins down three rules that need no library: which format the first bytes of a recording suggest,
 * how a meeting's folder is named, and when a new transcript may not silently replace the old one.
 * The guard is fed with small made-up transcripts in which only speakers and times matter.
 */
import { expect, test } from 'vitest'
import { detectAudioFormat } from './media-format.ts'
import { getMeetingFolderName } from './meeting-folder.ts'
import { replacementGuard } from './replacement-guard.ts'

// Input that is empty or ends before its signature is complete falls back to mp3.
test.each([
  ['\x1a\x45\xdf\xa3', 'webm'],
  ['\x1a\x45\xdf\xa3\xa3\x42\x82\x88matroska', 'mkv'],
  ['RIFF....WAVE', 'wav'],
  ['RIFF....AVI LIST', 'avi'],
  ['fLaC\0\0\0\x22', 'flac'],
  ['\xff\xf1\x50\x80', 'aac'],
  ['ID3\x04', 'mp3'],
  ['\xff\xfb\x90\x00', 'mp3'],
  ['OggS', 'ogg'],
  ['\x30\x26\xb2\x75\x8e\x66', 'wma'],
  ['#!AMR\n', 'amr'],
  ['FORM....AIFFCOMM', 'aiff'],
  ['\0\0\0\x20ftypM4A ', 'm4a'],
  ['\0\0\0\x20ftypM4B ', 'm4a'],
  ['\0\0\0\x20ftypisom', 'mp4'],
  ['\0\0\0\x20ftypM4', 'mp3'],
  ['Og', 'mp3'],
  ['', 'mp3'],
])('%j is %s', (bytes, format) => {
  // With latin1 each character up to \xff becomes one byte; utf8 would turn the higher ones into
  // two.
  expect(detectAudioFormat(Buffer.from(bytes, 'latin1'))).toBe(format)
})

test('a folder is named in local time, also for a date that is none', () => {
  // The date is built from local parts, so the expected name holds in every time zone.
  expect(getMeetingFolderName(new Date(2026, 0, 5, 9, 7))).toBe('Tavrine_Meeting_2026-01-05_09-07')
  expect(getMeetingFolderName('../../etc')).toMatch(/^Tavrine_Meeting_\d{4}-\d\d-\d\d_\d\d-\d\d$/)
})

/** Seconds of talk for each speaker. */
const talk = (...seconds: number[]) => seconds.map((end, speaker_id) => ({ speaker_id, start: 0, end }))

/** Lines of ten seconds, one after the other. */
const turns = (...ids: number[]) =>
  ids.map((speaker_id, i) => ({ speaker_id, start: i * 10, end: i * 10 + 9 }))
/** Live text was interrupted during the line before the last one. */
const withGap = (lines: ReturnType<typeof turns>) =>
  lines.toSpliced(-2, 2, { ...lines.at(-1)!, gapBefore: 11 } as (typeof lines)[number])

// The last column tells whether the replacement is refused. Going from 50/50 to 60/40 seconds
// passes, while 65/35 is refused as too much talk changing hands.
test.each([
  ['two speakers become one', talk(5, 5), talk(10), true],
  ['there was one only', talk(10), talk(10), false],
  ['one of two talks a little more', talk(50, 50), talk(60, 40), false],
  ['one of two talks much more', talk(50, 50), talk(65, 35), true],
  ['a third speaker is found', talk(5, 5), talk(4, 3, 3), false],
  ['times are missing', talk(Number.NaN, 0), talk(0, 0), false],
  ['two speakers take turns, and become one', turns(0, 1, 0, 1), turns(0, 0, 0, 0), true],
  [
    'a reconnect had made three people five',
    turns(0, 1, 2, 1, 0, 3, 4, 3),
    turns(0, 1, 2, 1, 0, 1, 2, 1),
    false,
  ],
  ['it has the text of a gap', withGap(turns(0, 1, 2, 0, 1)), turns(0, 1, 1, 0, 1), false],
  ['it has the text of a gap, all from one voice', withGap(turns(0, 1, 0, 1)), turns(0, 0, 0, 0), true],
  ['nothing was there', [], talk(1), false],
  ['nothing is left', talk(1, 1), [], false],
])('a new transcript when %s', (_, before, after, isRefused) => {
  expect(replacementGuard(before, after)).toBe(isRefused)
})

test.each([
  ['in a short line', [...turns(0, 1, 0, 1), { speaker_id: 2, start: 40, end: 40.5 }], turns(0, 1, 0, 1)],
  ['before a gap', withGap(turns(0, 1, 2, 0, 1)), turns(0, 1, 1, 0, 1)],
])('a name that was heard %s is not lost without a question', (_, before, after) => {
  // The ids are the positions, so Zoë is speaker 2, the voice missing from both new transcripts.
  const speakers = ['Me', 'Speaker 2', 'Zoë'].map((label, id) => ({ id, label }))
  expect(replacementGuard(before, after, { speakers })).toBe(true)
  // Without a label for speaker 2, losing that voice needs no question.
  expect(replacementGuard(before, after, { speakers: speakers.slice(0, 2) })).toBe(false)
})
