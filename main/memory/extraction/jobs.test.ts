/*
 * Plays meetings, notes, edits by the user and answers to proposals against one memory, and checks
 * which role and employer a person's card shows and which employments are listed. A job reaches
 * the memory as a works_at relation and a role also as a separate fact, and the two have to end up
 * as one consistent picture. The tests share the pattern of telling something, looking at what
 * waits, deciding, and comparing card and employments, often once more after an undo or a second
 * reading. Order matters: the days of the meetings and the steps of the clock decide what counts
 * as newer.
 */
import { expect, test } from 'vitest'
import { DAY_MS } from '../../../common/clock.ts'
import { cardOf } from '../../../tests/support/memory.ts'
import { fact, type Said, scripted } from '../../../tests/support/scripted-extraction.ts'
import { merge } from '../contacts/merge.ts'
import type { MemoryContext } from '../context/context.ts'
import { deleteRelation, endRelation, setRelation } from '../edits/relations.ts'
import { undo } from '../edits/undo.ts'
import { submitNote } from '../notes/notes.ts'
import { purgeMeetingMemory } from '../removal/meeting-memory.ts'
import { decideProposal } from '../review/proposals.ts'
import { roleDisambiguator } from '../search/names/role-line.ts'
import { applyLegacyMemoryOps } from '../vault/apply-ops.ts'
import { entityPage } from '../views/entity-page.ts'

const DANIEL = 'person:daniel-novak'
const OSTRAVA = 'Ostrava Acoustics'

/**
 * The organisations named here exist before the first meeting. A firm that is left out is unknown,
 * so a job there waits together with a proposal for the new organization.
 */
async function follow(...organisations: string[]) {
  const memory = await scripted()
  const { ctx, pending, decide } = memory
  await ctx.identity.applyOps(organisations.map(name => ({ op: 'upsertEntity', kind: 'org', name })))
  return {
    ...memory,
    card: (id = DANIEL) => cardOf(ctx, id),
    // Gives each employment as role, firm and either its end or the word now. A job without a role
    // starts with a comma, as in ", Silva Hotels, now", because join turns a missing value into an
    // empty string.
    employments: (id = DANIEL) =>
      entityPage(ctx.readCtx(), id, [])!.employment.map(({ orgName, role, validTo, current }) =>
        [role, orgName, current ? 'now' : validTo].join(', '),
      ),
    // Takes the newest audit entry of the user that has an undo token, so automatic changes that
    // came later are passed over.
    undoLast: () =>
      undo(ctx, {
        undoToken: memory.db.scalar<string>(
          `SELECT undo_token FROM audit WHERE undo_token IS NOT NULL AND actor = 'user' ORDER BY id DESC`,
        )!,
      }),
    // Asks for the pending proposals anew in each round, because one decision can settle or change
    // others. The loop ends when nothing waits.
    async acceptAll() {
      while (pending().length > 0) await decide(pending()[0]!.action)
    },
  }
}

/**
 * Returns the name of the list and the entry as a pair, to be spread into a Said behind the
 * speaker and the spoken line.
 */
const works = (from: string, to: string, more = {}) =>
  ['relations', { from, to, type: 'works_at', ...more }] as const
const SALES: Said = [
  'Daniel Novak',
  "I'm the sales manager",
  ...works('Daniel Novak', OSTRAVA, { role: 'sales manager' }),
]
const NEWS = "I'm the managing director of Ostrava Acoustics since last week"
const director = (more = {}) => works('Daniel Novak', OSTRAVA, { role: 'managing director', ...more })
/**
 * The same promotion as a fact about the person, which names the role it replaces instead of the
 * firm.
 */
const directorItem = fact('Daniel Novak', 'role', 'managing director', { known: 'sales manager' })

// Each row tells one promotion in another form, and the test expects the same single question and
// the same end state from all of them. The second element holds the lines of one meeting, which is
// held twice under different ids.
test.each<[string, Said[]]>([
  [
    'as a job and as a fact',
    [
      ['Daniel Novak', NEWS, ...director()],
      ['Daniel Novak', NEWS, ...directorItem],
    ],
  ],
  [
    'as a job, with the key of the former role',
    [['Daniel Novak', NEWS, ...director({ known: 'sales manager' })]],
  ],
  ['as a job that began since', [['Daniel Novak', NEWS, ...director({ valid_from: '2026-03' })]]],
  [
    'as the end of one job and the start of another',
    [
      [
        'Daniel Novak',
        NEWS,
        ...works('Daniel Novak', OSTRAVA, { role: 'sales manager', valid_to: '2026-03' }),
      ],
      ['Daniel Novak', NEWS, ...director()],
    ],
  ],
])('a promotion that is told %s is asked about once, and then holds', async (_, told) => {
  const { hold, readAgain, summaries, decide, undoLast, card, employments, items } = await follow(OSTRAVA)
  await hold('one', 1, SALES)
  await hold('two', 5, ...told)
  const asked = ['Daniel Novak role: managing director (was sales manager)']
  expect([summaries(), card()]).toEqual([asked, { role: 'sales manager', org: OSTRAVA }])
  // Hearing the news again in another meeting, or rereading the older one, must neither add a
  // second question nor change the wording of the first.
  await hold('three', 6, ...told)
  await readAgain('one', SALES)
  expect(summaries()).toEqual(asked)
  // One answer has to settle the promotion even where it was told twice, as a job and as a fact or
  // as an end and a start.
  await decide('supersede_item')
  const after = [[], { role: 'managing director', org: OSTRAVA }, [`managing director, ${OSTRAVA}, now`]]
  expect([summaries(), card(), employments()]).toEqual(after)
  // After the acceptance both meetings are read again, the older one last, which would bring the
  // sales manager back if the order of reading counted instead of the day of the meeting.
  await readAgain('two', ...told)
  await readAgain('one', SALES)
  expect([summaries(), card(), employments()]).toEqual(after)
  // The role told with the job and the role told as a fact must share one item, otherwise the
  // first row would leave two.
  expect(items()).toHaveLength(1)
  // Undo restores the former role but not the question, so the list of summaries stays empty.
  await undoLast()
  expect([summaries(), card()]).toEqual([[], { role: 'sales manager', org: OSTRAVA }])
})

test('who tells of their job and later of their last day there leaves it', async () => {
  const { hold, summaries, acceptAll, card } = await follow(OSTRAVA)
  await hold('one', 1, SALES)
  const last = 'My last day was Friday'
  // The same meeting confirms the job and then gives its last day. The end has to win over the
  // confirmation, and its date is the one told, 2026-03-03, not the day of the meeting, the 5th.
  await hold('two', 5, SALES, [
    'Daniel Novak',
    last,
    ...works('Daniel Novak', OSTRAVA, { valid_to: '2026-03-03' }),
  ])
  expect(summaries()).toEqual([`Daniel Novak works at ${OSTRAVA} until 2026-03-03`])
  await acceptAll()
  expect(card()).toEqual({})
})

test('other words for the same role ask nothing, and a meeting that is read late doesn’t bring back the former one', async () => {
  const { hold, summaries, card } = await follow(OSTRAVA)
  // Day 5 is read before day 1, so the sales manager arrives last but is older and must not
  // replace the director. Day 6 then gives the same position in other words, which must not raise
  // a question either.
  await hold('two', 5, ['Daniel Novak', NEWS, ...director({ valid_from: '2026-03' })])
  await hold('one', 1, SALES)
  await hold('three', 6, [
    'Daniel Novak',
    'I run the company',
    ...works('Daniel Novak', OSTRAVA, { role: 'company head' }),
  ])
  expect([summaries(), card()]).toEqual([[], { role: 'managing director', org: OSTRAVA }])
})

const URI = 'person:uri'
const KIEFER: Said = ['Me', 'Uri from Kiefer Druck', ...works('Uri', 'Kiefer Druck', { role: 'printer' })]
/**
 * The start in 2026-02 lies before 3 March, when the old job was last spoken of. Comparing the
 * start with that day would make the new job look like the older one.
 */
const SILVA: Said = [
  'Uri',
  'Since November I work at Silva Hotels',
  ...works('Uri', 'Silva Hotels', { valid_from: '2026-02' }),
]

test.each<[string, Said[]]>([
  ['alone', [SILVA]],
  [
    'with the end of the old one',
    [
      ['Uri', 'I left Kiefer Druck in February', ...works('Uri', 'Kiefer Druck', { valid_to: '2026-02' })],
      SILVA,
    ],
  ],
])(
  'a new job that began before the old one was last spoken of is the newer one, told %s',
  async (_, told) => {
    const { ctx, hold, summaries, acceptAll, card, employments } = await follow(
      'Kiefer Druck',
      'Silva Hotels',
    )
    await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name: 'Uri' }])
    await hold('one', 3, KIEFER)
    await hold('two', 6, ...told)
    // The same lines two days later add nothing: the end of the old job and the start of the new
    // one still wait once each.
    await hold('three', 8, ...told)
    expect(summaries()).toEqual(['Uri works at Kiefer Druck until 2026-02', 'Uri works at Silva Hotels'])
    await acceptAll()
    // The printer role stays with Kiefer Druck and ends with it. Nobody told a role at Silva
    // Hotels, so the card has a firm and no role.
    expect([card(URI), employments(URI)]).toEqual([
      { org: 'Silva Hotels' },
      [', Silva Hotels, now', 'printer, Kiefer Druck, 2026-02'],
    ])
  },
)

test.each(['oldest', 'newest'])(
  'of two roles that wait the one told last holds, accepting the %s first',
  async first => {
    const { ctx, hold, pending, card } = await follow()
    // Without automatic application both roles wait side by side, which makes it possible to
    // accept them in either order.
    ctx.settings = { ...ctx.settings, autoApplyLowRisk: false }
    const role = (value: string, more = {}) =>
      ['Daniel Novak', `I am ${value}`, ...fact('Daniel Novak', 'role', value, more)] as const
    await hold('one', 3, role('sales manager'))
    await hold('two', 6, role('managing director', { valid_from: '2026-03' }))
    // By summary, "managing director" sorts before "sales manager", so the sorted list begins with
    // the newest role and the reversed one with the oldest. The proposals are picked by id, since
    // the action alone could not tell one role from the other.
    const roles = pending().toSorted((a, b) => a.summary.localeCompare(b.summary))
    for (const { proposalId, changeId } of first === 'newest' ? roles : roles.reverse())
      await decideProposal(ctx, { proposalId, decisions: [{ changeId, action: 'accept' }] })
    expect(card()).toEqual({ role: 'managing director' })
  },
)

test('a job at a firm that nobody knows yet waits once, with the role that any meeting told', async () => {
  const { ctx, db, hold, summaries, pending, decide, acceptAll, card } = await follow('Brix')
  const says = (more = {}): Said => [
    'Daniel Novak',
    `I work at ${OSTRAVA}`,
    ...works('Daniel Novak', OSTRAVA, more),
  ]
  // Only the first of these three meetings tells the role. The others repeat the job without one,
  // and that must neither add a second proposal nor drop the role.
  await hold('one', 1, says({ role: 'sales manager' }))
  await hold('two', 2, says())
  await hold('three', 3, says())
  expect(summaries()).toEqual([`Daniel Novak works at ${OSTRAVA}`, `New organization: ${OSTRAVA}`])
  // Gives the role a second source, apart from the job. That is what lets it survive the removal
  // of the first meeting below.
  await hold('four', 4, ['Daniel Novak', 'I do sales', ...fact('Daniel Novak', 'role', 'sales manager')])
  expect(roleDisambiguator(db, DANIEL, ctx.names())).toBe(`sales manager, ${OSTRAVA} (newer, unconfirmed)`)
  await decide('create_entity')
  // The proposal for the job outlives the meeting because two others also told of it, but no
  // reference to the removed one may remain, which the search for its quoted id checks.
  purgeMeetingMemory(db, 'one')
  expect(summaries()).toEqual([`Daniel Novak works at ${OSTRAVA}`])
  expect(JSON.stringify(pending())).not.toContain('"one"')
  await acceptAll()
  expect(card()).toEqual({ role: 'sales manager', org: OSTRAVA })
  // Three meetings tell of the move, and the proposed end of the old job is 2026-03-04, the day of
  // the first of them. The later two don't shift it.
  for (const day of [4, 5, 6])
    await hold(`brix-${day}`, day, ['Daniel Novak', 'I am at Brix now', ...works('Daniel Novak', 'Brix')])
  expect(summaries()).toEqual([
    'Daniel Novak works at Brix',
    `Daniel Novak works at ${OSTRAVA} until 2026-03-04`,
  ])
})

test('a known role is given to neither of two firms that wait, and the summary forgets one that is refused', async () => {
  const { ctx, db, hold, decide } = await follow()
  await hold('one', 1, ['Daniel Novak', 'I do sales', ...fact('Daniel Novak', 'role', 'sales manager')])
  await hold('two', 2, ['Daniel Novak', `I work at ${OSTRAVA}`, ...works('Daniel Novak', OSTRAVA)])
  await hold('three', 3, ['Daniel Novak', 'I work at Lumo', ...works('Daniel Novak', 'Lumo')])
  // The role was heard before either firm, so nothing ties it to one of them. The line shows the
  // newest waiting firm, Lumo, and leaves the role out.
  expect(roleDisambiguator(db, DANIEL, ctx.names())).toBe('Lumo (newer, unconfirmed)')
  // Empties the queue, so that what is found in it afterwards was put there by the rejection
  // alone.
  db.run('DELETE FROM jobs')
  await decide('create_relation', { action: 'reject' })
  expect(db.column('SELECT key FROM jobs')).toEqual([`esum:${DANIEL}`])
})

test('a second job stands beside the first, and each change can be taken back', async () => {
  const { hold, decide, undoLast, card, employments } = await follow(OSTRAVA, 'Brix')
  await hold('one', 1, SALES)
  await hold('two', 5, [
    'Daniel Novak',
    'I also sit on the board of Brix',
    ...works('Daniel Novak', 'Brix', { role: 'board member' }),
  ])
  const before = [card(), employments()]
  // Accepting the new job leaves the proposed end of the old one unanswered, so both jobs run and
  // the card shows the newer one.
  await decide('create_relation')
  const both = [
    { role: 'board member', org: 'Brix' },
    ['board member, Brix, now', `sales manager, ${OSTRAVA}, now`],
  ]
  expect([card(), employments()]).toEqual(both)
  await undoLast()
  expect([card(), employments()]).toEqual(before)
  // The proposed end still waits after the undo. Accepted by itself, it leaves no running job at
  // all, since the job at Brix was taken back, and the card is empty.
  await decide('end_relation')
  expect(card()).toEqual({})
  await undoLast()
  expect([card(), employments()]).toEqual(before)
})

test.each(['end_relation', 'create_relation'] as const)(
  'who has two firms has a role in each, answering %s first',
  async first => {
    const { hold, decide, acceptAll, card, employments } = await follow(OSTRAVA, 'Brix', 'Kiefer')
    // Both jobs come from one meeting, so no date tells which is newer. The one told first is
    // shown at once and the second waits, with the end of the first proposed beside it.
    await hold(
      'one',
      1,
      ['Daniel Novak', 'I founded Ostrava Acoustics', ...works('Daniel Novak', OSTRAVA, { role: 'founder' })],
      ['Daniel Novak', 'Now I run Brix', ...works('Daniel Novak', 'Brix', { role: 'owner' })],
      ['Daniel Novak', 'I am a doctor', ...fact('Daniel Novak', 'title', 'Dr')],
    )
    expect(card()).toEqual({ role: 'founder', org: OSTRAVA })
    await decide(first)
    await acceptAll()
    // Whichever of the two questions is answered first, the founder role ends on 2026-03-01, the
    // day of the meeting, and doesn't move to Brix.
    const jobs = ['owner, Brix, now', `founder, ${OSTRAVA}, 2026-03-01`]
    expect([card(), employments()]).toEqual([{ role: 'owner', org: 'Brix' }, jobs])

    // The known role belongs to Brix, so the chairman replaces the owner there.
    const chairs = { role: 'chairman', known: 'owner' }
    await hold('two', 5, ['Daniel Novak', 'I chair Brix now', ...works('Daniel Novak', 'Brix', chairs)])
    await acceptAll()
    await hold('three', 7, ['Daniel Novak', 'I joined Kiefer', ...works('Daniel Novak', 'Kiefer')])
    await decide(first)
    await acceptAll()
    expect(card()?.org).toBe('Kiefer')
    // The job at Brix ends on the day of the meeting that told of Kiefer, the 7th, and under its
    // latest role.
    expect(employments()).toContain('chairman, Brix, 2026-03-07')
  },
)

test('who left one of two firms is asked about a promotion at the other', async () => {
  const { ctx, db, hold, summaries, decide, card } = await follow(OSTRAVA, 'Brix')
  await hold('one', 1, SALES, ['Daniel Novak', 'I advise Brix', ...works('Daniel Novak', 'Brix')])
  // Accepting Brix and refusing the end of the first job gives two running jobs. Brix is then
  // ended by hand, and the role that is left must still be recognized as the one the promotion
  // replaces.
  await decide('create_relation')
  await decide('end_relation', { action: 'reject' })
  await endRelation(ctx, { id: db.scalar<string>(`SELECT id FROM relations WHERE to_id = 'org:brix'`)! })
  expect(card()).toEqual({ role: 'sales manager', org: OSTRAVA })
  await hold('two', 5, ['Daniel Novak', NEWS, ...director({ known: 'sales manager' })])
  expect(summaries()).toEqual(['Daniel Novak role: managing director (was sales manager)'])
})

// An entry from a note carries its own evidence, and the quote occurs word for word in the text
// submitted below. The item names no known role, so the former one has to be found without that
// hint.
test.each([
  ['relations', { ...director()[1], evidence: [{ u: 1, quote: 'managing director now' }] }],
  ['items', { ...directorItem[1], known: null, evidence: [{ u: 1, quote: 'managing director now' }] }],
])('a promotion that the user notes is proposed, from an entry in %s', async (list, entry) => {
  const { ctx, hold, replies, summaries, decide, card } = await follow(OSTRAVA)
  await hold('one', 1, SALES)
  replies.set('note_extraction', JSON.stringify({ [list]: [entry] }))
  const text = 'Daniel was promoted, he is managing director now'
  const { proposal } = await submitNote(ctx, { entityId: DANIEL, text })
  // The note is about a person who has a job already, so the promotion has to come out as one
  // change to the role and not as a second job beside it.
  expect(proposal?.changes).toHaveLength(1)
  expect(summaries()).toEqual(['Daniel Novak role: managing director (was sales manager)'])
  await decide('supersede_item')
  expect(card()).toEqual({ role: 'managing director', org: OSTRAVA })
})

test.each(['accept', 'reject'] as const)(
  'the role that the user entered stays until they %s what a meeting said',
  async action => {
    const { ctx, hold, summaries, decide, card } = await follow(OSTRAVA)
    await hold('one', 1, SALES)
    const entered = { op: 'setAttribute', entity: DANIEL, key: 'role', value: 'head of sales' } as const
    // Enters the role the way a manual edit does. A meeting may then ask to replace it, but may
    // not do so unanswered.
    applyLegacyMemoryOps(ctx, ctx.identity.store, [entered], 'manual')
    expect(card()).toEqual({ role: 'head of sales', org: OSTRAVA })
    const known = 'head of sales'
    await hold('two', 5, ['Daniel Novak', NEWS, ...director({ known })])
    // The question quotes what the user entered, and until it is answered the card keeps that
    // role.
    expect([summaries(), card()?.role]).toEqual([[expect.stringContaining('You said head of sales')], known])
    await decide('supersede_item', { action })
    expect([summaries(), card()?.role]).toEqual([[], action === 'accept' ? 'managing director' : known])
  },
)

const typeRole = ({ ctx }: Awaited<ReturnType<typeof follow>>, value: string) =>
  applyLegacyMemoryOps(
    ctx,
    ctx.identity.store,
    [{ op: 'setAttribute', entity: DANIEL, key: 'role', value }],
    'manual',
  )

test('who does the same at the next firm keeps the role, until they leave that one, too', async () => {
  const { hold, acceptAll, card, employments } = await follow(OSTRAVA, 'Brix', 'Norvale')
  const left = (firm: string, day: string): Said => [
    'Daniel Novak',
    `I left ${firm}`,
    ...works('Daniel Novak', firm, { valid_to: day }),
  ]
  // Tells the role both with the job and as a fact. The fact refers to the role known so far,
  // which is "sales manager" on the first move and already "buyer" on the second.
  const buyer = (firm: string, known: string): Said[] => [
    ['Daniel Novak', `I'm a buyer at ${firm}`, ...works('Daniel Novak', firm, { role: 'buyer' })],
    ['Daniel Novak', "I'm a buyer", ...fact('Daniel Novak', 'role', 'buyer', { known })],
  ]
  await hold('one', 1, SALES)
  await hold('two', 3, left(OSTRAVA, '2026-03-02'), ...buyer('Brix', 'sales manager'))
  await acceptAll()
  // Here the value of the role stays the same and just the firm changes. The role has to pass to
  // the new job; if it stayed tied to Brix, it would vanish with the end of that one.
  await hold('three', 5, left('Brix', '2026-03-04'), ...buyer('Norvale', 'buyer'))
  await acceptAll()
  expect(card()).toEqual({ role: 'buyer', org: 'Norvale' })
  // No next firm is told this time, so the role goes with the job and the card is left empty.
  await hold('four', 7, left('Norvale', '2026-03-06'))
  await acceptAll()
  expect(card()).toEqual({})
  expect(employments()).toContain('buyer, Norvale, 2026-03-06')
})

test.each([
  ['the only job, though that was over by then', OSTRAVA, {}],
  ['the first of two jobs, when the second ends', 'Brix', { role: 'engineer', org: OSTRAVA }],
])('a role that is heard again belongs to %s', async (_, left, expected) => {
  const { hold, decide, acceptAll, card } = await follow(OSTRAVA, 'Brix')
  const job = (firm: string, more = {}): Said => [
    'Daniel Novak',
    `About ${firm}`,
    ...works('Daniel Novak', firm, more),
  ]
  const engineer = (more = {}): Said => [
    'Daniel Novak',
    "I'm an engineer",
    ...fact('Daniel Novak', 'role', 'engineer', more),
  ]
  // The job comes without a role and the role without a firm. They belong together because this is
  // the one job known at the time.
  await hold('one', 1, job(OSTRAVA), engineer())
  if (left === 'Brix') await hold('two', 3, job('Brix'))
  // In the second row two firms are known by now, and hearing the role again must not move it from
  // the first to the second.
  await hold('three', 4, engineer({ known: 'engineer' }))
  if (left === 'Brix') await decide('end_relation', { action: 'reject' })
  await acceptAll()
  // For the only job the end, 2026-03-02, lies before the day on which the role was last heard,
  // the 4th, and the role still ends with the job. In the other row Brix ends and the engineer
  // stays at the first firm.
  await hold('four', 6, job(left, { valid_to: left === 'Brix' ? '2026-03-05' : '2026-03-02' }))
  await acceptAll()
  expect(card()).toEqual(expected)
})

test.each(['by hand', 'from a meeting'])(
  'the role that comes with a job %s takes the place of one without an employer',
  async way => {
    const memory = await follow()
    const { ctx, hold, acceptAll, undoLast, card } = memory
    await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name: 'Daniel Novak' }])
    // A role typed in before any employer is known belongs to no job, so it is open to being
    // replaced by the one that comes with the first job.
    typeRole(memory, 'engineer')
    const relation = { fromId: DANIEL, toName: OSTRAVA, type: 'works_at', role: 'sales manager' } as const
    if (way === 'by hand') await setRelation(ctx, { relation })
    else {
      // Moves the clock on, so that the meeting on the 11th lies after the typed role but not in
      // the future.
      memory.clock.ms += 2 * DAY_MS
      await hold('one', '2026-03-11', SALES)
    }
    await acceptAll()
    expect(card()).toEqual({ role: 'sales manager', org: OSTRAVA })
    // One undo takes back the job together with its role, and the typed role returns.
    await undoLast()
    expect(card()).toEqual({ role: 'engineer' })
  },
)

test('the role that the user entered while a job waited stays when that is accepted', async () => {
  const memory = await follow()
  // The firm is unknown, so the job waits. The role is typed in after that, and accepting the
  // older news must add the firm without overwriting it.
  await memory.hold('one', 5, SALES)
  typeRole(memory, 'managing director')
  await memory.acceptAll()
  expect(memory.card()).toEqual({ role: 'managing director', org: OSTRAVA })
})

test.each([OSTRAVA, 'Brix'])(
  'of two jobs that the user entered the later one is shown, though %s is spoken of',
  async firm => {
    const { ctx, clock, hold, card, employments } = await follow(OSTRAVA, 'Brix')
    await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name: 'Daniel Novak' }])
    // The clock moves two days after each entry, so Brix is clearly the later job.
    for (const [toId, role] of [
      ['org:ostrava-acoustics', 'founder'],
      ['org:brix', 'owner'],
    ] as const) {
      await setRelation(ctx, { relation: { fromId: DANIEL, toId, type: 'works_at', role } })
      clock.ms += 2 * DAY_MS
    }
    const before = [card(), employments()]
    expect(before[0]).toEqual({ role: 'owner', org: 'Brix' })
    // The meeting names a firm but no role and no start. Such a mention confirms a job that is
    // known and must not make it the newer one, so in both rows everything stays as it was.
    await hold('one', '2026-03-13', [
      'Daniel Novak',
      `At ${firm} we count the stock`,
      ...works('Daniel Novak', firm),
    ])
    expect([card(), employments()]).toEqual(before)
  },
)

test('a job whose acceptance was undone is asked about again when a later meeting tells of it', async () => {
  const { hold, readAgain, summaries, decide, undoLast } = await follow(OSTRAVA, 'Brix')
  const brix: Said = ['Daniel Novak', 'I work at Brix', ...works('Daniel Novak', 'Brix')]
  await hold('one', 1, SALES)
  await hold('two', 3, brix)
  await decide('end_relation', { action: 'reject' })
  await decide('create_relation')
  await undoLast()
  // Reading the same meeting again is no new evidence, so it doesn't reopen what the user took
  // back. The meeting on day 6 is, and it asks again.
  await readAgain('two', brix)
  expect(summaries()).toEqual([])
  await hold('three', 6, brix)
  expect(summaries()).toContain('Daniel Novak works at Brix')
})

test('who had left before others spoke of their job and role has neither', async () => {
  const { ctx, hold, acceptAll, card } = await follow(OSTRAVA)
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name: 'Daniel Novak' }])
  // Job and role are both told on day 3 by somebody else, and the end told later, 2026-02, lies
  // before that. The end counts nonetheless and takes the role along, though it was heard after
  // that date.
  await hold(
    'one',
    3,
    ['Me', 'Daniel Novak is at Ostrava Acoustics', ...works('Daniel Novak', OSTRAVA)],
    ['Me', 'Daniel Novak is an engineer', ...fact('Daniel Novak', 'role', 'engineer')],
  )
  expect(card()).toEqual({ role: 'engineer', org: OSTRAVA })
  await hold('two', 5, [
    'Me',
    'Daniel Novak left',
    ...works('Daniel Novak', OSTRAVA, { valid_to: '2026-02' }),
  ])
  await acceptAll()
  expect(card()).toEqual({})
})

// The job ended on the 1st and the meeting on the 2nd told of it. The role is heard on the 1st or
// the 3rd, so it is read on either side of that meeting.
test.each([1, 3])(
  'a role that was heard on day %i, around the end of a job, gives way to the one entered with the next',
  async day => {
    const { ctx, hold, card } = await follow(OSTRAVA, 'Brix')
    await hold('one', 2, [
      'Daniel Novak',
      'I left',
      ...works('Daniel Novak', OSTRAVA, { valid_to: '2026-03-01' }),
    ])
    await hold('two', day, ['Daniel Novak', "I'm an engineer", ...fact('Daniel Novak', 'role', 'engineer')])
    const relation = { fromId: DANIEL, toName: 'Brix', type: 'works_at', role: 'buyer' } as const
    const { id } = await setRelation(ctx, { relation })
    expect(card()).toEqual({ role: 'buyer', org: 'Brix' })
    // Ending the new job removes its role, and the engineer from before must not come back in its
    // place.
    await endRelation(ctx, { id })
    expect(card()).toEqual({})
  },
)

test('a job that never was leaves the role that the user entered', async () => {
  const memory = await follow(OSTRAVA)
  const { ctx, db, hold, undoLast, card } = memory
  await hold('one', 1, ['Daniel Novak', `I work at ${OSTRAVA}`, ...works('Daniel Novak', OSTRAVA)])
  typeRole(memory, 'engineer')
  // Deleting says that the job never existed, unlike ending it, which would take the role along.
  // So what the user typed stays, now without a firm, and undo ties it to the firm again.
  await deleteRelation(ctx, db.scalar<string>('SELECT id FROM relations')!)
  expect(card()).toEqual({ role: 'engineer' })
  await undoLast()
  expect(card()).toEqual({ role: 'engineer', org: OSTRAVA })
})

test.each([0, 1])('of two jobs with one employer each keeps its role when job %i ends', async ended => {
  const { ctx, card, employments } = await follow()
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name: 'Daniel Novak' }])
  const roles = ['sales manager', 'board member']
  const jobs: string[] = []
  // Both jobs are at the same firm and differ in the role alone, so a second one must not be
  // folded into the first. The ids are kept in order to end exactly one of them.
  for (const role of roles) {
    const relation = { fromId: DANIEL, toName: OSTRAVA, type: 'works_at', role } as const
    jobs.push((await setRelation(ctx, { relation })).id)
  }
  expect(employments().sort()).toEqual(roles.map(role => `${role}, ${OSTRAVA}, now`).sort())
  await endRelation(ctx, { id: jobs[ended]! })
  // With ended = 0 the board member stays on the card and the sales manager is listed behind it
  // with an end; with 1 it is the other way round.
  expect([card()?.role, employments()]).toEqual([
    roles[1 - ended],
    [`${roles[1 - ended]}, ${OSTRAVA}, now`, `${roles[ended]}, ${OSTRAVA}, 2026-03-10`],
  ])
})

test('the firm that has the name of somebody’s family doesn’t work elsewhere', async () => {
  const { db, hold, summaries } = await follow('Kiefer Druck', 'Norvale')
  await hold('one', 1, ['Me', 'Kiefer has left, he is at Norvale now', ...works('Kiefer', 'Norvale')])
  // Kiefer is a person here, though the name begins that of a known firm. The summary keeps the
  // name as it was told, and no relation is stored before the user agrees.
  expect([summaries(), db.column('SELECT from_id FROM relations')]).toEqual([['Kiefer works at Norvale'], []])
})

const AGAIN: Said = ['Dan Novak', `I work at ${OSTRAVA}`, ...works('Dan Novak', OSTRAVA)]

// A row gives the last day that was told, the lines of a later meeting, and the card expected at
// the end.
test.each<[string, string, Said[], object]>([
  ['has none there', '2026-03-05', [], {}],
  ['has none after the day that was announced', '2026-03-20', [], {}],
  ['keeps it if they told of it since', '2026-03-05', [AGAIN], { role: 'engineer', org: OSTRAVA }],
])('who leaves a firm where two contacts of theirs had the job %s', async (_, day, since, after) => {
  const { ctx, clock, hold, acceptAll, card, undoLast } = await follow(OSTRAVA)
  // Both contacts get the same job, on day 1 and day 2, with their names serving as the ids of the
  // meetings.
  for (const [i, name] of ['Daniel Novak', 'Dan Novak'].entries()) {
    await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name }])
    await hold(name, i + 1, [name, `I work at ${OSTRAVA}`, ...works(name, OSTRAVA, { role: 'engineer' })])
  }
  await hold('left', 5, ['Daniel Novak', 'I leave', ...works('Daniel Novak', OSTRAVA, { valid_to: day })])
  await hold('since', 7, ...since)
  // The end was told of one contact only. After the merge it has to cover the job that came from
  // the other one too, unless that was spoken of since, as AGAIN does on day 7.
  await merge(ctx, { intoId: DANIEL, fromId: 'person:dan-novak' })
  await acceptAll()
  // Carries the clock past 2026-03-20, so that the end announced on day 5 for that date has taken
  // effect when the card is read.
  clock.ms += 20 * DAY_MS
  expect(card()).toEqual(after)
  await undoLast()
  expect(card()).toEqual({ role: 'engineer', org: OSTRAVA })
})

test('who gives up one of two roles at a firm keeps the other', async () => {
  const { ctx, clock, hold, acceptAll, card } = await follow()
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name: 'Daniel Novak' }])
  for (const role of ['sales manager', 'board member'])
    await setRelation(ctx, { relation: { fromId: DANIEL, toName: OSTRAVA, type: 'works_at', role } })
  clock.ms += 5 * DAY_MS
  // The role in the entry says which of the two jobs at the firm ends. The clock was moved first
  // so that the meeting comes after both entries.
  const ended = works('Daniel Novak', OSTRAVA, { role: 'sales manager', valid_to: 'now' })
  await hold('one', '2026-03-14', ['Daniel Novak', "I'm no longer the sales manager", ...ended])
  await acceptAll()
  expect(card()).toEqual({ role: 'board member', org: OSTRAVA })
})

test('a role that is told with a new job is asked about when another one is known', async () => {
  const { hold, readAgain, summaries, acceptAll, card } = await follow(OSTRAVA)
  await hold('one', 1, ['Daniel Novak', 'I am an engineer', ...fact('Daniel Novak', 'role', 'engineer')])
  await hold('two', 5, SALES)
  await readAgain('two', SALES)
  // The firm is taken over at once and the role waits, because it contradicts one that is known.
  // Until the answer the card shows the old role at the new firm, and the second reading doesn't
  // ask twice.
  expect([summaries(), card()]).toEqual([
    ['Daniel Novak role: sales manager (was engineer)'],
    { role: 'engineer', org: OSTRAVA },
  ])
  await acceptAll()
  expect(card()).toEqual({ role: 'sales manager', org: OSTRAVA })
})

test.each(['by hand', 'from a meeting'])(
  'the end of a job %s is taken back with its role and reporting lines',
  async way => {
    const { ctx, db, hold, decide, undoLast, card } = await follow(OSTRAVA)
    // The boss is known from the same meeting as the job, so this reporting line is expected to
    // end with the job there.
    const boss = { from: 'Daniel Novak', to: 'Eva Dahl', type: 'reports_to' }
    await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name: 'Eva Dahl' }])
    await hold('one', 1, SALES, ['Daniel Novak', 'Eva Dahl is my boss', 'relations', boss])
    const lines = () => db.column(`SELECT status FROM relations WHERE type = 'reports_to'`)
    if (way === 'by hand')
      await endRelation(ctx, { id: db.scalar(`SELECT id FROM relations WHERE type = 'works_at'`)! })
    else {
      await hold('two', 5, [
        'Daniel Novak',
        'I left',
        ...works('Daniel Novak', OSTRAVA, { valid_to: '2026-03-03' }),
      ])
      await decide('end_relation')
    }
    // Both ways of ending close the reporting line along with the job and its role, and a single
    // undo has to restore all three.
    expect([card(), lines()]).toEqual([{}, ['ended']])
    await undoLast()
    expect([card(), lines()]).toEqual([{ role: 'sales manager', org: OSTRAVA }, ['active']])
  },
)

test('who was heard to be back keeps the job when the end before that is accepted, and that can be taken back', async () => {
  const { hold, decide, undoLast, card, employments } = await follow(OSTRAVA)
  await hold('one', 1, SALES)
  await hold('two', 3, [
    'Daniel Novak',
    'I left',
    ...works('Daniel Novak', OSTRAVA, { valid_to: '2026-03-02' }),
  ])
  await hold('three', 5, ['Daniel Novak', `I'm back at ${OSTRAVA}`, ...works('Daniel Novak', OSTRAVA)])
  // Mentions the job without an end, so the job counts as heard on the 6th although the words are
  // about leaving.
  await hold('four', 6, [
    'Daniel Novak',
    `When I left ${OSTRAVA} it rained`,
    ...works('Daniel Novak', OSTRAVA),
  ])
  const before = [card(), employments()]
  await decide('end_relation')
  const job = `sales manager, ${OSTRAVA}, now`
  // Accepting the old end splits the job in two: a closed stretch until 2026-03-02 without a role,
  // and a running one that keeps the sales manager. Undo has to join them again.
  expect([card()?.org, employments()]).toEqual([OSTRAVA, [job, `, ${OSTRAVA}, 2026-03-02`]])
  await undoLast()
  expect([card(), employments()]).toEqual(before)
})

const EVA = 'person:eva-dahl'
const promoted = (who: string): Said => [who, "I'm the director now", ...fact(who, 'role', 'director')]

/**
 * Changes the firm on the card as a manual edit, without ending the job through endRelation.
 */
const correctFirm = (ctx: MemoryContext) => {
  const org = { op: 'setAttribute', entity: DANIEL, key: 'org', value: 'Brix' } as const
  applyLegacyMemoryOps(ctx, ctx.identity.store, [org], 'manual')
}

// Each row makes a change that has to do with jobs or bosses but gives no reason to end the
// reporting line that the user entered. The test below sets up that line, runs the change and
// checks the line.
test.each<[string, (memory: Awaited<ReturnType<typeof follow>>) => Promise<unknown>]>([
  [
    'a second job ends',
    async ({ ctx }) => {
      const relation = { fromId: DANIEL, toId: 'org:brix', type: 'works_at' } as const
      await endRelation(ctx, await setRelation(ctx, { relation }))
    },
  ],
  [
    'the boss, who had an earlier position there, is promoted',
    async ({ ctx, hold, acceptAll }) => {
      const job = { fromId: EVA, toId: 'org:ostrava-acoustics', type: 'works_at' } as const
      // The boss has a closed position from 2024 beside the present one. That old end must not be
      // taken for her leaving when the promotion is accepted.
      await setRelation(ctx, { relation: { ...job, role: 'clerk', validTo: '2024' } })
      await setRelation(ctx, { relation: { ...job, role: 'team lead' } })
      await hold('one', '2026-03-13', promoted('Eva Dahl'))
      await acceptAll()
    },
  ],
  [
    'somebody else is accepted to report to the boss, who had an earlier position there',
    async ({ ctx, hold, acceptAll }) => {
      // Makes the new reporting line wait, so that it goes through an acceptance like the title of
      // the row says.
      ctx.settings = { ...ctx.settings, autoApplyLowRisk: false }
      await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'person', name: 'Tor Lie' }])
      const job = { toId: 'org:ostrava-acoustics', type: 'works_at' } as const
      await setRelation(ctx, { relation: { ...job, fromId: EVA, validTo: '2024' } })
      await setRelation(ctx, { relation: { ...job, fromId: 'person:tor-lie' } })
      const reports = { from: 'Tor Lie', to: 'Eva Dahl', type: 'reports_to' }
      await hold('one', '2026-03-13', ['Tor Lie', 'Eva Dahl is my boss, too', 'relations', reports])
      await acceptAll()
      // Proves that the second line was really stored. The check at the end of the test merges
      // equal rows and would pass without it.
      expect(ctx.db.scalar(`SELECT COUNT(*) FROM relations WHERE type = 'reports_to'`)).toBe(2)
    },
  ],
  [
    'one of two positions there ends',
    async ({ ctx }) => {
      const relation = {
        fromId: DANIEL,
        toId: 'org:ostrava-acoustics',
        type: 'works_at',
        role: 'trainer',
      } as const
      // The job entered in the setup has no role, so it goes on at the same firm when the trainer
      // position ends.
      await endRelation(ctx, await setRelation(ctx, { relation }))
    },
  ],
  [
    'the name of the firm is corrected on the card, before a promotion',
    async ({ ctx, hold, acceptAll }) => {
      ctx.settings = { ...ctx.settings, autoApplyLowRisk: false }
      correctFirm(ctx)
      await hold('one', '2026-03-13', promoted('Daniel Novak'))
      await acceptAll()
    },
  ],
])('who the user said is the boss stays when %s', async (_, change) => {
  const memory = await follow(OSTRAVA, 'Brix')
  const { ctx, db, clock } = memory
  await ctx.identity.applyOps(
    ['Daniel Novak', 'Eva Dahl'].map(name => ({ op: 'upsertEntity', kind: 'person', name })),
  )
  // The boss is entered a day before the job, so the line doesn't depend on a job that was known
  // at the time.
  await setRelation(ctx, { relation: { fromId: DANIEL, toId: EVA, type: 'reports_to' } })
  clock.ms += DAY_MS
  await setRelation(ctx, { relation: { fromId: DANIEL, toId: 'org:ostrava-acoustics', type: 'works_at' } })
  clock.ms += 2 * DAY_MS
  await change(memory)
  // DISTINCT leaves one row only if all reporting lines agree, so a single ended or dated line
  // would fail the comparison.
  expect(db.all(`SELECT DISTINCT status, valid_to FROM relations WHERE type = 'reports_to'`)).toEqual([
    { status: 'active', valid_to: null },
  ])
})

test('who leaves a firm whose name was corrected leaves the boss there', async () => {
  const { ctx, db, clock } = await follow(OSTRAVA, 'Brix')
  await ctx.identity.applyOps(
    ['Daniel Novak', 'Eva Dahl'].map(name => ({ op: 'upsertEntity', kind: 'person', name })),
  )
  await setRelation(ctx, { relation: { fromId: DANIEL, toId: 'org:ostrava-acoustics', type: 'works_at' } })
  await setRelation(ctx, { relation: { fromId: DANIEL, toId: EVA, type: 'reports_to' } })
  clock.ms += DAY_MS
  correctFirm(ctx)
  const active = (type: string) =>
    db.column<string>(`SELECT id FROM relations WHERE type = ? AND status = 'active'`, type)
  // The correction by itself must leave the boss in place, since the person has left nobody.
  expect(active('reports_to')).toHaveLength(1)
  // Ending the job that is active after the correction takes the boss along, though the reporting
  // line was entered while the firm still had its former name.
  await endRelation(ctx, { id: active('works_at')[0]! })
  expect(active('reports_to')).toEqual([])
})
