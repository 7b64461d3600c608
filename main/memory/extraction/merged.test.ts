/*
 * Checks that what the user decided about a memory outlives merging the meeting it came from. The
 * helper holds two meetings, lets the user's edit run on the active item, then holds a third
 * meeting with the lines of both and reads it again with a reply of its own. The tests compare
 * what is stored afterwards with that edit.
 */
import { expect, test } from 'vitest'
import { fact, promise, type Said, scripted } from '../../../tests/support/scripted-extraction.ts'
import { deleteItem, retractItem, updateItem } from '../edits/items.ts'

const OFFER = 'I will send Petra the offer by Friday'

/** One meeting, what the user makes of it, and then both read as a merged one, whose lines have ids of their own. */
async function merged(
  said: Said,
  makeOf: (memory: Awaited<ReturnType<typeof scripted>>, id: string) => unknown,
  again: Said,
) {
  const memory = await scripted()
  const { hold, readAgain, library, db } = memory
  await hold('one', 9, ['Me', 'Good morning'], said)
  await hold('two', '2026-03-10', ['Me', 'Once more'])
  const [id] = db.column("SELECT id FROM items WHERE status = 'active'")
  await makeOf(memory, id!)
  // Held with the speaker and the text only, so the scripted entry first reaches the model in the
  // reading after merged_from is set.
  await hold('merged', 9, ['Me', 'Good morning'], [said[0], said[1]], ['Me', 'Once more'])
  const data = library.get('merged')!
  data.metadata.merged_from = ['one', 'two']
  db.run(`UPDATE meetings SET extracted_hash = NULL WHERE id = 'merged'`)
  await readAgain('merged', ['Me', 'Good morning'], again, ['Me', 'Once more'])
  return memory
}

test.each(['Send Petra the offer', 'Deliver the offer for the spring campaign to Petra Kolb'])(
  'a promise that was kept stays so when its meeting is merged and it is read as "%s"',
  async wording => {
    const { db } = await merged(
      ['Me', OFFER, ...promise('self', 'Send Petra the offer', { due: '2026-03-13' })],
      ({ ctx }, id) => updateItem(ctx, { id, patch: { status: 'completed' } }),
      ['Me', OFFER, ...promise('self', wording, { due: '2026-03-13' })],
    )
    expect(db.column("SELECT status FROM items WHERE kind = 'commitment'")).toEqual(['completed'])
  },
)

test.each(['wrong', 'deleted'])(
  'what was %s in a meeting does not come back with the merged one',
  async how => {
    const { items, summaries } = await merged(
      ['Me', 'Bergen is where I live', ...fact('self', 'city', 'Bergen')],
      ({ ctx }, id) => (how === 'deleted' ? deleteItem(ctx, id) : retractItem(ctx, { id, reason: 'wrong' })),
      ['Me', 'Bergen is where I live', ...fact('self', 'city', 'the town of Bergen')],
    )
    // The new wording, "the town of Bergen", may neither be stored nor wait as a proposal.
    expect([items(), summaries()]).toEqual([[], []])
  },
)
