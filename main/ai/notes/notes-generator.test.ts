/*
 * Checks when the notes generator writes notes and when it leaves the stored ones alone. Each test
 * runs the real generator on a fake library with one meeting of a single utterance, scripts the
 * model's answer and counts the calls of `saveNotes`.
 */
import { expect, test, vi } from 'vitest'
import type { MeetingNotes } from '../../../common/meeting.ts'
import { MeetingNotesGenerator } from './notes-generator.ts'

const earlier = { version: 1, source: 'consolidated', sections: [{ id: 'a' }] } as unknown as MeetingNotes

function start(ask: () => Promise<string>, notes: MeetingNotes | null, text: string) {
  const saveNotes = vi.fn()
  const library = {
    saveNotes,
    loadNotes: async () => notes,
    findMeeting: async () => ({}),
    getMeetingsList: async () => [{ id: 'm' }],
    getMeetingData: async () => ({
      metadata: { speakers: [], languages_detected: [] },
      utterances: [{ speaker_id: 0, text, start: 0, end: 2 }],
    }),
  }
  const generator = new MeetingNotesGenerator({
    ask,
    settings: { get: () => 'auto' as never },
    library: library as never,
    account: () => ({ userId: 'u', email: null, signal: new AbortController().signal }),
    selfName: () => null,
    onWritten: () => {},
  })
  return { generator, saveNotes }
}

test('notes that could not be written anew are a failure, and the earlier ones stay', async () => {
  // Prose without a heading or a list can't be read as notes. The generator asks a second time,
  // then fails without saving.
  const ask = vi.fn(async () => 'Sure, here you go!')
  const { generator, saveNotes } = start(ask, earlier, 'We ship in May.')
  await expect(generator.generate('m', { force: true })).rejects.toMatchObject({ code: 'llm_incomplete' })
  expect(ask).toHaveBeenCalledTimes(2)
  expect(saveNotes).not.toHaveBeenCalled()

  ask.mockResolvedValue('## Launch\n- DECISION: Ship in May [1]')
  expect((await generator.generate('m', { force: true })).sections).toMatchObject([{ title: 'Launch' }])
})

test.each<[string, MeetingNotes['source'] | null, number, boolean]>([
  ['notes begun during a short call', 'live', 20, true],
  ['notes that are finished', 'consolidated', 4000, false],
  ['a short call without notes', null, 20, false],
  ['a long meeting without notes', null, 4000, true],
])('after the meeting, %s: %s', async (_, source, characters, isWritten) => {
  // A null source stays null, which stands for a meeting without notes.
  const notes = source && { ...earlier, source }
  const ask = async () => '## Launch\n- DECISION: Ship in May [1]'
  // The length of the utterance is what makes the call short or long: 20 characters against 4000.
  const { generator, saveNotes } = start(ask, notes, 'x'.repeat(characters))
  await generator.finalize('m')
  expect(saveNotes).toHaveBeenCalledTimes(isWritten ? 1 : 0)
  await generator.finishRecent()
  // The fake `loadNotes` keeps returning the same notes whatever was saved, so live notes still
  // look unfinished and are written a second time. In the other cases `finishRecent` adds no
  // write.
  expect(saveNotes).toHaveBeenCalledTimes(source === 'live' ? 2 : Number(isWritten))
})
