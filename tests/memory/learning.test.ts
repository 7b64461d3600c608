/*
 * Follows three meetings from transcript to memory: jobs read them, some findings are stored at
 * once and others wait as proposals, the user accepts those, and undo takes single steps back.
 * `known` takes a snapshot of everything that could change, and the test compares snapshots to
 * show that reading a meeting again adds nothing. The steps build on each other in one database,
 * so their order matters.
 */
import { expect, test } from 'vitest'
import { replyForms } from '../../local-services/language-model/reply-forms.ts'
import type { LlmUsage } from '../../main/ai/llm-usage.ts'
import { undo } from '../../main/memory/edits/undo.ts'
import { runExtract } from '../../main/memory/extraction/extract-meeting.ts'
import { decideProposal, listProposals } from '../../main/memory/review/proposals.ts'
import { isUndecided } from '../../main/memory/rows/proposals.ts'
import { openTestMemory, type TestMeeting } from '../support/memory.ts'

/**
 * Together these tell a story: a promise and a role, then the promise kept, then a new role that
 * replaces the old one.
 */
const MEETINGS: TestMeeting[] = [
  {
    id: 'kickoff',
    date: '2026-03-02T10:00:00.000Z',
    lines: [
      ['Maya Lind', 'I am the product manager at Harbor Labs. I will send the budget forecast by Friday.'],
      ['Me', 'We decided to start with Harbor Labs in April.'],
    ],
  },
  {
    id: 'follow-up',
    date: '2026-03-06T10:00:00.000Z',
    lines: [
      ['Maya Lind', 'I have sent the budget forecast this morning.'],
      ['Me', 'Thank you.'],
    ],
  },
  {
    id: 'review',
    date: '2026-03-09T10:00:00.000Z',
    lines: [['Maya Lind', 'I am now the head of product at Harbor Labs.']],
  },
]

test("three meetings, read by the local services' model, become memory that the user has the last word on", async () => {
  const { ctx, db, saveMeeting, runJobs } = await openTestMemory({
    llm: {
      // Answers with the first reply form that recognises the request. The system prompt may be a
      // string or a list of blocks, of which the first is used.
      async complete({ system, user }) {
        const request = {
          user,
          stream: false,
          system: typeof system === 'string' ? system : system[0]!.text,
        }
        return {
          text: replyForms.find(form => form.asks(request))!.reply(request),
          usage: { usd: 0 } as LlmUsage,
        }
      },
    },
  })
  const waiting = () =>
    listProposals(ctx)
      .flatMap(({ changes }) => changes.filter(isUndecided).map(({ summary }) => summary))
      .sort()
  // Evidence is counted as well, so a second reading that only added a quote to a known item would
  // also show.
  const known = () => ({
    items: db.column(
      `SELECT status || ': ' || statement || COALESCE(', due ' || due_date, '') FROM items ORDER BY 1`,
    ),
    relations: db.column(`SELECT from_id || ' ' || type || ' ' || to_id FROM relations`),
    quotes: db.scalar('SELECT COUNT(*) FROM evidence'),
    waiting: waiting(),
  })
  // Calls the extraction directly instead of through the jobs, so the meeting is read again
  // although it hasn't changed.
  async function expectNothingFromReadingAgain(ids: string[]) {
    const before = known()
    for (const id of ids) await runExtract(ctx, id)
    expect(known()).toEqual(before)
  }
  const all = MEETINGS.map(({ id }) => id)
  for (const meeting of MEETINGS) {
    saveMeeting(meeting)
    await runJobs()
  }

  expect(waiting()).toEqual(
    expect.arrayContaining([
      'Mark done: Maya Lind will send the budget forecast by Friday',
      'Maya Lind role: head of product (was product manager)',
      'New organization: Harbor Labs',
    ]),
  )
  await expectNothingFromReadingAgain(all)
  // the changes that wait must still find their items when only the first meeting is read again
  await expectNothingFromReadingAgain(['kickoff'])

  for (const { id, changes } of listProposals(ctx).reverse()) {
    await decideProposal(ctx, {
      proposalId: id,
      decisions: changes.map(({ changeId }) => ({ changeId, action: 'accept' })),
    })
  }
  // "By Friday" was said on Monday 2 March 2026, which makes the due date 2026-03-06. The old role
  // isn't deleted but stays as superseded.
  expect(known()).toMatchObject({
    items: [
      'active: Maya Lind is head of product at Harbor Labs',
      'active: We decided to start with Harbor Labs in April',
      'completed: Maya Lind will send the budget forecast by Friday, due 2026-03-06',
      'superseded: Maya Lind is product manager at Harbor Labs',
    ],
    relations: ['person:maya-lind works_at org:harbor-labs'],
    waiting: [],
  })
  await expectNothingFromReadingAgain(all)
  await runJobs()
  expect(db.column(`SELECT text FROM entity_summaries WHERE entity_id = 'person:maya-lind'`)[0]).toContain(
    'Harbor Labs',
  )

  // The highest audit id is the newest entry, so this gives the token of the latest change of that
  // kind.
  const lastToken = (op: string) =>
    db.column('SELECT undo_token FROM audit WHERE op = ? ORDER BY id DESC', op)[0]!
  for (const op of ['accept_complete_item', 'accept_create_relation', 'create_item'])
    await undo(ctx, { undoToken: lastToken(op) })
  // Just the three steps are taken back: the promise is open again, the relation is gone and so is
  // the decision about April. The accepted change of role stays.
  expect(known()).toMatchObject({
    items: [
      'active: Maya Lind is head of product at Harbor Labs',
      'active: Maya Lind will send the budget forecast by Friday, due 2026-03-06',
      'superseded: Maya Lind is product manager at Harbor Labs',
    ],
    relations: [],
  })
})
