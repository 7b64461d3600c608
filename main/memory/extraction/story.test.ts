/*
 * Plays four invented meetings through the whole memory with a scripted model in place of a real
 * one, then compares what is stored with a fixed set of notes. Each meeting has two readings that
 * tell the same things in different words, order and predicates. Holding a meeting saves it and
 * runs the jobs, and proposals are accepted where a user would decide. One test goes forward in
 * time and then reads everything again, while the other starts with the newest meeting.
 */
import { expect, test } from 'vitest'
import { openTestMemory } from '../../../tests/support/memory.ts'
import type { LlmUsage } from '../../ai/llm-usage.ts'
import { merge, unmerge } from '../contacts/merge.ts'
import type { ItemRow } from '../db/row-types.ts'
import { retractItem } from '../edits/items.ts'
import { decideProposal, listProposals } from '../review/proposals.ts'
import { isUndecided } from '../rows/proposals.ts'
import { commitmentStateOf } from '../rows/record-views.ts'
import { runExtract } from './extract-meeting.ts'

/**
 * `u` is the number of the spoken line, counted from 1.
 */
type Entry = Record<string, unknown> & { u: number }
type Reply = Record<string, Entry[]>

interface Held {
  id: string
  date: string
  lines: Array<[speaker: string, words: string]>
  /** What a model answers at the first reading, and in other words at the second. `key` finds what the prompt lists. */
  readings: Array<(key: (words: RegExp) => string | null) => Reply>
}

/**
 * Subject and owner are the same person, and the promise is always made to the user.
 */
const commitment = (u: number, owner: string, statement: string, object: string, due: string | null) => ({
  ...{ u, kind: 'commitment', subject: owner, owner, counterparty: 'self', predicate: 'deliverable' },
  ...{ statement, object, due },
})
/**
 * The start of the predicate picks the kind: "fee:month" gives a price, "role" a fact. `known`
 * carries the key of an entry listed in the prompt, or null when there is none.
 */
const fact = (
  u: number,
  subject: string,
  predicate: string,
  object: string,
  statement: string,
  known: string | null = null,
) => ({
  ...{ u, kind: /^(?:price|fee)/.test(predicate) ? 'price' : 'fact' },
  ...{ subject, predicate, object, statement, known },
})
const worksAt = (u: number, from: string, to: string) => ({ u, from, to, type: 'works_at', valid_to: null })

/**
 * Oldest first, and the tests rely on that order when they pick meetings by index. Between two
 * readings the line and the due date of a promise stay the same while statement and object change,
 * so rereading must recognize a promise without relying on its words.
 */
const MEETINGS: Held[] = [
  {
    id: 'october',
    date: '2026-10-05T08:00:00.000Z',
    lines: [
      ['Speaker 2', "I'll send you the signed contract by October 16."],
      ['Me', 'Fine. The retainer is 4,000 euros a month.'],
      ['Ben Lee', "I'm head of design, and the sales report for September is yours by Friday."],
      ['Ben Lee', 'I live in Oslo now.'],
      ['Tom Okafor', 'You get the performance tests from me by October 23.'],
      ['Petra de Vries', 'I left the bank to start at Vogt Kunststoffe.'],
    ],
    readings: [
      key => ({
        relations: [worksAt(6, 'Petra de Vries', 'Vogt Kunststoffe')],
        items: [
          commitment(
            5,
            'Tom Okafor',
            'Tom Okafor does the performance tests',
            'performance tests',
            '2026-10-23',
          ),
          commitment(
            1,
            'Speaker 2',
            'Speaker 2 will send Ada the signed contract',
            'signed contract',
            '2026-10-16',
          ),
          fact(
            2,
            'self',
            'price:retainer',
            '4,000 euros a month',
            'The retainer is 4,000 euros a month',
            key(/retainer|monthly/),
          ),
          fact(3, 'Ben Lee', 'role', 'head of design', 'Ben Lee is head of design'),
          commitment(
            3,
            'Ben Lee',
            'Ben Lee delivers the sales report for September',
            'sales report',
            '2026-10-09',
          ),
          fact(4, 'Ben Lee', 'location', 'Oslo', 'Ben Lee lives in Oslo'),
        ],
      }),
      key => ({
        relations: [worksAt(6, 'Petra de Vries', 'Vogt')],
        items: [
          commitment(5, 'Tom Okafor', 'The tests of the performance come from Tom', 'tests', '2026-10-23'),
          fact(4, 'Ben Lee', 'location', 'Oslo, Norway', 'Ben Lee has moved to Oslo'),
          fact(3, 'Ben Lee', 'role', 'Head of the design team', 'Ben Lee heads design'),
          commitment(
            3,
            'Ben Lee',
            "September's sales figures come from Ben Lee",
            'September figures',
            '2026-10-09',
          ),
          commitment(
            1,
            'Anna Berg',
            'Anna Berg sends the contract once it is signed',
            'the contract',
            '2026-10-16',
          ),
          fact(
            2,
            'self',
            'fee:month',
            '€4,000 per month',
            'Ada charges €4,000 per month as a retainer',
            key(/3,500/),
          ),
        ],
      }),
    ],
  },
  {
    id: 'later-in-october',
    date: '2026-10-19T08:00:00.000Z',
    lines: [
      ['Anna Berg', 'The contract moves to October 30, legal still has it.'],
      ['Me', 'Then we go down to 3,500 for the retainer.'],
      ['Ben Lee', 'The September numbers went to your inbox; October is yours by November 6.'],
      ['Tom Okafor', "I hand over to Priya Nair. She'll do the performance tests by October 30."],
    ],
    readings: [
      key => ({
        earlier: [
          {
            u: 4,
            promise: key(/performance/),
            now: 'taken over',
            by: 'Priya Nair',
            statement: 'The performance tests',
            owner: 'Tom Okafor',
          },
        ],
        reminders: [
          {
            u: 1,
            commitment: key(/contract/),
            statement: 'The contract moves',
            owner: 'Anna Berg',
            due: '2026-10-30',
          },
        ],
        completions: [
          { u: 3, commitment: key(/September/), statement: 'The September sales report', owner: 'Ben Lee' },
        ],
        items: [
          fact(
            2,
            'self',
            'price:monthly_retainer',
            '3,500 euros a month',
            'The retainer goes down to 3,500 euros a month',
            key(/4,000/),
          ),
          commitment(
            4,
            'Priya Nair',
            'Priya Nair does the performance tests',
            'performance tests',
            '2026-10-30',
          ),
          commitment(
            3,
            'Ben Lee',
            'Ben Lee delivers the sales report for October',
            'sales report',
            '2026-11-06',
          ),
        ],
      }),
      key => ({
        reminders: [
          {
            u: 1,
            commitment: key(/contract/),
            statement: 'Legal still has it',
            owner: 'Anna Berg',
            due: '2026-10-30',
          },
        ],
        completions: [
          { u: 3, commitment: key(/September/), statement: 'Sales figures, September', owner: 'Ben Lee' },
        ],
        items: [
          commitment(
            3,
            'Ben Lee',
            'The October numbers will come from Ben Lee',
            'October numbers',
            '2026-11-06',
          ),
          fact(2, 'self', 'price:hour', '3,500', 'Ada lowers the retainer to 3,500', key(/4,000/)),
          commitment(4, 'Priya Nair', 'Priya takes on the tests for October 30', 'the tests', '2026-10-30'),
        ],
        earlier: [
          {
            u: 4,
            promise: key(/Tom/),
            now: 'withdrawn',
            statement: 'Tom hands his tests over',
            owner: 'Tom Okafor',
          },
        ],
      }),
    ],
  },
  {
    id: 'november',
    date: '2026-11-02T08:00:00.000Z',
    lines: [
      ['Anna Berg', 'The signed contract lies on your desk.'],
      ['Me', 'So we are back at 4,000 a month.'],
      ['Ben Lee', 'By the way, I became creative director after Jürgen left.'],
    ],
    readings: [
      key => ({
        completions: [
          { u: 1, commitment: key(/contract/), statement: 'The signed contract', owner: 'Anna Berg' },
        ],
        items: [
          fact(
            2,
            'self',
            'fee:retainer_again',
            '4,000 euros a month',
            'The retainer is 4,000 euros a month again',
            key(/3,500/),
          ),
          fact(3, 'Ben Lee', 'role', 'creative director', 'Ben Lee is creative director'),
        ],
      }),
      key => ({
        completions: [
          { u: 1, commitment: key(/contract/), statement: 'It is on the desk', owner: 'Anna Berg' },
        ],
        items: [
          fact(3, 'Ben Lee', 'role', 'Creative Director (new)', 'Ben Lee became creative director'),
          fact(2, 'self', 'price:old', '4,000 monthly', 'The retainer went back up to 4,000', key(/3,500/)),
        ],
      }),
    ],
  },
  {
    id: 'december',
    date: '2026-12-07T08:00:00.000Z',
    lines: [['Anna Berg', "I'll send you the signed contract for the new year by December 18."]],
    readings: [
      () => ({
        items: [
          commitment(
            1,
            'Anna Berg',
            'Anna Berg will send Ada the signed contract',
            'signed contract',
            '2026-12-18',
          ),
        ],
      }),
      () => ({
        items: [
          commitment(
            1,
            'Anna Berg',
            "Anna Berg owes Ada next year's contract",
            "next year's contract",
            '2026-12-18',
          ),
        ],
      }),
    ],
  },
]

async function listen() {
  // Read anew at each request, so setting `reading` to 1 later switches all following answers to
  // the second wording.
  const model = { reading: 0 }
  const memory = await openTestMemory({
    llm: {
      async complete({ task, ref, user }) {
        // Other tasks, and extractions of anything but these meetings, get an empty object, so
        // they add nothing to the notes.
        const meeting = task === 'extraction' && MEETINGS.find(({ id }) => id === ref)
        if (!meeting) return { text: '{}', usage: { usd: 0 } as LlmUsage }
        // Finds the first prompt line that starts like "C3 (" or "K3 (" and matches the words, and
        // returns its key, here "C3". When the prompt lists no such entry the answer is null, as a
        // model would leave it.
        const key = (words: RegExp) =>
          user
            .split('\n')
            .find(line => /^[CK]\d+ \(/.test(line) && words.test(line))
            ?.split(' ')[0] ?? null
        // The whole spoken line becomes the quote, so it passes the quote check, and 0.9 lies
        // above the minimum confidence of 0.6. A wrong `u` would fail here or quote another line.
        const lists = Object.entries(meeting.readings[model.reading]!(key)).map(([list, entries]) => [
          list,
          entries.map(({ u, ...entry }) => ({
            ...entry,
            confidence: 0.9,
            evidence: [{ u, quote: meeting.lines[u - 1]![1] }],
          })),
        ])
        return { text: JSON.stringify(Object.fromEntries(lists)), usage: { usd: 0 } as LlmUsage }
      },
    },
  })
  const { ctx, db, clock, saveMeeting, runJobs } = memory
  // Flattens the proposals to their undecided changes. Each keeps its proposalId because a
  // decision needs both ids.
  const waiting = () =>
    listProposals(ctx).flatMap(({ id, changes }) =>
      changes.filter(isUndecided).map(change => ({ ...change, proposalId: id })),
    )
  const accept = async (summary: RegExp) => {
    // Takes the first match and throws when there is none, so each accept also checks that the
    // proposal was really made.
    const { proposalId, changeId } = waiting().find(change => summary.test(change.summary))!
    await decideProposal(ctx, { proposalId, decisions: [{ changeId, action: 'accept' }] })
  }
  // Reduces the database to plain strings that leave out ids and wording of items, since those may
  // differ between readings. Promises are ordered by when they were observed and then by due date.
  // Retracted or replaced facts do not show, because only active ones are selected.
  const notes = () => ({
    promises: db
      .all<ItemRow>(`SELECT * FROM items WHERE kind = 'commitment' ORDER BY observed_at, due_date`)
      .map(row => [row.subject_id, row.due_date, commitmentStateOf(row)].join(' ')),
    facts: db.column(
      `SELECT subject_id || ' ' || predicate || ' ' || object_text FROM items
       WHERE kind <> 'commitment' AND kind <> 'event' AND status = 'active' ORDER BY 1`,
    ),
    jobs: db.column(`SELECT from_id || ' ' || to_id || ' ' || status FROM relations`),
    waiting: waiting().map(({ summary }) => summary),
  })
  const hold = async ({ id, date, lines }: Held) => {
    // The clock moves to one hour after the meeting's start but never back. When the newest
    // meeting comes first, the older ones are therefore processed at the December time, too.
    clock.ms = Math.max(clock.ms, Date.parse(date) + 3_600_000)
    saveMeeting({ id, date, lines })
    // The jobs must be done before the test looks for proposals or takes notes.
    await runJobs()
  }
  return { ...memory, model, waiting, accept, notes, hold }
}

test('many meetings, read twice, are remembered as a person would have noted them', async () => {
  const { ctx, db, library, model, accept, notes, hold } = await listen()
  await hold(MEETINGS[0]!)
  // Taking back a fact has to last: the later readings say "Oslo" and "Oslo, Norway" again, and
  // the expected notes have no location for Ben Lee.
  retractItem(ctx, {
    id: db.scalar<string>(`SELECT id FROM items WHERE object_text = 'Oslo'`)!,
    reason: 'wrong',
  })
  // Speaker 2 is known by name only from now on
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name: 'Anna Berg' }])
  // The link alone changes just the metadata, so the meeting is extracted again. The scripted
  // answer still says "Speaker 2", and the promise must nevertheless end up with Anna Berg.
  library.get('october')!.metadata.speakers[1]!.entityId = 'person:anna-berg'
  await runExtract(ctx, 'october')

  await accept(/works at Vogt/)
  await hold(MEETINGS[1]!)
  await accept(/3,500/)
  // Tom's promise went to Priya Nair, so his is cancelled and hers is a promise of its own.
  await accept(/^Called off/)
  // The pattern names September because Ben Lee also promises a report for October, which must
  // stay open.
  await accept(/^Mark done.*September/)
  await hold(MEETINGS[2]!)
  // The retainer went from 4,000 to 3,500 and back, so the old value has to be accepted as a new
  // change.
  await accept(/4,000/)
  await accept(/creative director/)
  await accept(/^Mark done.*contract/)
  await hold(MEETINGS[3]!)

  // By December 7 the dates October 30 and November 6 have passed, hence "overdue", while December
  // 18 is still open. Anna Berg's two contracts remain two promises. Priya Nair is only spoken of
  // and never speaks, so she appears under a name instead of a contact id.
  const asNoted = {
    promises: [
      'person:ben-lee 2026-10-09 done',
      'person:tom-okafor 2026-10-23 cancelled',
      'person:anna-berg 2026-10-30 done',
      'name:Priya Nair 2026-10-30 overdue',
      'person:ben-lee 2026-11-06 overdue',
      'person:anna-berg 2026-12-18 open',
    ],
    facts: ['person:ben-lee role creative director', 'person:self price:retainer 4,000 euros a month'],
    jobs: ['person:petra-de-vries org:vogt-kunststoffe active'],
    waiting: [],
  }
  expect(notes()).toEqual(asNoted)

  // Ben Lee and Anna Berg both have promises in these notes. Undoing their merge must give each
  // exactly their own back.
  const { undoToken } = await merge(ctx, { fromId: 'person:ben-lee', intoId: 'person:anna-berg' })
  await unmerge(ctx, { undoToken })
  expect(notes()).toEqual(asNoted)

  // From here on the model uses its second wording.
  model.reading = 1
  // Newest first, then oldest first, so that the outcome cannot depend on the order of rereading.
  for (const order of [
    [3, 2, 1, 0],
    [0, 1, 2, 3],
  ]) {
    // The meetings are saved already, so only the extraction runs again.
    for (const i of order) await runExtract(ctx, MEETINGS[i]!.id)
    // The empty `waiting` list matters as well: rereading must not ask the user again about what
    // was decided.
    expect(notes()).toEqual(asNoted)
  }
})

test('a library that is read newest first is remembered alike', async () => {
  const { ctx, library, waiting, accept, notes, hold } = await listen()
  // The contact exists before any meeting is read, because December, which comes first here,
  // already has Anna Berg as a speaker.
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name: 'Anna Berg' }])
  // toReversed returns a copy, so the shared list keeps its order for the other test.
  for (const meeting of MEETINGS.toReversed()) {
    await hold(meeting)
    // Accepts whatever is waiting, one change at a time. The list is fetched again on each turn,
    // because a decision may alter what is left.
    while (waiting().length > 0) await accept(/./)
  }
  library.get('october')!.metadata.speakers[1]!.entityId = 'person:anna-berg'
  // Speaker 2 gets a name only after all meetings were read, so this run has to bring the oldest
  // promise to Anna Berg.
  await runExtract(ctx, 'october')
  while (waiting().length > 0) await accept(/./)
  // The retainer is again 4,000, so the newest meeting decides and not the one read last. Some
  // details differ from the first test: the October contract keeps its first date, October 16,
  // because the move was read before the promise itself, and the price has another predicate. Oslo
  // stays, since nobody retracts it here.
  expect(notes()).toEqual({
    promises: [
      'person:ben-lee 2026-10-09 done',
      'person:anna-berg 2026-10-16 done',
      'person:tom-okafor 2026-10-23 cancelled',
      'name:Priya Nair 2026-10-30 overdue',
      'person:ben-lee 2026-11-06 overdue',
      'person:anna-berg 2026-12-18 open',
    ],
    facts: [
      'person:ben-lee location Oslo',
      'person:ben-lee role creative director',
      'person:self price:monthly_retainer 4,000 euros a month',
    ],
    jobs: ['person:petra-de-vries org:vogt-kunststoffe active'],
    waiting: [],
  })
})
