/*
 * Checks the small functions that name and classify an import, and the defaults that fill gaps in
 * a transcript.
 */
import { expect, test } from 'vitest'
import { importExtensionLabel, importFailureReason, importTitleFromPath } from './import-files.ts'
import { importTranscriptOf } from './transcribe-file.ts'

// A dot in a folder name is no ending, and neither is a leading dot. In the last row "a-bcdefgh"
// loses its hyphen and is cut to five characters.
test.each([
  ['/a/Call v1.2.MP3', 'Call v1.2', 'mp3'],
  ['C:\\a.b\\notes', 'notes', 'none'],
  ['/a/.m4a', '.m4a', 'none'],
  ['/a/  .wav', 'Imported meeting', 'wav'],
  ['/a/x.a-bcdefgh', 'x', 'abcde'],
])('%s has the title %s and the ending %s', (path, title, ending) => {
  expect([importTitleFromPath(path), importExtensionLabel(path)]).toEqual([title, ending])
})

test('failures are counted by their reason', () => {
  // The first message has both codes, and 422 wins.
  expect(['(401) (422)', 'failed (401)', 'NO_AUDIO', 'x'].map(importFailureReason)).toEqual([
    'no_audio',
    'signed_out',
    'no_audio',
    'transcribe',
  ])
})

test('a job without usable lines still has one speaker', () => {
  const empty = { utterances: [], speakers: [{ id: 0, label: 'Speaker 1' }], durationSec: 0 }
  expect(importTranscriptOf(undefined)).toEqual(empty)
  // The blank line's end at 9 doesn't count towards the duration.
  expect(importTranscriptOf([null, { transcript: ' ', end: 9 }])).toEqual(empty)
  expect(importTranscriptOf([{ transcript: ' Hi ', start: 2, speaker: 'x' }])).toMatchObject({
    utterances: [{ text: 'Hi', speaker_id: 0, start: 2, end: 2, language: 'ja' }],
    durationSec: 2,
  })
})
