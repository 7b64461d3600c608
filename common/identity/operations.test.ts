/*
 * Runs vault operations on small stores and checks the resulting entities, facts, relationships
 * and audit summaries. Stores are built from operations too, and fixtures are shared between
 * tests, which works because applying an operation leaves the given store as it was. An undo is
 * made from the snapshot that a merge leaves in its audit entry. The last tests ask for merge
 * candidates and check who is offered and with what confidence.
 */
import { describe, expect, test } from 'vitest'
import { applyVaultOp, applyVaultOps, upgradeVaultStore } from './apply-vault-op.ts'
import type { MergeSnapshot } from './merge/snapshot.ts'
import { mergeCandidates } from './merge-candidates.ts'
import type { VaultOp } from './vault-op.ts'
import { emptyVaultStore, SELF_ID, type VaultStore } from './vault-store.ts'

/**
 * Each call of by() is one second later than the one before, so batches have a definite order in
 * time without the real clock.
 */
let tick = 0
const by = (source = 'manual') => ({ now: new Date(++tick * 1000).toISOString(), source })
/**
 * All operations of one call share a single time and source.
 */
const storeOf = (...ops: VaultOp[]) => applyVaultOps(emptyVaultStore(), ops, by())
const person = (name: string): VaultOp => ({ op: 'upsertEntity', kind: 'person', name })
const worksAt = (from: string, to: string): VaultOp => ({ op: 'addRelationship', from, to, type: 'works_at' })
/**
 * What an undo has to bring back. The audit log is left out, since it grows with the undo as well.
 */
const content = ({ entities, facts, relationships }: VaultStore) => ({ entities, facts, relationships })

describe('operations', () => {
  // Written with the source "manual", which outranks the "meeting" that the table below uses.
  const known = storeOf(
    { op: 'setProfile', profile: { name: 'Ada' } },
    { op: 'setAttribute', entity: 'Ben', key: 'role', value: 'CEO' },
    { op: 'setFact', subject: 'Ben', predicate: 'likes', object: 'tea' },
    worksAt('Ben', 'Acme'),
  )

  // The rows cover values of a weaker source, the protected user entity, and requests that are
  // already fulfilled or can't be. "Likes" finds the fact stored as "likes", though the summary
  // repeats the spelling of the request.
  test.each<[VaultOp, string]>([
    [person('ben さん'), 'Kept person "Ben" unchanged'],
    [
      { op: 'setAttribute', entity: 'Ben', key: 'role', value: 'intern' },
      'Kept Ben role "CEO" (your edit outranks meetings)',
    ],
    [
      { op: 'setFact', subject: 'Ben', predicate: 'Likes', object: 'rum' },
      'Kept fact Ben Likes (your edit outranks meetings)',
    ],
    [{ op: 'deleteEntity', entity: 'Me' }, 'Self is pinned and cannot be deleted'],
    [{ op: 'mergeEntities', into: 'Ben', from: 'self' }, 'Self cannot be merged away'],
    [{ op: 'mergeEntities', into: 'Ben', from: 'Acme' }, 'Only entities of the same kind can be merged'],
    [{ op: 'setEntityArchived', entity: 'Ben', archived: false }, 'Ben is already in Contacts'],
    [
      { op: 'setMeetingAttendance', meetingId: 'm', attendees: ['Nobody'] },
      'Meeting attendance is already grounded',
    ],
  ])('%j from a meeting changes nothing', (op, summary) => {
    const { store, audit } = applyVaultOp(known, op, by('meeting'))
    // The very same object, not just an equal one: that is how a caller can tell that nothing
    // changed.
    expect(store).toBe(known)
    expect(audit.summary).toBe(summary)
  })

  test('later operations change neither the given store nor earlier audit entries', () => {
    const before = JSON.stringify(known)
    const store = applyVaultOps(
      known,
      [
        { op: 'upsertEntity', kind: 'person', name: 'Ben', aliases: ['B'] },
        { op: 'renameEntity', entity: 'B', name: 'Benno' },
        { op: 'deleteEntity', entity: 'Benno' },
      ],
      by(),
    )
    expect(JSON.stringify(known)).toBe(before)
    // Three operations leave three entries, so this is the one of the upsert. Its prev must still
    // show Ben without the alias "B", though the rename and the deletion came after it.
    expect(store.audit.at(-3)?.prev).toEqual({ attributes: { role: 'CEO' }, aliases: [] })
    // Ben's fact and his job go with him, or they would point at an entity that no longer exists.
    expect([store.facts, store.relationships]).toEqual([{}, {}])
  })

  test('a name given by mistake is forgotten, and one that was an alias before is not', () => {
    // Renames by id, so that Ben is found whatever he is called at that moment.
    const ben = (...names: string[]) =>
      applyVaultOps(
        storeOf({ op: 'upsertEntity', kind: 'person', name: 'Ben', aliases: ['Benno'] }),
        names.map(name => ({ op: 'renameEntity', entity: 'person:ben', name })),
        by(),
      ).entities['person:ben']
    // "Bem" was a name just between the two renames, so it doesn't become an alias.
    expect(ben('Bem', 'Ben')).toMatchObject({ name: 'Ben', aliases: ['Benno'] })
    // The same way there and back, but "Benno" was an alias from the start and has to survive it.
    expect(ben('Benno', 'Ben')).toMatchObject({ name: 'Ben', aliases: ['Benno'] })
    // A rename that isn't taken back keeps the old name as an alias, after those already there.
    expect(ben('Ben Lee')).toMatchObject({ aliases: ['Benno', 'Ben'] })
  })

  test('whoever is listed as there and as not there can be marked as there', () => {
    const attending = (name: string, isThere: boolean): VaultOp => ({
      op: 'setPersonMeetingAttendance',
      person: name,
      meetingId: 'm',
      attending: isThere,
    })
    // Ben was marked absent from the meeting and Benno present, so the merged person brings both
    // answers along. Marking him as there has to settle it on one side.
    const { entities } = storeOf(
      ...[person('Ben'), attending('Ben', false), person('Benno'), attending('Benno', true)],
      { op: 'mergeEntities', into: 'Ben', from: 'Benno' },
      attending('Ben', true),
    )
    expect(entities['person:ben']).toMatchObject({ attendedMeetingIds: ['m'], notAttendedMeetingIds: [] })
  })

  test('names with one slug, and names of built-in properties, get entities of their own', () => {
    // "A.B" and "A B" both give the slug a-b, so the second gets a number. An object literal
    // inherits "constructor", so a plain look-up by that name would find something in an empty
    // record.
    const store = storeOf(person('A.B'), person('A B'), {
      op: 'setAttribute',
      entity: 'constructor',
      key: 'constructor',
      value: 'x',
    })
    expect(Object.keys(store.entities)).toEqual(['person:a-b', 'person:a-b-2', 'person:constructor'])
    // A summary that mentioned a former value would mean that the inherited property had been
    // read.
    expect(store.audit.at(-1)?.summary).toBe('Set constructor constructor to "x"')
  })

  test('naming the user merges the person of that name, also when an old store is upgraded', () => {
    // The profile is laid over a finished store, as if it came from before the user was an entity
    // of their own. "ADA" and the contact "Ada" differ just in case and count as one name.
    const old = { ...storeOf(worksAt('Ada', 'Acme')), version: 1, profile: { name: 'ADA' } }
    const store = upgradeVaultStore(old)
    // Ada's job now starts at the user's own entity, so her references moved along.
    expect(Object.keys(store.relationships)).toEqual([`${SELF_ID}|works-at|org:acme`])
    expect(store.audit.slice(-2).map(({ summary }) => summary)).toEqual([
      'Merged Ada into ADA',
      'Updated your profile',
    ])
    // Upgrading again must change nothing, or each start would add to the audit log.
    expect(upgradeVaultStore(store)).toEqual(store)
  })
})

describe('merging', () => {
  // Kate's role and city come from a meeting, Katherine's from the user, so that both conflict
  // when they merge. The "knows" link joins the two to each other, and Zoe stands for a third
  // entity whose list names one of them.
  const apart = applyVaultOps(
    applyVaultOps(
      emptyVaultStore(),
      [
        { op: 'setAttribute', entity: 'Kate', key: 'role', value: 'intern' },
        { op: 'setFact', subject: 'Kate', predicate: 'city', object: 'Oslo' },
      ],
      by('meeting'),
    ),
    [
      {
        op: 'upsertEntity',
        kind: 'person',
        name: 'Katherine',
        aliases: ['KV'],
        attributes: { role: 'CTO' },
        meetingId: 'm1',
      },
      { op: 'setFact', subject: 'Katherine', predicate: 'city', object: 'Rome' },
      { op: 'addRelationship', from: 'Kate', to: 'Katherine', type: 'knows' },
      worksAt('Katherine', 'Acme'),
      person('Zoe'),
      { op: 'markNotSameAs', entity: 'Zoe', other: 'Katherine' },
    ],
    by(),
  )
  // Returns the store along with the operation that takes the merge back; the audit entry's prev
  // is the snapshot.
  const merge = (store: VaultStore, into: string, from: string) => {
    const result = applyVaultOp(store, { op: 'mergeEntities', into, from }, by())
    return {
      store: result.store,
      undo: { op: 'unmergeEntities', snapshot: result.audit.prev as MergeSnapshot } as const,
    }
  }

  test("the user's values win, and unmerging restores everything, once", () => {
    const { store, undo } = merge(apart, 'Kate', 'Katherine')
    // Kate survives, but with Katherine's role, because source counts for more than which side was
    // merged into.
    expect(store.entities['person:kate']).toMatchObject({
      attributes: { role: 'CTO' },
      aliases: ['Katherine', 'KV'],
      meetingIds: ['m1'],
    })
    // Both cities end up under the id person:kate|city, where there is room for one.
    expect(Object.values(store.facts).map(({ object }) => object)).toEqual(['Rome'])
    // The "knows" link is gone, as it would now join Kate to herself.
    expect(Object.keys(store.relationships)).toEqual(['person:kate|works-at|org:acme'])
    expect(store.entities['person:zoe']?.notSameAs).toEqual(['person:kate'])

    const restored = applyVaultOps(store, [undo], by())
    expect(content(restored)).toEqual(content(apart))
    // The second undo finds both entities present and unlinked, and returns the store untouched.
    expect(applyVaultOps(restored, [undo], by())).toBe(restored)
  })

  test('unmerging keeps what was edited since', () => {
    const { store, undo } = merge(apart, 'Kate', 'Katherine')
    const edits: VaultOp[] = [
      { op: 'upsertEntity', kind: 'person', name: 'Kate', aliases: ['Kat'], attributes: { role: 'CEO' } },
      { op: 'deleteFact', factId: 'person:kate|city' },
    ]
    const restored = applyVaultOps(store, [...edits, undo], by())
    // "Katherine" and "KV" came with the merge and leave again, while "Kat" was added later and
    // stays. The role is no longer the "CTO" that the merge left, so "CEO" is kept instead of the
    // former "intern".
    expect(restored.entities['person:kate']).toMatchObject({
      aliases: ['Kat'],
      attributes: { role: 'CEO' },
      meetingIds: [],
    })
    // Kate's city existed right after the merge and was deleted since, so it stays deleted.
    // Katherine's had no record under its old id after the merge, and therefore returns.
    expect(Object.keys(restored.facts)).toEqual(['person:katherine|city'])
  })

  test.each([
    ['person:kate', 'person:katherine'],
    ['person:katherine', 'person:kate'],
  ])('undoing a merge into %s brings both back when another device did the opposite', (into, from) => {
    // This undo belongs to a merge that the store below has never seen; there the same pair was
    // merged in the opposite direction.
    const { undo } = merge(apart, into, from)
    const theirs = applyVaultOps(
      merge(apart, from, into).store,
      [{ op: 'addNote', entity: from, note: 'Hi' }],
      by(),
    )
    const restored = applyVaultOps(theirs, [undo], by())
    expect(restored.entities[into]).toEqual(apart.entities[into])
    const { name, aliases, attributes, meetingIds } = apart.entities[from]!
    // The note was written on the entity that survived on the other device, so it stays there
    // after the undo.
    expect(restored.entities[from]).toMatchObject({ name, aliases, attributes, meetingIds, notes: 'Hi' })
    expect(applyVaultOps(restored, [undo], by())).toBe(restored)
  })

  test('opposite merges end under the id that sorts first, and the inversion can be undone', () => {
    const [first, last] = ['person:kate', 'person:katherine']
    const settled = merge(apart, first, last).store
    // Katherine is already absorbed by Kate, whose id sorts first ("kat" is followed by "e" and
    // not "h"), so the opposite merge has nothing to invert.
    expect(merge(settled, last, first).store).toBe(settled)

    // The other order: now Kate is absorbed first, and the second merge has to hand the entity
    // back to her id.
    const merged = merge(apart, last, first).store
    const { store, undo } = merge(merged, first, last)
    expect(store.entities[first]).toMatchObject({ name: 'Kate', mergedFrom: [{ id: last }] })
    expect(Object.keys(store.facts)).toEqual([`${first}|city`])
    expect(content(applyVaultOps(store, [undo], by()))).toEqual(content(merged))
  })
})

// Each row has a kind, a name, the names that must be offered as its duplicates, and similar ones
// that must not.
test.each([
  [
    'org',
    'ヤマト工業',
    ['ヤマト工業株式会社', '株式会社ヤマト工業', 'ヤマト工業㈱', '（株）ヤマト工業'],
    ['ヤマト', 'ヤマト運輸株式会社'],
  ],
  ['org', 'Norvale Ltd', ['Norvale Limited', 'Norvale GmbH', 'Norvale'], ['Norvale Holdings Ltd']],
  ['person', '伊藤', ['伊藤健一'], ['伊藤忠太郎丸', '佐伊藤']],
  ['person', '伊藤健一', ['伊藤'], ['健一', '伊藤健二', '伊']],
  ['person', '田中さん', ['田中太郎', '田中 花子'], ['中田太郎']],
  ['person', '佐々木健太', ['佐々木'], ['佐々木健']],
  ['person', '森', ['森健一', '森誠'], ['森田', '森田光']],
  ['person', '佐藤健太', ['佐藤'], ['佐藤健']],
  ['person', '中山', ['中山陽菜'], []],
  // too many to ask about
  ['person', '佐藤', [], ['佐藤一', '佐藤二', '佐藤三', '佐藤四']],
] as const)('the %s "%s" may be %j, but not %j', (kind, name, same, others) => {
  // All names of a row share one store, so the wrong ones really compete with the right ones.
  const store = applyVaultOps(
    emptyVaultStore(),
    [name, ...same, ...others].map(each => ({ op: 'upsertEntity', kind, name: each }) as const),
    by(),
  )
  const offered = (asked: string) => {
    const own = Object.values(store.entities).find(entity => entity.name === asked)!
    return mergeCandidates(store, asked, kind, { excludeEntityId: own.id }).map(
      ({ intoId }) => store.entities[intoId]!.name,
    )
  }
  // Sorted on both sides, since the order of the candidates doesn't matter here.
  expect(offered(name).sort()).toEqual([...same].sort())
  // The offer has to work in both directions. Others may be offered as well, because the variants
  // also resemble each other.
  for (const each of same) expect(offered(each)).toContain(name)
})

test('duplicates are found by nickname and by leading words, and weighed by employer', () => {
  const store = storeOf(
    worksAt('Kate', 'Acme'),
    worksAt('Katherine', 'Acme'),
    worksAt('Katie', 'Lumo'),
    person('Kate Vellan'),
    person('Katherine Orr'),
  )
  const found = mergeCandidates(store, 'Kate', 'person', { excludeEntityId: 'person:kate' })
  // Katherine and Katie both match as nicknames, but Katherine shares the employer Acme and gets
  // 0.84, while Katie works at Lumo and gets 0.62. Kate Vellan is found by her leading word;
  // Katherine Orr is not offered for "Kate".
  expect(found.map(({ intoId, confidence }) => [intoId, confidence])).toEqual([
    ['person:katherine', 0.84],
    ['person:kate-vellan', 0.68],
    ['person:katie', 0.62],
  ])

  const another = applyVaultOps(store, [{ ...person('Katie'), another: true } as VaultOp], by())
  // Whoever adds another Katie on purpose has said that there are two, so the equal name is no
  // longer a reason to ask.
  expect(
    mergeCandidates(another, 'Katie', 'person', { excludeEntityId: 'person:katie-2' }),
  ).not.toContainEqual(expect.objectContaining({ reason: 'same-name' }))

  const apart = applyVaultOps(store, [{ op: 'markNotSameAs', entity: 'Kate', other: 'Katie' }], by())
  // One of the three candidates above was Katie, who is now ruled out.
  expect(mergeCandidates(apart, 'Kate', 'person', { excludeEntityId: 'person:kate' })).toHaveLength(2)
})
