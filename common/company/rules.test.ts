/*
 * Checks the company rules on visibility, roles, citations, categories, deals and the directory
 * against small hand-made inputs. Where an answer of the backend is involved, a raw object with
 * gaps goes through its reader first; the deals, for instance, are read before they are grouped.
 * Many results are joined into one string, so that order and duplicates count as much as content.
 * The tests share one constant id and no state, so they can run in any order.
 */
import { expect, test } from 'vitest'
import { initialsOf } from '../initials.ts'
import { eventFamily } from './audit.ts'
import { categoriesFromDrafts, categorySlug, parseCategoryKeywords, withOwnChanges } from './categories.ts'
import { citedSources, normalizeCitations, readCitation } from './citations.ts'
import { accountsOfDeals, groupDealsByStage, latestMeetingOf, readDeal } from './deals.ts'
import { readAccountDetail, readOrgChart } from './directory.ts'
import { sortDirectory } from './directory-search.ts'
import { readMe } from './identity.ts'
import { withOwnIds } from './ids.ts'
import { type CompanyRole, memberPermissions } from './roles.ts'
import {
  choiceForNewMeetings,
  normalizeVisibilityChoice,
  ONLY_ME,
  type VisibilityChoice,
  visibilityOptions,
} from './visibility.ts'

/**
 * Has the form of a UUID because participantIds drops everything else, as it does with the 'x'
 * further down.
 */
const ann = '11111111-1111-4111-8111-111111111111'

// Brackets stand for a locked level. In the last row a lead wouldn't be offered "executive" by
// role, but the rule "executive" (rank 1) brings it in, while team (2) and company (3) rank above
// the rule and are locked.
test.each([
  ['member', 'team', null, 'participants team company'],
  ['member', 'executive', null, 'participants team company executive'],
  ['admin', 'participants', 'participants', 'participants (team) (company) (executive)'],
  ['lead', 'participants', 'executive', 'participants (team) (company) executive'],
] as const)('a %s at %s under the rule %s is offered %s', (role, current, categoryRule, offered) => {
  const options = visibilityOptions({ role, current, categoryRule })
  expect(options.map(({ value, locked }) => (locked ? `(${value})` : value)).join(' ')).toBe(offered)
})

test('new meetings are private where the role or the encryption forbids what was chosen', () => {
  const me = { keyMode: 'standard', myDefault: null, policy: { default_visibility: null } }
  const company: VisibilityChoice = { visibility: 'company', participants: [] }
  // The choices of a lead lack "executive", so the stored default gives way to ONLY_ME, not to the
  // next level that a lead may choose.
  expect(choiceForNewMeetings({ ...me, role: 'lead', myDefault: 'executive' })).toEqual(ONLY_ME)
  expect(choiceForNewMeetings({ ...me, role: 'lead', keyMode: 'e2ee' }, company)).toEqual(ONLY_ME)
  expect(choiceForNewMeetings({ ...me, role: 'lead' }, company)).toEqual(company)
  // Nothing is chosen and both defaults are null, which leaves the built-in "team".
  expect(choiceForNewMeetings({ ...me, role: 'member' }).visibility).toBe('team')
})

test('only a private choice keeps people, each once', () => {
  expect(normalizeVisibilityChoice({ visibility: 'private', participants: [ann, ann, 'x'] })).toEqual({
    visibility: 'participants',
    participants: [ann],
  })
  expect(normalizeVisibilityChoice({ visibility: 'team', participants: [ann] })?.participants).toEqual([])
  // An unknown level makes the whole choice null; no default takes its place.
  expect(normalizeVisibilityChoice({ visibility: 'all' })).toBeNull()
})

test.each<[CompanyRole, CompanyRole, string, string]>([
  ['owner', 'admin', 'other', 'admin executive lead member'],
  ['admin', 'lead', 'other', 'executive lead member'],
  ['admin', 'admin', 'other', ''],
  ['admin', 'owner', 'other', ''],
  ['owner', 'member', 'me', ''],
  ['executive', 'member', 'other', ''],
])('what a %s may make of a %s (%s)', (myRole, role, user_id, roles) => {
  // Only the executive lacks the admin right here. The other empty rows fail on the target:
  // another admin, the owner or oneself.
  const allowed = memberPermissions(
    { userId: 'me', role: myRole, can: { admin: myRole !== 'executive' } },
    { user_id, role },
  )
  expect([allowed.roles.join(' '), allowed.edit]).toEqual([roles, roles !== ''])
})

test('citations are told from links and long numbers', () => {
  // A number before a link target and one of four digits stay as they are, while 02 loses its
  // zero.
  expect(normalizeCitations('a [1、02] b [3](x) c [1000]')).toBe('a [S1][S2] b [3](x) c [1000]')
  const citations = [1, 2].map(n => readCitation({ n }))
  // Sources come in the order of their first mention, each once; 9 has no citation and is left
  // out.
  expect(citedSources('[2, 1] [2] [9]', citations).map(({ n }) => n)).toEqual([2, 1])
  // The text cites nothing itself, so the numbers of the third argument count.
  expect(citedSources('none', citations, [2, 9]).map(({ n }) => n)).toEqual([2])
})

// A counter keeps the id apart from those taken and replaces the padding too: "A" gives a_x, but
// a_2 once a_x is taken.
test.each([
  ['HR review', ['hr_review', 'hr_review_2'], 'hr_review_3'],
  ['人事', [], 'category'],
  ['360 feedback', [], 'c_feedback'],
  ['A', [], 'a_x'],
  ['A', ['a_x'], 'a_2'],
  ['x'.repeat(50), [], 'x'.repeat(36)],
])('the id of the category %s', (label, taken, id) => expect(categorySlug(label, taken)).toBe(id))

test('new categories get ids of their own and tidy keywords', () => {
  const draft = {
    id: '',
    label_ja: ' 法務 ',
    label_en: 'Legal',
    keywords: '',
    visibility: 'executive' as const,
  }
  // The empty id marks a new category. Its id comes from the English label, and "legal" already
  // belongs to the first draft.
  expect(categoriesFromDrafts([{ ...draft, id: 'legal' }, draft]).map(({ id }) => id)).toEqual([
    'legal',
    'legal_2',
  ])
  expect(parseCategoryKeywords(`law、 law\ncourt,,${'x'.repeat(61)}`)).toEqual(['law', 'court'])
})

test('two admins who edit the categories at once undo nothing of each other', () => {
  const category = (id: string, label = id) => ({
    ...{ keywords: ['a', 'b'], visibility: 'participants' as const },
    ...{ label_en: label, label_ja: label, id },
  })
  const read = ['hr', 'law', 'pay', 'old'].map(id => category(id))
  const own = categoriesFromDrafts(
    [category('hr', 'HR'), category('law'), category('old'), category('mine')].map(each => ({
      ...each,
      keywords: each.keywords.join(', '),
    })),
  )
  const now = [category('hr'), category('law', 'Law'), category('pay'), category('theirs')]
  // Measured against what was read, the own edit renamed hr, removed pay and added mine; meanwhile
  // law was renamed, old removed and theirs added. Both sets of changes survive, so old stays gone
  // although the own list still holds it unchanged.
  expect(withOwnChanges(read, own, now).map(({ id, label_en }) => `${id} ${label_en}`)).toEqual([
    'hr HR',
    'law Law',
    'mine mine',
    'theirs theirs',
  ])
})

test.each([
  ['an addition', 'a b', 'a b mine', 'a', 'a mine'],
  ['a removal', 'a b', 'a', 'a b theirs', 'a theirs'],
  ['what both did', 'a b', 'b c', 'c b', 'c b'],
])('%s changes only itself in a list that another admin changed meanwhile', (_, read, own, now, saved) => {
  const [first, second, third] = [read, own, now].map(ids => ids.split(' '))
  // In the last row both sides removed a and added c: c appears once, in the order of the current
  // list.
  expect(withOwnIds(first!, second!, third!).join(' ')).toBe(saved)
})

test('deals by account and by stage', () => {
  const deals = [
    { account_name: 'Acme ', meeting_ids: ['a', 'b'], stage: 'won', last_meeting_id: 'hidden' },
    { account_name: 'Acme', meeting_ids: ['b', 3], stage: 'won', last_meeting_at: '2026-01-01' },
    { account_name: ' ' },
  ].map(readDeal)
  // Trimming makes "Acme " and "Acme" one account, the shared meeting b counts once, and a blank
  // name makes no account.
  expect(accountsOfDeals(deals)).toEqual([{ name: 'Acme', alt: null, meetingIds: ['a', 'b', '3'] }])
  expect(groupDealsByStage(deals)[4]?.deals).toEqual([deals[1], deals[0]])
  // "hidden" isn't among the meeting ids of its deal, so the first of these is taken instead.
  expect(deals.map(latestMeetingOf)).toEqual(['a', 'b', undefined])
})

test('the directory is ordered by meetings, then by the shown name', () => {
  const entries = [
    { nameJa: 'あ', nameEn: 'Zed', readableMeetings: 1 },
    { nameJa: 'ん', nameEn: 'Abe', readableMeetings: 1 },
    { nameJa: '', nameEn: 'Max', readableMeetings: 2 },
  ]
  const order = (language: 'en' | 'ja') => sortDirectory(entries, language).map(({ nameEn }) => nameEn)
  // Max leads in both languages with two meetings; the other two tie, and their order depends on
  // the name in the language shown.
  expect([order('en'), order('ja')]).toEqual([
    ['Max', 'Abe', 'Zed'],
    ['Max', 'Zed', 'Abe'],
  ])
  expect(['ann b cole', '田中 健', ' '].map(initialsOf)).toEqual(['AB', '田', '?'])
})

test('answers with missing and null fields are made whole', () => {
  // Without an org the answer counts as not enterprise, whatever its flag says.
  expect(readMe({ enterprise: true })).toEqual({ enterprise: false })
  expect(readMe({ enterprise: true, org: {}, can: null })).toMatchObject({
    can: { admin: false },
    policy: { restricted_categories: [] },
  })
  // The null root is dropped, the number 7 becomes text, and missing children become an empty list
  // at each depth.
  expect(readOrgChart({ roots: [null, { children: [{ id: 7 }] }] }).roots).toMatchObject([
    { children: [{ id: '7', children: [] }] },
  ])
  expect(readAccountDetail({ deal: { risks: 'late' } })).toMatchObject({
    deal: { risks: ['late'], confidence: null },
    graph: { nodes: [] },
  })
  expect(['view_as.start', 'Member.add', ''].map(eventFamily)).toEqual(['view_as', 'other', 'other'])
})
