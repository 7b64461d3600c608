/*
 * Checks the text rules around the chat: which part of an answer is shown, how notices word a
 * change, how mentions are found and inserted, and how contacts are described, searched and
 * compared. The tests on contacts and mention candidates read one small vault, built once below,
 * so another person or link in it can change what several of them expect.
 */
import { expect, test } from 'vitest'
import { applyVaultOps } from '../../common/identity/apply-vault-op.ts'
import type { VaultOp } from '../../common/identity/vault-op.ts'
import { emptyVaultStore } from '../../common/identity/vault-store.ts'
import { contactFilter, contactSubtitle, groupContacts, kindTitle } from '../contacts/contact-list.ts'
import { mergeReasons, pairNames } from '../contacts/upkeep/cleanup-rules.ts'
import { savedChangesText } from '../memory/display/recorded-texts.ts'
import { translateNow } from '../texts/translate.ts'
import { changesNotice, shownAnswer, streamedAnswer } from './chat/answer-text.ts'
import { findMentionToken, insertMention, mentionCandidates, mentionPeople } from './composer/mentions.ts'

const person = (name: string, attributes = {}): VaultOp => ({
  op: 'upsertEntity',
  kind: 'person',
  name,
  attributes,
})
const link = (from: string, type: string, to: string): VaultOp => ({ op: 'addRelationship', from, type, to })
/**
 * Dana and Danny have the same organisation in different case, and Ben has his through a link
 * instead of an attribute; later tests rely on both. The link end "self" is the user, whose
 * profile name is Ada Berg.
 */
const store = applyVaultOps(
  emptyVaultStore(),
  [
    { op: 'setProfile', profile: { name: 'Ada Berg' } },
    { op: 'upsertEntity', kind: 'project', name: 'Harbour' },
    { op: 'upsertEntity', kind: 'tool', name: 'Ledger' },
    { op: 'upsertEntity', kind: 'org', name: 'Norvale' },
    person('Dana', { role: 'CFO', org: 'Fernhill' }),
    person('Danny', { org: 'fernhill' }),
    ...['Ben', 'Cleo', 'Eli'].map(name => person(name)),
    person('Finn', { seen_at: 'a fair', city: 'Oslo' }),
    link('Ben', 'knows', 'Dana'),
    link('Ben', 'works_at', 'Norvale'),
    link('Cleo', 'knows', 'Ben'),
    link('Cleo', 'reports_to', 'self'),
    link('Eli', 'knows', 'Ledger'),
    { op: 'setFact', subject: 'Eli', predicate: 'likes', object: 'sailing' },
  ],
  { now: '2026-03-02T09:00:00.000Z', source: 'manual' },
)

test('no part of the block of changes or of a citation shows, wherever a chunk ends', () => {
  const answer = 'Noted [S1 0:28]【S2†1:05】 (N1, S3). \n```vault-ops\n[{"op"'
  // Starts at 6, the length of "Noted ", and tries each longer prefix, since a stream can stop
  // inside a bracket or the fence. The keys in round brackets must show whole or not at all.
  for (let end = 6; end <= answer.length; end++)
    expect(streamedAnswer(answer.slice(0, end))).toMatch(/^Noted(?: \(N1, S3\))?\.?$/)
  // Inline code must not be taken for the start of a block of changes.
  expect(shownAnswer('Run `make`')).toBe('Run `make`')
})

test('a notice names three changes and counts the rest', () => {
  // The string spreads into five changes, so three are named and two are counted.
  expect(savedChangesText([...'abcde'], translateNow)).toBe('Saved to contacts: a · b · c (+2 more)')
})

test('a notice tells once, in plain words, what was recorded of whom, and what was not', () => {
  // The role is recorded twice, by the upsert and by setAttribute, but may show only once.
  const savedOps = [
    person('Dana Whitlock', { role: 'CFO' }),
    { op: 'setAttribute', entity: 'Dana Whitlock', key: 'role', value: 'CFO' } as const,
    link('Dana Whitlock', 'works_at', 'Norvale'),
    link('Norvale', 'client', 'self'),
  ]
  expect(changesNotice({ savedOps, refusedOps: [] }, translateNow)).toBe(
    'Saved to contacts: Dana Whitlock: CFO, Norvale (works at) · Norvale: You (client)',
  )
  // Leaves the wording of the reason open and checks just the start and the refused name.
  expect(changesNotice({ savedOps: [], refusedOps: [person('Mallory')] }, translateNow)).toMatch(
    /^Not saved, .*: Mallory$/,
  )
  expect(changesNotice({ savedOps: [], refusedOps: [] }, translateNow)).toBeNull()
})

// The bar marks the caret. An @ right after a Latin letter or digit starts no mention, as in a
// mail address, but after Japanese text it does, and the full-width ＠ counts too. A comma ends the
// mention, and a caret inside a surrogate pair gives none. An empty query means that a mention has
// begun, undefined that there is none.
test.each([
  ['mail@no|', undefined],
  ['é2@no|', undefined],
  ['@an| b', 'an'],
  ['ask @|', ''],
  ["@o'ne-il・x|", "o'ne-il・x"],
  ['@an,|', undefined],
  ['@\ud842|\udfb7', undefined],
  ['明日＠田中|', '田中'],
  ['明日@|', ''],
])('the mention in %j is %j', (marked, query) => {
  expect(findMentionToken(marked.replace('|', ''), marked.indexOf('|'))?.query).toBe(query)
})

// The rest of a Latin name behind the caret is replaced too, as the "a" in the second row, while
// the Japanese text in the last row stays. A space is added at the end of the text; where spaces
// already follow, the caret moves behind them.
test.each([
  ['to @da|', 'to @Dana Wu |'],
  ['@d|a, hi', '@Dana Wu|, hi'],
  ['@da|  hi', '@Dana Wu  |hi'],
  ['明日＠だ|と話す', '明日@Dana Wu|と話す'],
])('choosing a person turns %j into %j', (marked, expected) => {
  // With the bar taken out, its index is the caret's place in the typed text.
  const typed = marked.replace('|', '')
  const { text, caret } = insertMention(typed, findMentionToken(typed, marked.indexOf('|'))!, 'Dana Wu')
  expect(`${text.slice(0, caret)}|${text.slice(caret)}`).toBe(expected)
})

test('only a new name can be created, after the people it resembles', () => {
  const offered = (query: string) =>
    mentionCandidates(mentionPeople(store), query).map(({ kind, name }) => `${kind} ${name}`)
  // "Dann" only begins an existing name, so it can still be created; "danny" equals one apart from
  // case.
  expect(offered('Dann')).toEqual(['existing Danny', 'create Dann'])
  expect(offered('danny')).toEqual(['existing Danny'])
})

// Dana's subtitle comes from her attributes and Ben's from his works_at link. Cleo shows how she
// is linked to the user. Eli's fact and his link to a tool don't count, and for Finn the city is
// chosen over seen_at.
test.each([
  ['dana', 'CFO · Fernhill'],
  ['ben', 'Norvale'],
  ['cleo', 'Reports to'],
  ['eli', ''],
  ['finn', 'city: Oslo'],
])('the subtitle of %s is %j', (name, subtitle) => {
  expect(contactSubtitle(store.entities[`person:${name}`]!, store, translateNow)).toBe(subtitle)
})

test('contacts are grouped by kind and found by facts, details and connections', () => {
  const filter = contactFilter(store)
  // A blank search keeps all contacts.
  expect(groupContacts(filter(' ')).map(([kind]) => kindTitle(kind, translateNow))).toEqual([
    'People',
    'Organizations',
    'Tools',
    'Projects',
  ])
  // Three ways to be found, whatever the case: Eli by a fact, Finn by an attribute, and Cleo by
  // her link to the user, under the profile's name.
  const found = ['SAILING', 'oslo', 'ada berg'].map(search => filter(search).map(({ name }) => name))
  expect(found).toEqual([['Eli'], ['Finn'], ['Cleo']])
})

test('a possible duplicate names the organisation that both are connected to', () => {
  // Both pairs claim the same organisation, so the name has to come from the store. Ben belongs to
  // Norvale and Dana to Fernhill, which leaves his pair without a second reason.
  const reasons = (fromId: string) =>
    mergeReasons(
      { intoId: 'person:dana', fromId, reason: 'nickname', confidence: 1, organizationContext: 'same' },
      store,
      translateNow,
    )
  expect(['person:danny', 'person:ben'].map(id => reasons(id)[1])).toEqual([
    'Both people are connected to Fernhill.',
    undefined,
  ])
})

test('people who may be one are told apart by what is known of them', () => {
  const pair = { intoId: 'person:dana', fromId: 'person:danny', reason: 'nickname', confidence: 1 } as const
  // Danny has no role, so his organisation stands alone, in the spelling recorded for him.
  expect(pairNames(pair, store, translateNow)).toEqual({
    intoName: 'Dana (CFO · Fernhill)',
    fromName: 'Danny (fernhill)',
  })
})
