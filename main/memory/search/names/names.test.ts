/*
 * Checks how names in questions lead to people, companies and passages, against two memories that
 * are filled once while the module loads. The first holds mostly Japanese names beside lookalikes
 * and companies, and serves the questions, the company names and the passage search. The second
 * holds names whose family part stands in different places, and calls peopleCalled directly. The
 * tests share these memories, so a new entity can change the expected result of cases that don't
 * mention it.
 */
import { expect, test } from 'vitest'
import { learnedItem, openTestMemory } from '../../../../tests/support/memory.ts'
import { organisationCalled } from '../../rows/entities.ts'
import { searchDetailed } from '../search.ts'
import { resolveQueryEntities } from './query-entities.ts'
import { peopleCalled } from './short-names.ts'

const { ctx, saveMeeting, runJobs } = await openTestMemory()
// Many entries are there to be confused: 林田光 beside 林健一, 岡田 for a question about 岡さん, 株式会社中村
// beside 中村由美子, and Nordwind as both a project and a company.
await ctx.identity.applyOps([
  ...[
    '中村由美子',
    '佐々木 亮',
    '田中太郎',
    '田中花子',
    '林健一',
    'マリア・ロペス',
    '山田一郎',
    '山本 さくら',
    '岡田',
    '林田光',
  ].map(name => ({ op: 'upsertEntity', kind: 'person', name }) as const),
  ...['Yumiko Nakamura', 'Lena Quist', 'Dean Quist-Meyer'].map(
    name => ({ op: 'upsertEntity', kind: 'person', name }) as const,
  ),
  ...[
    '株式会社ヤマト工業',
    'あおぞら㈱',
    'Norvale Ltd',
    'Nordwind Ltd',
    'Lena GmbH',
    '株式会社中村',
    '株式会社東芝',
    'Nakamura Inc.',
    'Target Corp',
    '株式会社リード',
  ].map(name => ({ op: 'upsertEntity', kind: 'org', name }) as const),
  { op: 'upsertEntity', kind: 'project', name: 'Nordwind' },
])
// Only 営業課長 fits 田中課長, because in 課長代理 the title is followed by another letter. Nobody is 部長, so
// 田中部長 still means both.
for (const [name, role] of [
  ['田中花子', '営業課長'],
  ['田中太郎', '課長代理'],
])
  learnedItem(ctx, { subjectId: `person:${name}`, predicate: 'role', objectText: role, statement: role! })

// The expected names are in plain sort order, as the result is sorted before it is compared. An
// empty list means that the question must name nobody known.
test.each([
  ['中村さんと最後に会ったのはいつですか？', ['中村由美子']],
  ['昨日中村課長は何と言いましたか', ['中村由美子']],
  ['中村由美子様への約束', ['中村由美子']],
  ['中村 さんの件', ['中村由美子']],
  ['佐々木さんは何を約束した？', ['佐々木 亮']],
  ['今日林氏と話したこと', ['林健一']],
  ['マリアさんの予定', ['マリア・ロペス']],
  ['今日のさくらさんの予定', ['山本 さくら']],
  ['田中部長はどう思っている？', ['田中太郎', '田中花子']],
  ['田中課長はどう思っている？', ['田中花子']],
  ['田中花子さんはどう思っている？', ['田中花子']],
  ['When did I last meet Ms. Nakamura?', ['Yumiko Nakamura']],
  ['what does nakamura-san think', ['Yumiko Nakamura']],
  ["What were Dr Quist's objections?", ['Lena Quist']],
  ['ヤマト工業の中村さんは何と？', ['中村由美子', '株式会社ヤマト工業']],
  ['株式会社あおぞらの見積もり', ['あおぞら㈱']],
  ['What does Norvale owe us?', ['Norvale Ltd']],
  ['What is the price for Nordwind?', ['Nordwind']],
  ['What did Lena promise?', ['Lena Quist']],
  ['健一さんと佐々木様', ['佐々木 亮', '林健一']],
  ['田中部長と中村氏の1on1', ['中村由美子', '田中太郎', '田中花子']],
  ['ヤマト工業への支払い', ['株式会社ヤマト工業']],
  ['東芝の見積もりはいくら？', ['株式会社東芝']],
  // others, of whom nothing is known
  ['北中村さんは誰？', []],
  ['鈴木一郎さんは誰？', []],
  ['小林さんと会った？', []],
  ['佐木さんは誰？', []],
  ['岡さんは誰？', []],
  ['ヤマト運輸の集荷', []],
  ['What is the target of the リードタイム?', []],
  ['中村橋のオフィスと中村屋のカレー', []],
  ['健康診断について', []],
  ['皆さんの仕様への、たくさんのお客様の意見', []],
])('"%s" names %j', (question, names) => {
  const named = resolveQueryEntities(ctx.db, question, ctx.names())
  // All candidates of all names are put together, so a case shows neither which written name led
  // to whom nor whether it was ambiguous.
  expect(named.flatMap(({ candidates }) => candidates.map(({ name }) => name)).sort()).toEqual(names)
})

// ㈱ and 株式会社 count as the same form, while 有限会社 makes it another company. Part of a name, or the
// form alone, finds nothing.
test.each([
  ['ヤマト工業', '株式会社ヤマト工業'],
  ['ヤマト工業㈱', '株式会社ヤマト工業'],
  ['あおぞら', 'あおぞら㈱'],
  ['株式会社あおぞら', 'あおぞら㈱'],
  ['有限会社あおぞら', undefined],
  ['ヤマト', undefined],
  ['Norvale', 'Norvale Ltd'],
  ['株式会社', undefined],
])('"%s" is the company %s', (written, company) => {
  expect(organisationCalled(ctx.db, written)?.name).toBe(company)
})

test.each([
  ['佐々木さん', 'repeat'],
  ['関ヶ原', 'ke'],
  ['〆切', 'close'],
])('%s is found where it was said', async (query, id) => {
  // Each of the three cases saves the same four meetings again under the same ids. The one with
  // 佐木さん must not come first for 佐々木さん.
  saveMeeting({ id: 'repeat', lines: [['Me', '昨日、佐々木さんが新しい見積もりを送りました。']] })
  saveMeeting({ id: 'ke', lines: [['Me', '関ヶ原の工場を見に行きます。']] })
  saveMeeting({ id: 'close', lines: [['Me', '〆切は金曜日です。']] })
  saveMeeting({ id: 'other', lines: [['Me', '佐木さんが来ます。']] })
  await runJobs()
  const { status, passages } = await searchDetailed(ctx, { query })
  expect([status, passages[0]?.meetingId]).toEqual(['found', id])
})

/**
 * A separate memory keeps these people from becoming further candidates for the questions above.
 */
const team = await openTestMemory()
await team.ctx.identity.applyOps(
  `Ana García López, Gabriel García Márquez, Luis Pérez García, Peter Otto, Sabine Peter, Otto Krause, Nguyen Van An,
  ペーター・オットー, ザビーネ・ペーター, Le Minh Anh, Kim Min-jun, Kim de Boer, Jean-Luc Morel, Amy Brown, Mary Ann Parker,
  Tóth László, WOLF Petra, AJ Smith`
    .split(/,\s+/)
    .map(name => ({ op: 'upsertEntity', kind: 'person', name })),
)

// A title or a capital can change the answer. Herr Otto leaves out Otto Krause, whose first name
// it is, but Mr. Otto may be either; "an" is a stop word, while "An" is a name. Ann, a middle part
// of one known name, counts only when Mary Ann Parker attends.
test.each([
  ['Señora García', ['Ana García López', 'Gabriel García Márquez', 'Luis Pérez García']],
  ['Peter', ['Peter Otto']],
  ['Herr Otto', ['Peter Otto']],
  ['Mr. Otto', ['Otto Krause', 'Peter Otto']],
  ['ペーター', ['ペーター・オットー']],
  ['An', ['Nguyen Van An']],
  ['an', []],
  ['Minh Anh', ['Le Minh Anh']],
  ['Minh', []],
  ['Min Jun', ['Kim Min-jun']],
  ['Frau Kim', ['Kim Min-jun']],
  ['László', ['Tóth László']],
  ['Frau Wolf', ['WOLF Petra']],
  ['AJ', ['AJ Smith']],
  ['Kim', ['Kim de Boer']],
  ['Jean', []],
  ['Amy Chan', []],
  ['Amy-chan', ['Amy Brown']],
  ['Ann', []],
  ['Ann', ['Mary Ann Parker'], 'Mary Ann Parker'],
])('"%s" may mean %j (%s is there)', (written, names, there = '') => {
  // Cases without a third value get an empty string, which equals no name here, so nobody attends.
  const attendees = new Set(
    Object.values(team.ctx.identity.store.entities).flatMap(({ id, name }) => (name === there ? id : [])),
  )
  expect(
    peopleCalled(team.ctx.db, written, { attendees })
      .map(({ name }) => name)
      .sort(),
  ).toEqual(names)
})
