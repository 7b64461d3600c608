import { expect, test, vi } from 'vitest'
import type { MeetingNotes } from '../../../common/meeting.ts'
import { MeetingNotesGenerator } from './notes-generator.ts'

const earlier = { version: 1, source: 'consolidated', sections: [{ id: 'a' }] } as unknown as MeetingNotes

test('notes that could not be written anew are a failure, and the earlier ones stay', async () => {
  const saveNotes = vi.fn()
  const ask = vi.fn(async () => 'Sure, here you go!')
  const library = {
    saveNotes,
    loadNotes: async () => earlier,
    findMeeting: async () => ({}),
    getMeetingData: async () => ({
      metadata: { speakers: [], languages_detected: [] },
      utterances: [{ speaker_id: 0, text: 'We ship in May.', start: 0, end: 2 }],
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
  await expect(generator.generate('m', { force: true })).rejects.toMatchObject({ code: 'llm_incomplete' })
  expect(ask).toHaveBeenCalledTimes(2)
  expect(saveNotes).not.toHaveBeenCalled()

  ask.mockResolvedValue('## Launch\n- DECISION: Ship in May [1]')
  expect((await generator.generate('m', { force: true })).sections).toMatchObject([{ title: 'Launch' }])
})
