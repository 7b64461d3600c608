/** What a few meetings proposed leaves the same memory in whatever order the user accepts it. */
import { expect, test } from 'vitest'
import { isSingleValued } from '../../../common/memory/predicates.ts'
import type { EntityKind, ProposalChange } from '../../../common/memory/proposals.ts'
import { cardOf } from '../../../tests/support/memory.ts'
import { fact, type Said, scripted } from '../../../tests/support/scripted-extraction.ts'
import type { ItemRow, RelationRow } from '../db/row-types.ts'
import { relationView } from '../rows/record-views.ts'
import { decideProposal } from './proposals.ts'

/**
 * A case is data only, and the same case is run once for each order. A list that is given in
 * `left` has to match as a whole, so `values: []` claims that nothing of the sort remains, while a
 * list that is left out isn't checked at all.
 */
interface Case {
  /** Contacts from before the first meeting, by kind. */
  known?: Partial<Record<EntityKind, string[]>>
  /** By day of March. All of them are held before anything is accepted. */
  meetings: Record<number, Said[]>
  /** What is to be known in the end; parts that don't matter may be left out. */
  left: Partial<Awaited<ReturnType<typeof acceptIn>>>
}

/**
 * The last two parts of a `Said`, to be spread after the speaker and the quote. `more` adds the
 * role or the dates, and a `valid_to` turns the line into news of the end of a job. `as const`
 * keeps the pair a tuple; as a plain array it would lose the place of each part when spread.
 */
const works = (from: string, to: string, more = {}) =>
  ['relations', { from, to, type: 'works_at', ...more }] as const
/**
 * `from` is the one who reports, whoever speaks: when Kari Moe says that Tor Lie works for her, it
 * is `reports('Tor Lie', 'Kari Moe')`.
 */
const reports = (from: string, to: string) => ['relations', { from, to, type: 'reports_to' }] as const

/**
 * A whole `Said`, unlike `works` and `reports`, so it stands in a meeting without a spread. `more`
 * comes last and can add to the fact: `known` names the earlier value, as in 3,400 told with 3,000
 * known, and a `statement` that names a year lets two fees stand side by side.
 */
const fee = (subject: string, value: string, more = {}) =>
  [
    'Me',
    `${subject} pays ${value}`,
    ...fact(subject, 'fee:month', value, { kind: 'price', ...more }),
  ] as const
/**
 * The speaker is fixed, which is why cases that use this expect 'person Kari Moe' among the
 * contacts even where `known` doesn't name her. `formerly` ties a new name to the old one, as
 * Pilot 27 to Skarv.
 */
const listed = (list: 'organizations' | 'projects', name: string, more = {}) =>
  ['Kari Moe', `${name}, yes`, list, { name, ...more }] as const

/**
 * Run with the Museum as a known contact and with no known organization, and both must end alike.
 * Tor Lie names the Museum on day 5, after the end on 2 March, and that must not bring the job
 * back: `acceptCreateRelation` dates a works_at change by its first line and by what the person
 * said in their own words, not by what others add later.
 */
const namedByOthers = (...org: string[]): Case => ({
  known: { person: ['Kari Moe', 'Tor Lie'], org },
  meetings: {
    1: [['Kari Moe', "I'm curator at the Museum", ...works('Kari Moe', 'Museum', { role: 'curator' })]],
    3: [
      ['Kari Moe', 'I left the Museum', ...works('Kari Moe', 'Museum', { valid_to: '2026-03-02' })],
      ['Kari Moe', 'I joined the County', ...works('Kari Moe', 'County')],
    ],
    5: [['Tor Lie', 'Kari from the Museum asked for it', ...works('Kari Moe', 'Museum')]],
  },
  left: {
    cards: ['Kari Moe: County'],
    relations: ['Kari Moe works_at County: active', 'Kari Moe works_at Museum: curator, ended 2026-03-02'],
  },
})

/**
 * The key becomes the name of the test. Expected lists must be written in sorted order, since the
 * result is sorted before it is compared. Where somebody came back, two Museum rows are expected,
 * one ended on 2026-03-02 and one active, and the County stays active because nobody told of its
 * end. Prices from 2099-09-01 lie far ahead, so the last one announced, 3,900, is expected beside
 * the present 3,400 instead of replacing it.
 */
const CASES: Record<string, Case> = {
  'somebody left for another employer': {
    known: { person: ['Kari Moe'] },
    meetings: {
      1: [['Kari Moe', "I'm curator at the Museum", ...works('Kari Moe', 'Museum', { role: 'curator' })]],
      4: [['Kari Moe', 'I work at the County', ...works('Kari Moe', 'County', { role: 'adviser' })]],
      5: [['Kari Moe', 'I left the Museum', ...works('Kari Moe', 'Museum', { valid_to: '2026-03-03' })]],
    },
    left: {
      cards: ['Kari Moe: adviser, County'],
      relations: [
        'Kari Moe works_at County: adviser, active',
        'Kari Moe works_at Museum: curator, ended 2026-03-03',
      ],
      values: ['Kari Moe role: adviser'],
    },
  },
  'a client that is known by its fee and its deadline': {
    meetings: {
      1: [fee('Lund Sails', '3,000'), listed('organizations', 'Lund Sails')],
      2: [
        ['Me', 'They need it by 4 May', ...fact('Lund Sails', 'deadline:offer', '4 May')],
        listed('organizations', 'Lund Sails'),
      ],
      3: [fee('Lund Sails', '3,400', { known: '3,000' }), listed('organizations', 'Lund Sails')],
      4: [
        ['Me', 'They need it by 9 May', ...fact('Lund Sails', 'deadline:offer', '9 May', { known: '4 May' })],
        listed('organizations', 'Lund Sails'),
      ],
      5: [fee('Lund Sails', '3,700')],
    },
    left: {
      contacts: ['org Lund Sails', 'person Ada Lovelace', 'person Kari Moe'],
      values: ['Lund Sails deadline:offer: 9 May', 'Lund Sails fee:month: 3,700'],
    },
  },
  'two names, with a fee for each year': {
    known: { project: ['Skarv'] },
    meetings: {
      1: [fee('Skarv', '3,000', { statement: 'The fee for 2026 is 3,000' })],
      3: [
        fee('Pilot 27', '3,400', { statement: 'The fee for 2027 is 3,400' }),
        listed('projects', 'Pilot 27', { formerly: 'Skarv' }),
      ],
    },
    left: { values: ['Pilot 27 fee:month: 3,000', 'Pilot 27 fee:month: 3,400'] },
  },
  'a client with a fee for each year': {
    meetings: {
      1: [fee('Lund Sails', '3,000', { statement: 'The fee for 2026 is 3,000' })],
      3: [fee('Lund Sails', '3,400', { statement: 'The fee for 2027 is 3,400' })],
      5: [
        fee('Lund Sails', '3,700', { statement: 'The fee for 2027 is 3,700', known: '3,400' }),
        listed('organizations', 'Lund Sails'),
      ],
    },
    left: { values: ['Lund Sails fee:month: 3,000', 'Lund Sails fee:month: 3,700'] },
  },
  'a client that only another meeting told from a project, by a longer name': {
    known: { person: ['Petra Kolb'] },
    meetings: {
      1: [fee('Vogt', '3,000')],
      3: [fee('Vogt', '3,400')],
      5: [['Petra Kolb', 'I work at Vogt Kunststoffe', ...works('Petra Kolb', 'Vogt Kunststoffe')]],
    },
    left: {
      contacts: ['org Vogt Kunststoffe', 'person Ada Lovelace', 'person Petra Kolb'],
      values: ['Vogt Kunststoffe fee:month: 3,400'],
    },
  },
  'a client whose name begins that of a known project': {
    known: { project: ['Norvale Rollout'], person: ['Petra Kolb'] },
    meetings: {
      1: [fee('Norvale', '3,000'), listed('organizations', 'Norvale')],
      3: [
        ['Petra Kolb', 'I work at Norvale', ...works('Petra Kolb', 'Norvale')],
        listed('organizations', 'Norvale'),
      ],
    },
    left: {
      contacts: [
        'org Norvale',
        'person Ada Lovelace',
        'person Kari Moe',
        'person Petra Kolb',
        'project Norvale Rollout',
      ],
      values: ['Norvale fee:month: 3,000'],
    },
  },
  'a project that got another name': {
    known: { project: ['Skarv'] },
    meetings: {
      1: [fee('Skarv', '3,000')],
      3: [fee('Pilot 27', '3,400'), listed('projects', 'Pilot 27', { formerly: 'Skarv' })],
      5: [fee('Pilot 27', '3,700'), listed('projects', 'Pilot 27')],
      7: [fee('Pilot 27', '3,900'), listed('projects', 'Pilot 27')],
    },
    left: {
      contacts: ['person Ada Lovelace', 'person Kari Moe', 'project Pilot 27'],
      values: ['Pilot 27 fee:month: 3,900'],
    },
  },
  'prices that were announced for later days': {
    known: { org: ['Harbor Foods'] },
    meetings: {
      1: [fee('Harbor Foods', '3,000')],
      2: [fee('Harbor Foods', '3,200')],
      3: [fee('Harbor Foods', '3,400', { valid_from: '2026-03-05' })],
      4: [fee('Harbor Foods', '3,800', { valid_from: '2099-09-01' }), fee('Harbor Foods', '3,000')],
      5: [fee('Harbor Foods', '3,900', { valid_from: '2099-09-01' })],
    },
    left: { values: ['Harbor Foods fee:month: 3,400', 'Harbor Foods fee:month: 3,900'] },
  },
  'somebody left, worked elsewhere and came back': {
    known: { person: ['Kari Moe'] },
    meetings: {
      1: [['Kari Moe', 'Since 2020 at the Museum', ...works('Kari Moe', 'Museum', { valid_from: '2020' })]],
      3: [['Kari Moe', 'I left the Museum', ...works('Kari Moe', 'Museum', { valid_to: '2026-03-02' })]],
      4: [['Kari Moe', 'I work at the County', ...works('Kari Moe', 'County', { role: 'adviser' })]],
      8: [['Kari Moe', "I'm back at the Museum", ...works('Kari Moe', 'Museum', { role: 'director' })]],
    },
    left: {
      cards: ['Kari Moe: director, Museum'],
      relations: [
        'Kari Moe works_at County: adviser, active',
        'Kari Moe works_at Museum: director, active',
        'Kari Moe works_at Museum: since 2020, ended 2026-03-02',
      ],
      values: ['Kari Moe role: director'],
    },
  },
  'others still name the employer that somebody left': namedByOthers('Museum'),
  'others still name the employer that somebody left, which is new': namedByOthers(),
  'a role was told without the employer': {
    known: { person: ['Kari Moe'] },
    meetings: {
      1: [
        ['Kari Moe', "I'm at the Museum", ...works('Kari Moe', 'Museum')],
        ['Kari Moe', "I'm the curator", ...fact('Kari Moe', 'role', 'curator')],
      ],
      4: [
        ['Kari Moe', 'I work at the County', ...works('Kari Moe', 'County')],
        ['Kari Moe', "I'm an adviser", ...fact('Kari Moe', 'role', 'adviser')],
      ],
      5: [['Kari Moe', 'I left the Museum', ...works('Kari Moe', 'Museum', { valid_to: '2026-03-03' })]],
    },
    left: {
      relations: [
        'Kari Moe works_at County: adviser, active',
        'Kari Moe works_at Museum: curator, ended 2026-03-03',
      ],
    },
  },
  'a promotion and the end of the job waited together': {
    known: { person: ['Kari Moe'], org: ['Museum'] },
    meetings: {
      1: [['Kari Moe', "I'm curator at the Museum", ...works('Kari Moe', 'Museum', { role: 'curator' })]],
      3: [['Kari Moe', "I'm the director now", ...fact('Kari Moe', 'role', 'director')]],
      5: [['Kari Moe', 'I left the Museum', ...works('Kari Moe', 'Museum', { valid_to: '2026-03-04' })]],
    },
    left: { cards: [], relations: ['Kari Moe works_at Museum: director, ended 2026-03-04'], values: [] },
  },
  'somebody has three jobs': {
    known: { person: ['Kari Moe'] },
    meetings: {
      1: [['Kari Moe', "I'm curator at the Museum", ...works('Kari Moe', 'Museum', { role: 'curator' })]],
      4: [['Kari Moe', 'I also advise the County', ...works('Kari Moe', 'County', { role: 'adviser' })]],
      5: [['Kari Moe', 'I own Brix', ...works('Kari Moe', 'Brix', { role: 'owner', valid_from: '2020' })]],
    },
    left: {
      cards: ['Kari Moe: adviser, County'],
      relations: [
        'Kari Moe works_at Brix: owner, since 2020, active',
        'Kari Moe works_at County: adviser, active',
        'Kari Moe works_at Museum: curator, active',
      ],
    },
  },
  'who leaves an employer leaves the reporting lines there': {
    known: { person: ['Kari Moe', 'Henrik Aas'] },
    meetings: {
      1: [
        ['Kari Moe', "I'm curator at the Museum", ...works('Kari Moe', 'Museum', { role: 'curator' })],
        ['Henrik Aas', 'I run the Museum', ...works('Henrik Aas', 'Museum', { role: 'director' })],
      ],
      2: [
        ['Kari Moe', 'Henrik Aas is my boss', ...reports('Kari Moe', 'Henrik Aas')],
        ['Kari Moe', 'Tor Lie works for me', ...reports('Tor Lie', 'Kari Moe')],
      ],
      4: [
        ['Kari Moe', 'I work at the County', ...works('Kari Moe', 'County')],
        ['Kari Moe', 'My boss is Eva Dahl', ...reports('Kari Moe', 'Eva Dahl')],
      ],
      5: [['Henrik Aas', 'Kari left the Museum', ...works('Kari Moe', 'Museum', { valid_to: '2026-03-03' })]],
    },
    left: {
      relations: [
        'Henrik Aas works_at Museum: director, active',
        'Kari Moe reports_to Eva Dahl: active',
        'Kari Moe reports_to Henrik Aas: ended 2026-03-03',
        'Kari Moe works_at County: active',
        'Kari Moe works_at Museum: curator, ended 2026-03-03',
        'Tor Lie reports_to Kari Moe: ended 2026-03-03',
      ],
    },
  },
}

/** Oldest first, newest first, and some between. */
function ordersOf(count: number): number[][] {
  const oldestFirst = Array.from({ length: count }, (_, i) => i)
  // A sine gives scattered but repeatable numbers, so an order that fails comes back on the next
  // run, which `Math.random` wouldn't allow. For three changes, seed 3 gives about 0.14, -0.28 and
  // 0.41, hence the order 1, 0, 2.
  const places = (seed: number) => oldestFirst.map(i => Math.sin((i + 1) * seed))
  const shuffled = [3, 5, 7, 11, 13, 17, 19, 23].map(seed => {
    const place = places(seed)
    // The elements are their own indexes, so `a` and `b` look up their sort keys directly.
    // `toSorted` copies, which leaves `oldestFirst` as it is for the other seeds.
    return oldestFirst.toSorted((a, b) => place[a]! - place[b]!)
  })
  // Ten orders whatever the count, which the test relies on when it picks one by index. With few
  // changes some repeat: two changes have only two orders.
  return [oldestFirst, oldestFirst.toReversed(), ...shuffled]
}

/**
 * A change without a dated first line gets an empty string and so sorts before the dated ones.
 */
const toldAt = ({ evidence }: ProposalChange) => evidence[0]?.meetingDate ?? ''

/** `order`: places among the changes that wait, the oldest first. What is only asked then is accepted last. */
async function acceptIn(order: (count: number) => readonly number[], { known = {}, meetings }: Case) {
  const { ctx, db, pending, hold } = await scripted()
  for (const [kind, names] of Object.entries(known))
    await ctx.identity.applyOps(
      names.map(name => ({ op: 'upsertEntity', kind: kind as EntityKind, name, another: true })),
    )
  // Whole-number keys are iterated in ascending order however the case lists them, so the meetings
  // are held by day. They come out as strings, hence `Number(day)`.
  for (const [day, said] of Object.entries(meetings)) await hold(`on-${day}`, Number(day), ...said)
  // Changes told on the same day are ordered by their summary, so that a place means the same
  // change in each run. The list is fixed here: places would shift if `pending()` were read again
  // after each accept.
  const waiting = pending().sort(
    (a, b) => toldAt(a).localeCompare(toldAt(b)) || a.summary.localeCompare(b.summary),
  )
  // One change for each call, even if a proposal holds several, so that changes of the same
  // proposal can be accepted apart.
  const accept = ({ proposalId, changeId }: (typeof waiting)[number]) =>
    decideProposal(ctx, { proposalId, decisions: [{ changeId, action: 'accept' }] })
  for (const place of order(waiting.length)) await accept(waiting[place]!)
  // Accepting may raise new questions, so the list is read afresh each time. The loop ends only if
  // accepted changes leave it.
  while (pending().length > 0) await accept(pending()[0]!)

  // Read after the last accept, since accepting can rename a contact: the fees of Skarv are
  // expected under Pilot 27.
  const names = ctx.names()
  const contacts = Object.values(ctx.identity.store.entities).filter(({ archived }) => !archived)
  const cards = contacts.map(({ id, name }) => ({ name, ...cardOf(ctx, id) }) as Record<string, string>)
  // Rows of every status are taken, so a duplicate that some order leaves behind shows up as an
  // extra line and fails the case.
  const relations = db.all<RelationRow>('SELECT * FROM relations').map(row => relationView(db, row, names))
  // Only active items count, so a replaced price that is still active would appear as a second
  // value.
  const items = db.all<ItemRow>(`SELECT * FROM items WHERE status = 'active'`)
  // Rows are stored in the order of acceptance, so each list is sorted; otherwise equal memories
  // would differ. Contacts with neither role nor employer have no line in `cards`.
  return {
    contacts: contacts.map(({ kind, name }) => `${kind} ${name}`).sort(),
    cards: cards
      .filter(({ role, org }) => role || org)
      .map(({ name, role, org }) => `${name}: ${[role, org].filter(Boolean).join(', ')}`)
      .sort(),
    relations: relations
      .map(({ fromName, type, toName, role, validFrom, status, validTo }) => {
        // Empty parts drop out: a curator with no start who left gives 'curator, ended
        // 2026-03-02', and an active job without a role just 'active'.
        const details = [role, validFrom && `since ${validFrom}`, [status, validTo].filter(Boolean).join(' ')]
        return `${fromName} ${type} ${toName}: ${details.filter(Boolean).join(', ')}`
      })
      .sort(),
    /** What has one value at a time: prices, deadlines, roles. */
    values: items
      .filter(({ predicate, kind }) => isSingleValued(predicate, kind))
      .map(row => `${names.name(row.subject_id)} ${row.predicate}: ${row.object_text ?? row.statement}`)
      .sort(),
  }
}

test.each(Object.entries(CASES))('%s', async (_, { left, ...told }) => {
  // How many changes will wait is known only once the meetings are held, so `ordersOf(0)` serves
  // just to count the orders.
  for (const i of ordersOf(0).keys()) {
    let order: readonly number[] = []
    // The callback keeps the order it hands over, for the comparison below. `left` is passed only
    // because `Case` requires it.
    const memory = await acceptIn(count => (order = ordersOf(count)[i]!), { left, ...told })
    // The order stands on both sides, so it can't fail by itself but shows in the diff which one
    // broke the case. `toMatchObject` ignores keys that `left` lacks, yet compares arrays by their
    // full length.
    expect({ order, ...memory }).toMatchObject({ order, ...left })
  }
})
