import { expect, test } from 'vitest'
import { fact, type Said, scripted } from '../../../tests/support/scripted-extraction.ts'

test.each([
  ['Harbor Relaunch', 'Pier Nine', 'Harbor Relaunch is now called Pier Nine'],
  ['Harbor Relaunch', 'Pier Nine', 'Pier Nine, formerly Harbor Relaunch, starts in May'],
  ['Hafen Neustart', 'Pier Neun', 'Hafen Neustart heißt jetzt Pier Neun'],
  ['港再開発', '第九桟橋', '港再開発を第九桟橋に改名しました'],
  ['Harbor Relaunch', 'Pier Nine', 'From now on, the new name of Harbor Relaunch is Pier Nine'],
  ['Harbor Relaunch', 'Pier Nine', 'We renamed Harbor Relaunch to Pier Nine, and Tom leads it'],
])('%s, which is called %s from then on, stays one project (%s)', async (former, name, line) => {
  const { ctx, hold, items, summaries, decide } = await scripted()
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'project', name: former }])
  const price = (project: string, value: string): Said => [
    'Me',
    `${project}: ${value}`,
    ...fact(project, 'price:menus', value, { kind: 'price', project }),
  ]
  await hold('one', 1, price(former, '12,000 euros'))
  await hold('two', 2, ['Me', line, 'projects', { name }], ['Anna Berg', `${name} it is`])
  expect(summaries()).toContain(`${former} is now called ${name}`)
  await decide('create_entity')
  expect(Object.values(ctx.identity.store.entities).filter(({ kind }) => kind === 'project')).toMatchObject([
    { name, aliases: [former] },
  ])
  await hold('three', 3, price(name, '13,500 euros'))
  await decide('supersede_item')
  expect(items()).toEqual([expect.stringMatching(/^project:.* price:menus 13,500 euros$/)])
})

test.each([
  'In Harbor Relaunch, the second part is called Pier Nine',
  'After Harbor Relaunch comes a new project, call it Pier Nine',
  'Harbor Relaunch is done and the next one will be called Pier Nine',
  'Tom, formerly on Pier Nine, joins Harbor Relaunch',
  'For Harbor Relaunch we need a new name tag, and for Pier Nine too',
])('a new name beside a known project is no new name for it (%s)', async line => {
  const { ctx, hold, summaries } = await scripted()
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'project', name: 'Harbor Relaunch' }])
  await hold('one', 1, ['Me', line, 'projects', { name: 'Pier Nine' }], ['Anna Berg', 'Pier Nine it is'])
  expect(summaries()).toContain('New project: Pier Nine')
})

test('a price that is accepted before its project makes no person of it', async () => {
  const { ctx, hold, decide } = await scripted()
  const price = (value: string) => fact('Harbor Relaunch', 'price:menus', value, { kind: 'price' })
  await hold('one', 1, ['Me', 'The menus cost 12,000', ...price('12,000')])
  await hold('two', 2, ['Me', 'The menus cost 13,500', ...price('13,500')])
  await decide('supersede_item')
  expect(Object.keys(ctx.identity.store.entities)).toContain('project:harbor-relaunch')
})

test.each([
  ['Lindgren Print', 'Kopp Druck', 'Lindgren Print is out, Kopp Druck prints the menus'],
  ['Lindgren Print', 'Kopp Druck', 'Kopp Druck druckt die Karten statt Lindgren Print'],
  ['青葉印刷', '東和プリント', '青葉印刷に代わって東和プリントにお願いします'],
  ['Open on May 1', 'Open on May 8', 'We open on May 8 and not on May 1'],
])('what takes the place of %s ends it (%s: %s)', async (former, value, line) => {
  const { ctx, hold, items, decide } = await scripted()
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'project', name: 'Pier Nine' }])
  const supplier = (name: string) => fact('Pier Nine', 'supplier', name, { statement: name })
  await hold('one', 1, ['Me', `${former} prints the menus`, ...supplier(former)])
  await hold('also', 2, ['Me', 'Blom delivers the flowers', ...supplier('Blom')])
  await hold('two', 3, ['Me', line, ...supplier(value)])
  await decide('supersede_item')
  expect(items()).toEqual(['Blom', value].map(name => `project:pier-nine supplier ${name}`))
})

test('a role ends with the employment that it was held in', async () => {
  const { ctx, hold, items, decide, pending } = await scripted()
  const works = (to: string, more = {}) =>
    ['relations', { from: 'Anna Berg', to, type: 'works_at', ...more }] as const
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
  expect(items()).toEqual(['person:anna-berg interest tea'])
  expect(ctx.identity.store.entities['person:anna-berg']?.attributes).toEqual({ org: 'Brightwater Ltd' })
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
  await hold(
    'two',
    2,
    ['Anna Berg', 'I left Acme Ltd', ...works('Acme Ltd', { valid_to: '2026-03-02' })],
    ['Anna Berg', 'I work at Brightwater Ltd now, again as a buyer', ...works('Brightwater Ltd')],
    ['Anna Berg', 'So I am a buyer there', ...fact('Anna Berg', 'role', 'buyer')],
  )
  await acceptAll()
  expect(items()).toEqual(['person:anna-berg role buyer'])
  expect(ctx.identity.store.entities['person:anna-berg']?.attributes).toEqual({
    org: 'Brightwater Ltd',
    role: 'buyer',
  })
})

test.each([
  ['Blom', 'Kopp', 'Kopp is out on Friday, Blom delivers instead of them'],
  ['chess', 'tennis', 'We play tennis and chess instead of watching'],
  ['newsletter', 'podcast', 'The podcast goes out with the newsletter instead of the old flyer'],
])('%s stays beside %s unless the user agrees that it ended (%s)', async (former, value, line) => {
  const stored = (...values: string[]) => values.map(text => `project:pier-nine offer ${text}`).sort()
  const one: Said = ['Me', `There is ${former}`, ...fact('Pier Nine', 'offer', former)]
  const two: Said = ['Me', line, ...fact('Pier Nine', 'offer', value)]
  for (const isNewestFirst of [false, true])
    for (const action of ['accept', 'reject'] as const) {
      const { ctx, hold, readAgain, items, summaries, decide } = await scripted()
      await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'project', name: 'Pier Nine' }])
      if (isNewestFirst) await hold('two', 2, two)
      await hold('one', 1, one)
      if (!isNewestFirst) await hold('two', 2, two)
      expect(items()).toEqual(stored(former, value))
      expect(summaries()).toEqual([`Pier Nine offer: no longer ${former} (now ${value})`])
      await decide('supersede_item', { action })
      await readAgain('one', one)
      await readAgain('two', two)
      expect(items()).toEqual(action === 'accept' ? stored(value) : stored(former, value))
      expect(summaries()).toEqual([])
    }
  const { ctx, hold, items, summaries } = await scripted()
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'project', name: 'Pier Nine' }])
  for (const [i, said] of [one, two, one].entries()) await hold(`m${i}`, i + 1, said)
  expect([items(), summaries()]).toEqual([stored(former, value), []])
})

test('what took the place of another is stored once, also when the user words it anew', async () => {
  const { ctx, hold, items, decide, pending } = await scripted()
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'project', name: 'Pier Nine' }])
  const offer = (line: string, value: string): Said => ['Me', line, ...fact('Pier Nine', 'offer', value)]
  await hold('one', 1, offer('Blom delivers', 'Blom'))
  await hold('two', 2, offer('Kopp delivers instead of Blom', 'Kopp'))
  const editedItem = {
    ...pending()[0]!.item!,
    statement: 'Pier Nine: Kopp & Sons',
    objectText: 'Kopp & Sons',
  }
  await decide('supersede_item', { action: 'edit', editedItem })
  expect(items()).toEqual(['project:pier-nine offer Kopp & Sons'])
})

test('a question is open until the user agrees that a later meeting settled it', async () => {
  const { ctx, hold, readAgain, items, summaries, decide } = await scripted()
  await ctx.identity.applyOps([{ op: 'upsertEntity', kind: 'project', name: 'Pier Nine' }])
  const asks = (object: string): Said => [
    'Me',
    `Nobody knows about ${object}`,
    ...fact('Pier Nine', 'open_question', object, { kind: 'open_question' }),
  ]
  const questions = () => items().filter(text => text.includes('open_question'))
  await hold('one', 1, asks('parking'), asks('the lights'))
  const decided = (line: string): Said => [
    'Me',
    line,
    ...fact('Pier Nine', 'agenda', line, { kind: 'decision' }),
  ]
  await hold('between', 1, decided('We agreed to discuss parking next week'))
  await hold('still', 1, decided('Parking is not decided'))
  expect(summaries()).toEqual([])
  const settled = decided('Parking is solved, the harbor office lends us its lot')
  await hold('two', 2, settled)
  expect(questions()).toHaveLength(2)
  expect(summaries()).toEqual(['Answered: Pier Nine: parking'])
  await decide('supersede_item')
  await readAgain('one', asks('parking'), asks('the lights'))
  await readAgain('two', settled)
  expect(questions()).toEqual(['project:pier-nine open_question the lights'])
  expect(summaries()).toEqual([])
})
