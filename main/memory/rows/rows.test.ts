/*
 * Checks the memory rows through their effects: states and names derived from them, search hits,
 * and what deletions and waiting proposals do to later lookups. Apart from the due date table,
 * which needs just a fixed clock, each test opens its own test memory and changes it step by step,
 * so the order of statements within a test matters. Several tests ask the same question before and
 * after a change.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { ProposalChange } from '../../../common/memory/proposals.ts'
import { learnedItem, learnedRelation, openTestMemory } from '../../../tests/support/memory.ts'
import { pruneCommonTerms, pruneCommonTermsAsync } from './common-terms.ts'
import { findEntitiesByName, getEntityRow } from './entities.ts'
import { addEvidence } from './evidence.ts'
import { updateItemRow } from './items.ts'
import { insertProposal, pendingEmployment } from './proposals.ts'
import { commitmentStateOf, itemView } from './record-views.ts'
import { addTombstone, nameTombstone } from './tombstones.ts'

/**
 * The cast lets a test give only the fields it needs, so a change here may lack even its decision.
 */
const proposalOf = (...changes: Array<Partial<ProposalChange>>) =>
  ({
    source: 'meeting',
    sourceRef: 'm1',
    title: '',
    changes: changes as ProposalChange[],
  }) as const

// A due month lasts through its last day: 2024-03 is open on 31 March and overdue on 1 April. A
// due text that is no date, such as "1 week", never makes the commitment overdue.
test.each([
  ['2024-03', '2024-03-31', 'open'],
  ['2024-03', '2024-04-01', 'overdue'],
  ['2024-03-15', '2024-03-15', 'open'],
  ['2024-03-15', '2024-03-16', 'overdue'],
  ['1 week', '2030-01-01', 'open'],
])('a commitment due %s is, on %s, %s', (due_date, today, state) => {
  // Only Date is faked, so real timers keep running. The clock is restored even when the
  // expectation fails.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.parse(`${today}T23:00:00Z`) })
  onTestFinished(() => void vi.useRealTimers())
  expect(commitmentStateOf({ kind: 'commitment', status: 'active', due_date })).toBe(state)
})

test('a commitment is likely done while a proposal would complete it', async () => {
  const { ctx, db } = await openTestMemory()
  const row = learnedItem(ctx, { kind: 'commitment', subjectId: 'person:self', statement: 'Send it' })
  const state = () => itemView(db, row, ctx.names()).commitmentState
  // A rejected change leaves the commitment open although its proposal is stored; the second one,
  // without a decision, counts as waiting.
  insertProposal(db, proposalOf({ action: 'complete_item', targetItemId: row.id, decision: 'rejected' }))
  expect(state()).toBe('open')
  insertProposal(db, proposalOf({ action: 'complete_item', targetItemId: row.id }))
  expect(state()).toBe('likely_done')
})

test('of the jobs that wait for review, the latest that is really new and has begun counts', async () => {
  const { ctx, db } = await openTestMemory()
  learnedRelation(ctx, { fromId: 'person:ann', toId: 'org:acme', type: 'works_at', validFrom: '2024' })
  const job = (toId: string, validFrom: string) =>
    ({
      action: 'create_relation',
      relation: { fromId: 'person:ann', type: 'works_at', toId, validFrom },
    }) as const
  // Neither counts: org:acme is the job already stored, and org:old began in 2020, before that
  // job's 2024.
  insertProposal(db, proposalOf(job('org:acme', '2027'), job('org:old', '2020')))
  expect(pendingEmployment(db, 'person:ann')).toBeNull()
  // This needs a clock at which 2026 has begun but April 2026 hasn't: org:b then beats org:a by
  // its later start, and org:c is still to come.
  insertProposal(db, proposalOf(job('org:a', '2025'), job('org:b', '2026'), job('org:c', '2026-04')))
  expect(pendingEmployment(db, 'person:ann')?.toId).toBe('org:b')
})

test('an item is found once it no longer waits for review, and has one quote from each line', async () => {
  const { ctx, db } = await openTestMemory()
  const { id } = learnedItem(
    ctx,
    { subjectId: 'name:Ann', statement: 'Likes sailing', status: 'pending' },
    'm1',
  )
  // Both words must match, so a hit shows that the subject's name is indexed with the statement
  // and that "sailing" is found by its stem.
  const hits = () => db.scalar(`SELECT COUNT(*) FROM items_fts WHERE items_fts MATCH 'ann sail'`)
  expect(hits()).toBe(0)
  updateItemRow(db, id, { status: 'active' })
  expect(hits()).toBe(1)
  // Line u1 was stored when the item was learned, so adding it again gives false; u2 is new.
  expect(
    ['u1', 'u2'].map(utteranceId => addEvidence(db, 'item', id, { meetingId: 'm1', utteranceId }, '')),
  ).toEqual([false, true])
})

test('the entity copy follows the store, and an entity keeps its row number', async () => {
  const { ctx, db } = await openTestMemory()
  await ctx.identity.applyOps(
    ['Ann', 'Bob'].map(name => ({ op: 'upsertEntity', kind: 'person', name, aliases: [`${name}y`] })),
  )
  const rid = getEntityRow(db, 'person:bob')?.rid
  await ctx.identity.applyOps([
    { op: 'deleteEntity', entity: 'Ann' },
    { op: 'renameEntity', entity: 'Bob', name: 'Robert' },
  ])
  // The deleted entity's alias finds nothing, while Bob is still found by his former name, and by
  // the new one in spite of the accent.
  expect(['ANNY', 'bob', 'Róbert'].map(name => findEntitiesByName(db, name).length)).toEqual([0, 1, 1])
  // Search rows are tied to entities by row number, so a rename that changed it would break the
  // match.
  expect(db.column(`SELECT rowid FROM entity_fts WHERE entity_fts MATCH 'ann OR robert'`)).toEqual([rid])

  // a file whose keys an earlier version made
  db.run('UPDATE entity_index SET key_rules = NULL')
  // With every key spoiled, the name can be found again only if following the same, unchanged
  // store rebuilds the keys.
  db.run(`UPDATE entity_keys SET key = 'earlier ' || key`)
  ctx.identity.follow(ctx.identity.store)
  expect(findEntitiesByName(db, 'Robert')).toMatchObject([{ rid }])
})

test('a deletion on a device with an earlier version holds for a Japanese name', async () => {
  const { db } = await openTestMemory()
  // The key holds a space, so the lookup has to try the words joined by a space too. The honorific
  // さん doesn't prevent a match, but another given name does.
  addTombstone(db, { kind: 'name', ref: 'person:田中-太郎', nameKey: '田中 太郎' })
  expect(['田中 太郎さん', '田中 次郎'].map(name => nameTombstone(db, name)?.kind)).toEqual([
    'name',
    undefined,
  ])
})

test('placeholders and unknown ids still have a name', async () => {
  const { ctx, db } = await openTestMemory()
  // The meeting id itself holds a colon, so the speaker number has to be taken from after the last
  // one. Speaker 1 has no row and is counted from one, as "Speaker 2"; "x" is no number and gives
  // "Speaker ?".
  db.run(`INSERT INTO meeting_speakers VALUES ('a:b', 0, 'Mika', NULL)`)
  const ids = [
    'person:self',
    'speaker:a:b:0',
    'speaker:a:b:1',
    'speaker:m:x',
    'name:Jo: the boss',
    'project:new-website',
    '',
  ]
  expect(ids.map(ctx.names().name)).toEqual([
    'Ada Lovelace',
    'Mika',
    'Speaker 2',
    'Speaker ?',
    'Jo: the boss',
    'new website',
    '',
  ])
})

test('common terms are pruned, and a term counts from the moment that it is first said', async () => {
  const { db } = await openTestMemory()
  const index = (rid: number, tokens: string[]) =>
    db.run('INSERT INTO segments_fts (rowid, tok) VALUES (?, ?)', rid, tokens.join(' '))
  // Each term stands in as many segments as its name says: segment 3 holds all four, segment 500
  // only t600, and those after 600 none.
  for (let rid = 1; rid <= 1_000; rid++)
    index(
      rid,
      [600, 5, 300, 40].filter(count => rid <= count).map(count => `t${count}`),
    )
  const terms = ['t600', 't5', 'novel', 't300', 't40']
  // At 199 segments the terms come back untouched, in their given order. At 1,000 they come rarest
  // first, without "novel", which no segment holds yet.
  expect(pruneCommonTerms(db, 'segments_vocab', 199, terms)).toEqual(terms)
  expect(pruneCommonTerms(db, 'segments_vocab', 1_000, terms)).toEqual(['t5', 't40', 't300', 't600'])
  expect(pruneCommonTerms(db, 'segments_vocab', 1_000, terms, 3, 900)).toEqual(['t5', 't40', 't300'])
  // One segment now holds "novel", so it is the rarest term and leads the list; counts kept from
  // the calls above would still leave it out.
  index(1_001, ['novel'])
  expect(await pruneCommonTermsAsync(db, 'segments_vocab', 1_001, terms, 3, 300)).toEqual([
    'novel',
    't5',
    't40',
  ])
})
