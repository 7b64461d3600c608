/*
 * Checks the decisions for facts and relations, and the mapping of free text to relation types.
 * The tables start from one known record and override single fields of the candidate or of that
 * record, so a row shows just what makes its case differ. Most rows check part of the decision
 * through `toMatchObject`.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { reconcileFact, reconcileRelation } from './reconcile.ts'
import { canonicalRelationType } from './relations.ts'

const observedAt = '2026-03-10T12:00:00Z'
/**
 * Valid since 2025-06 and last heard on 2025-07-01. These two dates decide whether a candidate is
 * older history or news.
 */
const known = { id: 'old', status: 'active', sticky: false, validFrom: '2025-06', observedAt: '2025-07-01' }

// In the second row the value ended on the day it is heard again, which still supports the old
// statement. With an end on 2026-01-31 it has returned. The rows with `validFrom` show that an
// early or unreadable start does not make a candidate history when it was heard later.
test.each([
  [{ dedupeKey: 'ceo' }, { status: 'superseded' }, { action: 'corroborate', targetId: 'old' }],
  [{ dedupeKey: 'ceo' }, { status: 'superseded', validTo: '2026-03-10' }, { action: 'corroborate' }],
  [{ dedupeKey: 'ceo' }, { status: 'superseded', validTo: '2026-01-31' }, { action: 'propose_return' }],
  [{ dedupeKey: 'ceo' }, { status: 'retracted' }, { action: 'blocked' }],
  [{ dedupeKey: 'ceo' }, { status: 'pending' }, { action: 'insert' }],
  [{ predicate: 'interest' }, {}, { action: 'insert' }],
  [{}, { sticky: true, conflictGroup: 'cg_1' }, { action: 'conflict_with_sticky', conflictGroup: 'cg_1' }],
  [{ observedAt: '2025-05-01' }, {}, { action: 'insert_history', validTo: '2025-06', supersededBy: 'old' }],
  [{ validFrom: '2024' }, {}, { action: 'propose_supersede', targetId: 'old' }],
  [{ validFrom: 'unknown' }, {}, { action: 'propose_supersede', targetId: 'old' }],
])('the fact %j against %j', (candidate, existing, decision) => {
  const fact = { dedupeKey: 'cto', predicate: 'role', observedAt, ...candidate }
  expect(reconcileFact(fact, [{ ...known, dedupeKey: 'ceo', ...existing }])).toMatchObject(decision)
})

test('a value that was replaced and is heard again later would replace the current one', () => {
  const values = [
    { ...known, id: 'first', dedupeKey: '4000', status: 'superseded', validTo: '2025-09-01' },
    { ...known, dedupeKey: '3500', validFrom: '2025-09-01' },
  ]
  const heard = (observedAt: string) =>
    reconcileFact({ dedupeKey: '4000', predicate: 'price:retainer', observedAt }, values)
  // 4000 gave way to 3500 on 2025-09-01. Heard in November it is news against 3500, but heard in
  // August it still fits the time when 4000 held.
  expect(heard('2025-11-01')).toEqual({ action: 'propose_supersede', targetId: 'old' })
  expect(heard('2025-08-01')).toEqual({ action: 'corroborate', targetId: 'first' })
})

// Unless a row says otherwise, the candidate is a job at lumo while acme is the current one. An
// end that is told of acme closes that relation and creates nothing, whereas news of lumo closes
// acme and adds a relation.
test.each([
  [{ toId: 'acme' }, { action: 'corroborate', fillValidFrom: null }],
  [
    { toId: 'acme', validTo: '2026-01' },
    { action: 'propose_end', validTo: '2026-01', alsoCreate: false },
  ],
  [{ validTo: '2020' }, { action: 'insert', status: 'ended' }],
  [{ type: 'client_of' }, { action: 'insert', status: 'active' }],
  [{ observedAt: '2025-05-01' }, { action: 'insert_history', validTo: '2025-06' }],
  [{ validFrom: '2021' }, { action: 'propose_end', validTo: '2021', alsoCreate: true }],
  [{}, { action: 'propose_end', validTo: '2026-03-10', alsoCreate: true }],
])('the relation %j against a current employer', (candidate, decision) => {
  const job = { fromId: 'ben', toId: 'acme', type: 'works_at' }
  expect(
    reconcileRelation({ ...job, toId: 'lumo', observedAt, ...candidate }, [{ ...known, ...job }]),
  ).toMatchObject(decision)
})

test('a job ends on the day that the user had when the next one was told', () => {
  vi.stubEnv('TZ', 'America/Los_Angeles')
  // Registered before the first assertion, so the time zone is also restored when one fails.
  onTestFinished(() => void vi.unstubAllEnvs())
  const job = { fromId: 'ben', type: 'works_at' }
  const told = { ...job, toId: 'lumo', observedAt: '2026-03-11T01:00:00Z' }
  const current = { ...job, id: 'old', status: 'active', toId: 'acme', observedAt: '2026-02-01T01:00:00Z' }
  // 01:00 UTC on 11 March is still the evening of 10 March in Los Angeles.
  expect(reconcileRelation(told, [current])).toMatchObject({ action: 'propose_end', validTo: '2026-03-10' })
  // The older news makes lumo history, ending when acme was first known: 1 February 01:00 UTC,
  // which is 31 January there.
  expect(reconcileRelation({ ...told, observedAt: '2026-01-01T01:00:00Z' }, [current])).toEqual({
    action: 'insert_history',
    validTo: '2026-01-31',
  })
})

const client = { fromId: 'ben', toId: 'acme', type: 'client_of' }
const left = { ...known, ...client, id: 'left', status: 'ended', validFrom: '2020', validTo: '2024-06' }
const back = { ...known, ...client, id: 'back', validFrom: '2025-02' }

// The last row has both spells on record. Its end, 2024-06-01, lies before the return in 2025-02,
// so it belongs to the first spell.
test.each([
  ['2023-05-10', null, [left], { action: 'corroborate' }],
  ['2026-03-10', null, [left], { action: 'propose_return' }],
  ['2026-03-10', null, [left, back], { action: 'corroborate', targetId: 'back' }],
  ['2024-06-01', '2024-06-01', [left, back], { action: 'corroborate', targetId: 'left' }],
])('a client who left and came back, told of at %s until %s', (observedAt, validTo, existing, decision) => {
  expect(reconcileRelation({ ...client, observedAt, validTo }, existing)).toMatchObject(decision)
})

// "constructor" is a property that plain objects inherit, so it must not be found among the
// synonyms.
test.each([
  ['Employed-By', 'works_at', null],
  [' mentor of ', 'custom', 'mentor of'],
  ['constructor', 'custom', 'constructor'],
  ['', 'custom', 'Related'],
])('"%s" is a relation of type %s', (text, type, label) => {
  expect(canonicalRelationType(text)).toEqual({ type, label })
})
