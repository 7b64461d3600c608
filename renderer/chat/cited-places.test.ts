/*
 * Follows citations from storing to showing, across a new transcription that adds a line and
 * shifts the starts.
 */
import { expect, test } from 'vitest'
import type { HistoryPassage } from '../../common/answers/citations.ts'
import type { MeetingChatContext } from '../../common/meeting-chat.ts'
import { citableLines } from './citable-lines.ts'
import { citedPlaces } from './cited-places.ts'

const meeting = (...starts: number[]): MeetingChatContext => ({
  title: 'Plan',
  date: '2026-01-01T10:00:00Z',
  duration_seconds: 60,
  speakers: [],
  utterances: starts.map(start => ({ speaker_id: 0, text: `said at ${start}`, start })),
  summary: null,
  live: false,
})

test('a citation keeps its place when the lines and the passages are numbered anew', () => {
  const passages = ['H1', 'H2'].map(
    key => ({ key, text: key, speakerLabels: [] }) as unknown as HistoryPassage,
  )
  // The range is kept by its first line, H1 is left out as uncited, and 9 is dropped because there
  // are three lines.
  const places = citedPlaces('It moves [2-3], as before [H2]. Never [9].', meeting(0, 20, 40), passages)
  expect(places.map(({ key, quote }) => [key, quote])).toEqual([
    ['H2', 'H2'],
    ['2', 'said at 20'],
  ])
  const lines = citableLines(
    () => meeting(0, 10, 20.2, 40),
    key => key,
  )
  expect(lines.numberNow(2, places[1]!.startSec)).toBe(3)
  expect(lines.title(3)).toContain('said at 20.2')
})
