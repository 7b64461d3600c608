/*
 * Checks the rules behind a contact's page that need no rendering: the excerpt of a meeting
 * summary, the operations made from the identity form, and the start position of a graph node. The
 * form is tested both by the operations it yields and by the store that results from applying
 * them.
 */
import { expect, test } from 'vitest'
import { applyVaultOps } from '../../../common/identity/apply-vault-op.ts'
import { emptyVaultStore, type VaultEntity } from '../../../common/identity/vault-store.ts'
import { graphSeedPosition } from '../graph/engine-data.ts'
import { identityFields, identityOperations } from './identity-edit.ts'
import { SUMMARY_PENDING, summaryExcerpt } from './summary-excerpt.ts'

// The fourth row has nothing between its first two headings, so the excerpt comes from the next
// section that holds text. The last row keeps underscores inside a word and asterisks between
// digits.
test.each([
  [' ', null],
  ['# Summary\n\n_Generating summary..._', SUMMARY_PENDING],
  ['## Title\n- **Ship** the [plan](http://x) by `May`', 'Ship the plan by May'],
  ['# Meeting Summary\n\n## TL;DR\nThe refit moves.\n\n## Action Items\n- [ ] Send it', 'The refit moves.'],
  ['1. _soon_ snake_case_name 2*3*4', 'soon snake_case_name 2*3*4'],
])('the excerpt of %j', (summary, excerpt) => {
  expect(summaryExcerpt(summary)).toBe(excerpt)
})

test('the identity form sends only what changed', () => {
  const store = { ...emptyVaultStore(), profile: { about: 'kept' } }
  const entity = {
    id: 'person:self',
    name: 'Ada',
    aliases: ['Lovelace, Ada'],
    attributes: { role: 'CTO', title: 'Dr' },
  } as unknown as VaultEntity
  // The stored alias holds a comma and would split in two, yet the untouched form must yield no
  // operation.
  const shown = identityFields(store, entity)
  expect(identityOperations(store, entity, shown)).toEqual([])
  // The list is compared in order. The name is trimmed, "A, B\nA" splits into A, B, A and loses
  // the repeat, and an emptied role deletes both stored keys, since a remaining title would fill
  // the field again.
  expect(
    identityOperations(store, entity, { name: ' Ada L ', role: '', org: 'Acme', aliases: 'A, B\nA' }),
  ).toEqual([
    { op: 'setProfile', profile: { about: 'kept', name: 'Ada L' } },
    { op: 'setAliases', entity: entity.id, aliases: ['A', 'B'] },
    { op: 'deleteAttribute', entity: entity.id, key: 'role' },
    { op: 'deleteAttribute', entity: entity.id, key: 'title' },
    { op: 'setAttribute', entity: entity.id, key: 'org', value: 'Acme' },
  ])
})

// The former name is left out, typed along, or left out while the new one is typed, which covers
// both orders of setAliases and renameEntity.
test.each(['Tomo', 'Tomo, Tomoko Sato', 'Tomoko Abe, Tomo'])(
  'a contact who gets a new name and the other names "%s" at once is still known by the former one',
  aliases => {
    const by = { now: '2026-03-10T12:00:00.000Z', source: 'manual' }
    const add = { op: 'upsertEntity', kind: 'person', name: 'Tomoko Sato' } as const
    const store = applyVaultOps(emptyVaultStore(), [add], by)
    const tomoko = store.entities['person:tomoko-sato']!
    const typed = { ...identityFields(store, tomoko), name: 'Tomoko Abe', aliases }
    const edited = applyVaultOps(store, identityOperations(store, tomoko, typed), by)
    expect(edited.entities[tomoko.id]?.name).toBe('Tomoko Abe')
    // Other aliases may be present too; only the loss of these two fails the test.
    expect(edited.entities[tomoko.id]?.aliases).toEqual(expect.arrayContaining(['Tomo', 'Tomoko Sato']))
  },
)

// The position follows from the id alone, so fixed numbers can be expected, each within 0.05.
test('a node starts where its id puts it', () => {
  expect(graphSeedPosition('a')).toEqual({ x: expect.closeTo(-110.3, 1), y: expect.closeTo(86.2, 1) })
})
