/*
 * Tests the live notes, their grouping and the fallback highlights. The first three tests run the
 * note keeper on fake time against scripted replies, one tick a second, so the number of
 * utterances doubles as the clock. The other two feed a parsed reply or plain lines to the pure
 * functions and compare the result.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { applyNotesReply } from '../../common/meeting-notes/merge.ts'
import { parseNotesReply } from '../../common/meeting-notes/reply.ts'
import { bucketNotes } from './buckets.ts'
import { buildFallbackSections } from './highlights.ts'
import { RollingNotes } from './rolling-notes.ts'

afterEach(() => void vi.useRealTimers())

/** A meeting in which somebody says two words a second. Returns the seconds at which the model was asked. */
function meeting(replies: string[]) {
  // Has to come before `RollingNotes` is created, which reads the clock on construction.
  vi.useFakeTimers()
  vi.spyOn(console, 'warn').mockReturnValue()
  const utterances: Array<{ speaker_id: number; text: string; start: number }> = []
  const askedAt: number[] = []
  const askedFor: string[] = []
  const savePartial = vi.fn(async () => ({ success: true as const, data: undefined }))
  const left = new AbortController()
  const rolling = new RollingNotes({
    getContext: () =>
      ({ meetingId: 'm', utterances, speakers: [], duration_seconds: utterances.length }) as never,
    notes: {
      savePartial,
      // Hands out the scripted replies in order; once they run out, the model reports no change.
      rolling: async ({ language }) => {
        askedAt.push(utterances.length)
        askedFor.push(language)
        return { success: true, data: { text: replies.shift() ?? 'NO CHANGE', selfName: null } }
      },
    },
  })
  // Each second adds a line, moves the clock and then awaits the tick, so a reply has been applied
  // before the next second begins.
  async function talk(seconds: number, mostSpoken = 'en') {
    for (let i = 0; i < seconds; i++) {
      utterances.push({ speaker_id: 0, text: 'two 言葉', start: i })
      vi.advanceTimersByTime(1000)
      await rolling.tick(false, () => mostSpoken, left.signal)
    }
  }
  return { rolling, talk, askedAt, askedFor, savePartial, left }
}

test('notes stay in the language that they began in, though another one is spoken most later', async () => {
  // The first reply leaves the notes empty, so the second request picks the language again and
  // gets Japanese. From then on there are notes, and the third request keeps to it though English
  // leads.
  const { rolling, talk, askedFor } = meeting(['NO CHANGE', '## 計画\n- 出荷 [1]', '## Plan\n- Ship [99]'])
  await talk(45, 'en')
  await talk(60, 'ja')
  await talk(120, 'en')
  expect(askedFor).toEqual(['English', 'Japanese', 'Japanese'])
  expect(rolling.state.getState().language).toBe('ja')
})

test('replies in the wrong form leave the notes, are retried ever later, and are reported after three', async () => {
  const { rolling, talk, askedAt, savePartial } = meeting(['## Plan\n- Ship [1]', 'Sure!', '{}', ''])
  await talk(350)
  // The first reply is good. The next three fail at 165, 225 and 345, so the waits after a failure
  // grow from 60 to 120 seconds, and the third failure brings the fallback.
  expect(askedAt).toEqual([45, 165, 225, 345])
  expect(rolling.state.getState()).toMatchObject({ mode: 'fallback', sections: [{ title: 'Plan' }] })
  rolling.retry()
  await talk(1)
  // A retry is acted on at the next tick with new words, one second later, without waiting for the
  // schedule.
  expect(askedAt.at(-1)).toBe(351)
  expect(rolling.state.getState().mode).toBe('live')
  // The one save belongs to the first reply: failed replies and "NO CHANGE" store nothing.
  expect(savePartial).toHaveBeenCalledTimes(1)
})

test('a reply that comes after the meeting has ended is not stored over the final notes', async () => {
  const { talk, savePartial, left } = meeting(['## Plan\n- Ship'])
  // Aborting doesn't keep the tick from asking at 45 seconds; it is the reply that gets dropped.
  left.abort()
  await talk(45)
  expect(savePartial).not.toHaveBeenCalled()
})

test('bullets are sorted by importance and owner, and sub-bullets follow their parent', () => {
  const reply =
    '## A\n- ACTION @Ann: a\n- DECISION: d\n  - part\n- p\n## B\n- ACTION @Sam: s\n- ACTION @Ann: b'
  const { sections } = applyNotesReply([], null, parseNotesReply(reply, [{ id: 2, label: 'Ann' }], null)!, 0)
  const shown = bucketNotes(sections).map(({ groups }) =>
    groups.map(({ key, bullets }) => `${key} ${bullets.map(({ text }) => text)}`),
  )
  // Ann is a known speaker and Sam isn't, hence `id:2` beside `name:sam`. Her actions from both
  // topics join, and "part" stays with its decision.
  expect(shown).toEqual([['__ungrouped__ d,part'], ['id:2 a,b', 'name:sam s'], ['__ungrouped__ p']])
})

test('highlights are the longest sentence of each long paragraph, by ten minutes', () => {
  const text = 'Right. we should really move the launch to the second week of March. Yes.'
  const lines = [
    { speaker_id: 0, text: 'Short.', start: 1 },
    { speaker_id: 1, text, start: 5 },
    { speaker_id: 0, text, start: 610 },
  ]
  expect(buildFallbackSections(lines, 700, (from, to) => `${from}-${to}`)).toMatchObject([
    {
      title: '00:00-10:00',
      bullets: [{ cite: 2, speakerId: 1, text: expect.stringMatching(/^We should.*March\.$/) }],
    },
    { title: '10:00-11:40', bullets: [{ cite: 3 }] },
  ])
})
