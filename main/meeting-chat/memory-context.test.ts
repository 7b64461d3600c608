/*
 * Checks that a question about "last time" is answered from the latest earlier meeting with the
 * right people. Each case fills a test memory with 202 meetings and one decision from each, then
 * asks contextFor from a running meeting. The cases vary who is present, whom the question names
 * and its language.
 */
import { expect, test } from 'vitest'
import { learnedItem, openTestMemory, TEST_NOW } from '../../tests/support/memory.ts'
import { addDays } from '../memory/db/times.ts'
import { addEvidence } from '../memory/rows/evidence.ts'
import { updateItemRow } from '../memory/rows/items.ts'
import { chatMemoryAccess } from './memory-context.ts'

test.each([
  ['What did we decide last time?', ['Anna Berg'], 'Mill Lane'],
  ['What did we decide last time?', ['Anna Berg', 'Tom Reed'], 'Mill Lane'],
  ['What did we decide last time with Tom?', ['Anna Berg'], 'Oak Street'],
  ['前回は何を決めましたか？', ['Anna Berg'], 'Mill Lane'],
])('"%s" with %j there is answered from the last meeting with them', async (question, people, answer) => {
  const { ctx, db, saveMeeting, runJobs } = await openTestMemory()
  await ctx.identity.applyOps(
    ['Anna Berg', 'Tom Reed'].map(name => ({ op: 'upsertEntity', kind: 'person', name })),
  )
  const talk = Array.from(
    { length: 60 },
    () => ['Me', 'And how was the weekend, with all that rain?'] as const,
  )
  // The 200 Pier decisions echo the wording of the question and the two expected answers do not,
  // so matching words alone would lead to the wrong meeting.
  const decisions = [
    ...Array.from({ length: 200 }, (_, i) => ['Anna Berg', `We decided what we had to decide: Pier ${i}.`]),
    ['Tom Reed', 'Fine, Oak Street it is.'],
    ['Anna Berg', 'Fine, Mill Lane it is.'],
  ] as Array<[string, string]>
  // Index 200, with Tom, falls 30 days before the test's now and index 201, with Anna, 29 days
  // before.
  for (const [i, decision] of decisions.entries())
    saveMeeting({ id: `m${i}`, date: addDays(TEST_NOW, i - 230), lines: [...talk, decision, ...talk] })
  await runJobs()
  let former: string | undefined
  for (const [i, [, words]] of decisions.entries()) {
    const { id } = learnedItem(ctx, { subjectId: 'org:pier', kind: 'decision', statement: words })
    addEvidence(db, 'item', id, { meetingId: `m${i}`, startSec: 600, quote: words }, id)
    // Only the Pier decisions replace one another, so Pier 199, Oak Street and Mill Lane all stay
    // current.
    if (former && i < 200) updateItemRow(db, former, { status: 'superseded', supersededBy: id })
    former = id
  }
  const speakers = people.map((label, id) => ({
    id,
    label,
    entityId: `person:${label.toLowerCase().replace(' ', '-')}`,
  }))
  const running = { title: '', duration_seconds: 0, utterances: [], summary: null, live: true }
  const context = { ...running, meetingId: 'now', date: TEST_NOW, speakers }
  const { block } = await chatMemoryAccess(ctx).contextFor({
    requestId: 'r',
    question,
    messages: [],
    context,
  })
  expect(block).toContain(answer)
})
