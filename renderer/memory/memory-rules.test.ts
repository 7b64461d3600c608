/*
 * Checks the pure rules behind the memory pages: the order of commitments, the grouping of items,
 * the decisions sent for a proposal, and the wording of changes, coverage, costs and deletions.
 * The inputs are partial records cast to their full types, holding little more than the fields
 * that matter to the rule under test.
 */
import { expect, test } from 'vitest'
import { sortCommitments } from '../../common/memory/commitment-order.ts'
import type { DeletionPreview } from '../../common/memory/edits.ts'
import type { MemoryProposal, ProposalChange } from '../../common/memory/proposals.ts'
import type { MemoryItem } from '../../common/memory/records.ts'
import type { SearchCoverage } from '../../common/memory/search.ts'
import { translateNow } from '../texts/translate.ts'
import { coverageMessage, formatUsd } from './display/texts.ts'
import { hubChangeText } from './hub/hub-texts.ts'
import { groupItemsByKind } from './lists/item-order.ts'
import { deletionSummary } from './person/deletion/deletion-rules.ts'
import { buildProposalDecisions, proposalEditText } from './proposals/decisions.ts'

/**
 * Ids are the positions as strings, so an expected result can be read as a list of input
 * positions.
 */
const items = (...fields: Array<Partial<MemoryItem>>) =>
  fields.map((each, i) => ({ id: `${i}`, observedAt: '', evidence: [], ...each }) as unknown as MemoryItem)

test('commitments come by state, then by due date', () => {
  const sorted = sortCommitments(
    items(
      { commitmentState: 'done' },
      { commitmentState: 'likely_done' },
      {},
      { dueDate: '2024-03-05' },
      { dueDate: '2024-03' },
      { commitmentState: 'overdue', dueDate: '2025-01-01' },
    ),
  )
  // Input reversed: overdue leads despite its later date, then '2024-03' before '2024-03-05', then
  // the undated one, likely_done and done. State thus outweighs date, and a month comes before a
  // day within it.
  expect(sorted.map(({ id }) => id).join('')).toBe('543210')
})

test('only items of one kind disagree with each other', () => {
  const groups = groupItemsByKind(
    items(
      { kind: 'fact', conflictGroup: 'g' },
      { kind: 'fact' },
      { kind: 'fact', conflictGroup: 'g' },
      { kind: 'status', conflictGroup: 'g' },
    ),
  )
  // Item 3 shares group 'g' with two facts but stays alone, as its kind differs. Facts 0 and 2
  // join in the place of the first, ahead of item 1.
  expect(groups.map(({ kind, rows }) => [kind, rows.map(row => row.map(({ id }) => id).join())])).toEqual([
    ['status', ['3']],
    ['fact', ['0,2', '1']],
  ])
})

test('decisions carry whole edited records and skip what is decided', () => {
  const changes = [
    { changeId: 'item', item: { kind: 'fact', statement: 'old' } },
    { changeId: 'relation', relation: { type: 'knows' } },
    { changeId: 'who', action: 'resolve_identity' },
    { changeId: 'done', decision: 'accepted' },
  ].map(change => ({ decision: 'pending', ...change }))
  // The same edit is given to all four changes, so the differences in the result come from the
  // changes. The item and the relation take the trimmed 'new', the identity question can only be
  // accepted, and 'done' is left out because its own decision replaces the default 'pending'.
  const edit = { action: 'edit', edited: ' new ', chosenEntityId: null } as const
  expect(
    buildProposalDecisions({ id: 'p', changes } as MemoryProposal, {
      item: edit,
      relation: edit,
      who: edit,
      done: edit,
    }).decisions,
  ).toEqual([
    { changeId: 'item', action: 'edit', editedItem: { kind: 'fact', statement: 'new' } },
    { changeId: 'relation', action: 'edit', editedRelation: { type: 'knows', label: 'new' } },
    { changeId: 'who', action: 'accept', chosenEntityId: null },
  ])
})

test('only what the answer can change is offered for editing', () => {
  const texts = [
    { action: 'create_relation', relation: { type: 'friend_of' }, summary: 'Ben is a friend of Ada' },
    { action: 'create_relation', relation: { type: 'custom', label: 'Mentor' } },
    { action: 'end_relation', relation: { type: 'friend_of' } },
  ].map(change => proposalEditText(change as ProposalChange, translateNow))
  // The relation's type or custom label is offered, not the summary sentence; ending a relation
  // leaves nothing to edit, hence null.
  expect(texts).toEqual(['Friend', 'Mentor', null])
})

test.each([
  ['Unlinked Ann from 2 meetings', 'memory.hub.changeUnlinkedMeetings Ann,2'],
  ['Read Q1: plan: 3 memories, 1 for review', 'memory.hub.changeRead Q1: plan,1,3'],
  ['Mark done: Send it', 'memory.changed.done Send it'],
  ['Deleted an item', 'Deleted an item'],
])('the change "%s" is recognised', (summary, text) => {
  expect(hubChangeText(summary, (key, params = {}) => `${key} ${Object.values(params)}`)).toBe(text)
})

test('coverage, costs and the consequences of a deletion in words', () => {
  const coverage = (meetingsInScope: number, indexedInScope: number) =>
    coverageMessage({ totalMeetings: 12, meetingsInScope, indexedInScope } as SearchCoverage, 'found')
  // With nothing in scope the message counts all 12 meetings; with 7 of 10 indexed it reports the
  // 3 still lacking.
  expect([coverage(0, 0)?.params, coverage(10, 7)?.params]).toEqual([{ n: 12 }, { k: 3, n: 10 }])
  expect([-1, 0.004, 1.5].map(formatUsd)).toEqual(['$0.00', '$0.004', '$1.50'])
  const { removed } = deletionSummary(
    'delete_ai_memories',
    { aiItems: 4, relations: 0 } as DeletionPreview,
    0,
  )
  // Relations count 0 and so get no line of their own.
  expect(removed.map(({ key, params }) => translateNow(key, params))).toEqual(['Things the AI learned: 4'])
})
