/*
 * Holds scripted meetings one after another and checks that a project, price, promise or role is
 * neither stored twice nor folded into another one when names and keys change between meetings.
 * Each test starts from its own `scripted()` context; `hold` feeds in a meeting as quoted lines
 * with the entry read from them, and the review steps accept, reject or edit what is pending. The
 * outcome is read from the items, the open questions, the cards and the entity store. A question
 * can be decided only after the meetings that raise it were held.
 */
import { expect, test } from 'vitest'
import { cardOf } from '../../../tests/support/memory.ts'
import { fact, promise, type Said, scripted } from '../../../tests/support/scripted-extraction.ts'
import { updateItem } from '../edits/items.ts'
import { purgeMeetingMemory } from '../removal/meeting-memory.ts'
import { decideProposal } from '../review/proposals.ts'

// With true, the new name already has a price from a meeting of its own, so the rename has to join
// two sets of entries; with false, it only has to carry over one.
test.each([true, false])(
  'a project that gets another name stays one (known under it before: %s)',
  async isKnown => {
    const { ctx, hold, items, summaries, pending, decide } = await scripted()
    await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'project', name: 'Pebble' }])
    const price = (project: string, value: string): Said => [
      'Me',
      `${project} costs ${value}`,
      ...fact(project, 'price:case', value, { kind: 'price', project }),
    ]
    await hold('one', 1, price('Pebble', '3.10 euros'))
    // Day 2 stays free when the name is not known before, so the renaming meeting is the latest in
    // both cases.
    if (isKnown) await hold('before', 2, price('Kiesel', '3.40 euros'))
    const renamed = ['projects', { name: 'Kiesel', formerly: 'Pebble' }] as const
    await hold('two', 3, price('Kiesel', '3.40 euros'), [
      'Me',
      'Pebble is called Kiesel from now on',
      ...renamed,
    ])
    expect(summaries()).toContain('Pebble is now called Kiesel')
    await decide('create_entity')
    // The match also checks the length of the list, so a second project would fail here.
    expect(Object.values(ctx.identity.store.entities).filter(({ kind }) => kind === 'project')).toMatchObject(
      [{ name: 'Kiesel', aliases: ['Pebble'] }],
    )
    // Makes no assumption about how many price questions the rename leaves, and ends because a
    // decided change is no longer pending.
    while (pending().some(({ action }) => action === 'supersede_item')) await decide('supersede_item')
    // The id still carries the first name though the project is now called Kiesel: entries hang on
    // the id, so a rename must leave it as it is.
    expect(items()).toEqual(['project:pebble price:case 3.40 euros'])
  },
)

test('a project is one under both names, also when all that a meeting proposed is accepted at once', async () => {
  const { ctx, hold, items, pending } = await scripted()
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'project', name: 'Skarv' }])
  const price = (value: string, more = {}): Said => [
    'Me',
    `Pilot 27 costs ${value}`,
    ...fact('Pilot 27', 'price:case', value, { kind: 'price', project: 'Pilot 27', ...more }),
  ]
  const renaming = 'Skarv is Pilot 27 from now on'
  await hold('one', 1, price('3,000'))
  await hold('two', 2, price('3,400'), ['Me', renaming, 'projects', { name: 'Pilot 27', formerly: 'Skarv' }])
  const [change] = pending().filter(({ entity }) => entity)
  // The rename has to cite the sentence that states it, not the price line of the same meeting.
  expect(change?.evidence[0]?.quote).toBe(renaming)
  // The rename and the price go into one call here, so the price cannot count on a rename that an
  // earlier decision has already stored.
  const decisions = pending().map(({ changeId }) => ({ changeId, action: 'accept' }) as const)
  await decideProposal(ctx, { proposalId: change!.proposalId, decisions })
  const projects = Object.values(ctx.identity.store.entities).filter(({ kind }) => kind === 'project')
  expect(projects).toMatchObject([{ name: 'Pilot 27', aliases: ['Skarv'] }])
  expect(items()).toEqual(['project:skarv price:case 3,400'])
})

test('a promise that is repeated while its project gets another name stays one', async () => {
  const { ctx, db, hold } = await scripted()
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'project', name: 'Skarv' }])
  const promised = (statement: string, project: string): Said => [
    'Bo Chen',
    'I will send the venue plan',
    ...promise('Bo Chen', statement, { project }),
  ]
  await hold('one', 1, promised('Bo Chen sends the venue plan', 'Skarv'))
  // Nothing is decided in this test, so the rename is no more than proposed while the promise has
  // to be recognized under another project name and in other words.
  await hold('two', 2, promised('Bo Chen will soon send the plan for the venue', 'Pilot 27'), [
    'Me',
    'Skarv is Pilot 27 from now on',
    'projects',
    { name: 'Pilot 27', formerly: 'Skarv' },
  ])
  expect(db.column('SELECT statement FROM items')).toEqual(['Bo Chen sends the venue plan'])
})

// Nothing registers Harbor Relaunch beforehand and the fact names no project, so the price is the
// only hint at what kind of entity it is.
test('a price that is accepted before its project makes no person of it', async () => {
  const { ctx, hold, decide } = await scripted()
  const price = (value: string) => fact('Harbor Relaunch', 'price:menus', value, { kind: 'price' })
  await hold('one', 1, ['Me', 'The menus cost 12,000', ...price('12,000')])
  await hold('two', 2, ['Me', 'The menus cost 13,500', ...price('13,500')])
  // Only the price question is decided, so the project has to be in the store without a decision
  // of its own.
  await decide('supersede_item')
  expect(Object.keys(ctx.identity.store.entities)).toContain('project:harbor-relaunch')
})

test.each(['supersede_item', 'create_relation'] as const)(
  'a price that was filed under a short name becomes that of the company (accepted first: %s)',
  async first => {
    const { ctx, hold, items, pending, decide } = await scripted()
    const price = (value: string): Said => [
      'Me',
      `Vogt takes ${value}`,
      ...fact('Vogt', 'price:case', value, { kind: 'price', known: '3.10' }),
    ]
    const petra = { from: 'Petra Kolb', to: 'Vogt Kunststoffe', type: 'works_at' }
    await hold('one', 1, price('3.10'))
    await hold('two', 2, ['Petra Kolb', 'I work at Vogt Kunststoffe', 'relations', petra], price('3.40'))
    // The relation is what brings in the full company name. When the price is accepted first, its
    // subject still has to be corrected by the later decision.
    await decide(first)
    // The list is read anew after each decision, as one decision may change what else is pending.
    while (pending().length) await decide(pending()[0]!.action)
    expect(items()).toEqual(['org:vogt-kunststoffe price:case 3.40'])
    // A project left over under the short name would mean that one company is known as two
    // entities.
    expect(Object.keys(ctx.identity.store.entities)).not.toContain('project:vogt')
  },
)

test('a price that the user told from another stays apart, however it is named at the next reading', async () => {
  const { ctx, hold, readAgain, items, summaries, decide } = await scripted()
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'project', name: 'Pier Nine' }])
  // The key is a parameter because the second reading files the same line under price:housing, the
  // key that the 900 already has.
  const told = (predicate: string): Said => [
    'Me',
    'The software is 400',
    ...fact('Pier Nine', predicate, '400', { kind: 'price', known: '900' }),
  ]
  await hold('one', 1, ['Me', 'The housing is 900', ...fact('Pier Nine', 'price:housing', '900')])
  await hold('two', 2, told('price:software'))
  await decide('supersede_item', { action: 'reject' })
  // The rejection said that 400 does not replace 900. It has to outlast a reading in which both
  // have the same key: 400 stays under price:software and nothing is asked again.
  await readAgain('two', told('price:housing'))
  expect([items(), summaries()]).toEqual([
    ['project:pier-nine price:housing 900', 'project:pier-nine price:software 400'],
    [],
  ])
})

test('what is no price is kept, also when the model takes it for one', async () => {
  const { ctx, hold, items, summaries, decide } = await scripted()
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'project', name: 'Pier Nine' }])
  await hold('one', 1, ['Me', 'A bollard is 310', ...fact('Pier Nine', 'price:bollard', '310')])
  // The delivery time points to the price as `known`, which raises the question whether six weeks
  // replaces 310. After the rejection both have to stay.
  await hold('two', 2, [
    'Me',
    'They take six weeks',
    ...fact('Pier Nine', 'delivery', 'six weeks', { known: '310' }),
  ])
  await decide('supersede_item', { action: 'reject' })
  expect([items(), summaries()]).toEqual([
    ['project:pier-nine delivery six weeks', 'project:pier-nine price:bollard 310'],
    [],
  ])
})

test.each([
  ['Ben Lee', 'Nora Quist', 'interest', 'sailing'],
  ['Pier Nine', 'Harbor Lights', 'supplier', 'Kopp'],
  ['Pier Nine', 'Harbor Lights', 'budget:total', '50,000 euros'],
])(
  'what is true of %s and %s is known of both, also with a wrong key',
  async (one, two, predicate, value) => {
    const { ctx, hold, items } = await scripted()
    const kind = one === 'Pier Nine' ? 'project' : 'person'
    await ctx.identity.applyOps([one, two].map(name => ({ op: 'upsertEntity', kind, name })))
    await hold('one', 1, ['Me', `It is ${value}`, ...fact(one, predicate, value)])
    // `known` names the value of the other subject. If that were followed, the second entry would
    // be absorbed by the first or replace it; two entries have to remain without any decision.
    await hold('two', 2, ['Me', `It is ${value}, too`, ...fact(two, predicate, value, { known: value })])
    expect(items()).toHaveLength(2)
  },
)

test('a role ends with the employment that it was held in', async () => {
  const { ctx, hold, items, decide, pending } = await scripted()
  const works = (to: string, more = {}) =>
    ['relations', { from: 'Anna Berg', to, type: 'works_at', ...more }] as const
  // The role comes in twice, as a field of the relation and as a fact of its own. The interest is
  // there to show what must survive the change of job.
  await hold(
    'one',
    1,
    ['Anna Berg', 'I work at Acme Ltd as a buyer', ...works('Acme Ltd', { role: 'buyer' })],
    ['Anna Berg', 'As the buyer at Acme Ltd, I decide', ...fact('Anna Berg', 'role', 'buyer')],
    ['Anna Berg', 'I like tea', ...fact('Anna Berg', 'interest', 'tea')],
  )
  while (pending().length) await decide(pending()[0]!.action)
  await hold(
    'two',
    2,
    ['Anna Berg', 'I left Acme Ltd', ...works('Acme Ltd', { valid_to: '2026-03-02' })],
    ['Anna Berg', 'I work at Brightwater Ltd now', ...works('Brightwater Ltd')],
  )
  while (pending().length) await decide(pending()[0]!.action)
  // Nobody said that the role ended; it goes because the employment did.
  expect(items()).toEqual(['person:anna-berg interest tea'])
  // An exact comparison, so a buyer role carried over to the new employer would fail.
  expect(cardOf(ctx, 'person:anna-berg')).toEqual({ org: 'Brightwater Ltd' })
})

test('a role that is held at the new employer too stays', async () => {
  const { ctx, hold, items, decide, pending } = await scripted()
  const works = (to: string, more = {}) =>
    ['relations', { from: 'Anna Berg', to, type: 'works_at', role: 'buyer', ...more }] as const
  const acceptAll = async () => {
    while (pending().length) await decide(pending()[0]!.action)
  }
  await hold(
    'one',
    1,
    ['Anna Berg', 'I work at Acme Ltd as a buyer', ...works('Acme Ltd')],
    ['Anna Berg', 'I am a buyer', ...fact('Anna Berg', 'role', 'buyer')],
  )
  await acceptAll()
  // One meeting both ends the job with its role and states the same role for the next job, so
  // ending the old one must not take the new statement with it.
  await hold(
    'two',
    2,
    ['Anna Berg', 'I left Acme Ltd', ...works('Acme Ltd', { valid_to: '2026-03-02' })],
    ['Anna Berg', 'I work at Brightwater Ltd now, again as a buyer', ...works('Brightwater Ltd')],
    ['Anna Berg', 'So I am a buyer there', ...fact('Anna Berg', 'role', 'buyer')],
  )
  await acceptAll()
  expect(items()).toEqual(['person:anna-berg role buyer'])
  expect(cardOf(ctx, 'person:anna-berg')).toEqual({
    org: 'Brightwater Ltd',
    role: 'buyer',
  })
})

test.each([
  ['a supplier', 'supplier', 'Blom', 'Kopp', 'Pier Nine supplier: no longer Blom (now Kopp)'],
  [
    'a decision',
    'decision',
    'touch screen',
    'no touch screen',
    'Pier Nine decision: no longer touch screen (now no touch screen)',
  ],
  [
    'a question',
    'open_question',
    'parking',
    'the harbor office lends its lot',
    'Answered: Pier Nine: parking',
  ],
] as const)(
  '%s stays until the user agrees that another entry ended it',
  async (_, predicate, before, after, asked) => {
    const kind = predicate === 'supplier' ? 'fact' : predicate
    const one: Said = ['Me', `First ${before}`, ...fact('Pier Nine', predicate, before, { kind })]
    // The later entry has the key plan, which differs from the key of the earlier one, so `known`
    // is what links them. What answers an open question is filed as a decision.
    const two = (known: string): Said => [
      'Me',
      `Now ${after}`,
      ...fact('Pier Nine', 'plan', after, { kind: kind === 'open_question' ? 'decision' : kind, known }),
    ]
    // Drops the entity id and the key: "project:pier-nine plan no touch screen" becomes "no touch
    // screen".
    const valuesOf = (items: string[]) => items.map(item => item.split(' ').slice(2).join(' '))
    for (const action of ['accept', 'reject'] as const) {
      const { ctx, hold, readAgain, items, summaries, decide } = await scripted()
      await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'project', name: 'Pier Nine' }])
      await hold('one', 1, one)
      await hold('two', 2, two(before))
      expect(valuesOf(items()).sort()).toEqual([before, after].sort())
      expect(summaries()).toEqual([asked])
      await decide('supersede_item', { action })
      // Reading both meetings again must neither bring back what was ended nor repeat a question
      // that was decided.
      await readAgain('one', one)
      await readAgain('two', two(before))
      expect(valuesOf(items()).sort()).toEqual(action === 'accept' ? [after] : [before, after].sort())
      expect(summaries()).toEqual([])
    }
    // Now the later meeting is read first and finds nothing to replace; the older one then names
    // the newer value as `known`. The question keeps its direction, because the day counts and not
    // the order of reading.
    const { ctx, hold, summaries } = await scripted()
    await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'project', name: 'Pier Nine' }])
    await hold('two', 2, two('nothing is known'))
    await hold('one', 1, [one[0], one[1], one[2], { ...one[3], known: after }])
    expect(summaries()).toEqual([asked])
  },
)

test.each(['in the question', 'before'])(
  'what took the place of another is stored once, also when the user words it anew %s',
  async when => {
    const { ctx, db, hold, items, decide, pending } = await scripted()
    const offer = (value: string, more = {}): Said => [
      'Me',
      `${value} delivers`,
      ...fact('Pier Nine', 'offer', value, more),
    ]
    await hold('one', 1, offer('Blom'))
    await hold('two', 2, offer('Kopp', { known: 'Blom' }))
    await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'project', name: 'Pier Nine' }])
    const own = { statement: 'Pier Nine: Kopp & Sons', objectText: 'Kopp & Sons' }
    if (when === 'before') {
      // Kopp is already stored while the question is open, so the query finds it. The new wording
      // has to be in place before the question is accepted.
      updateItem(ctx, {
        id: db.scalar<string>(`SELECT id FROM items WHERE object_text = 'Kopp'`)!,
        patch: own,
      })
      await decide('supersede_item')
    } else {
      // The pending item is spread first, so the edit changes the statement and the value and
      // leaves the rest as proposed.
      await decide('supersede_item', { action: 'edit', editedItem: { ...pending()[0]!.item!, ...own } })
    }
    // Neither Blom nor a second entry with the first wording, Kopp, may be left.
    expect(items()).toEqual(['project:pier-nine offer Kopp & Sons'])
  },
)

test.each([
  ['one', 'Kopp'],
  ['two', 'Blom'],
])('a question about two meetings goes with meeting %s', async (gone, left) => {
  // Both orders are tried because the question is raised by whichever meeting is read second.
  for (const order of [
    [1, 2],
    [2, 1],
  ]) {
    const { ctx, db, hold, items, summaries } = await scripted()
    await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'project', name: 'Pier Nine' }])
    for (const day of order) {
      // Each meeting names the other's supplier as `known`. In the order 2, 1 it is the meeting
      // with Blom that finds Kopp already stored.
      const [id, name, known] = day === 1 ? ['one', 'Blom', 'Kopp'] : ['two', 'Kopp', 'Blom']
      await hold(id, day, ['Me', `${name} delivers`, ...fact('Pier Nine', 'supplier', name, { known })])
    }
    // Without this check, the empty list after the purge would prove nothing.
    expect(summaries()).toHaveLength(1)
    purgeMeetingMemory(db, gone)
    expect([items(), summaries()]).toEqual([[`project:pier-nine supplier ${left}`], []])
  }
})
