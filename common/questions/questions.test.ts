/*
 * Pins down which days a time phrase stands for and which route a question takes because of them.
 * The phrase tables pass a fixed moment as "now", so relative wordings give the same dates on
 * whatever day the tests run. One table checks the range to search, another the narrower span that
 * people mean, and two more the texts that must give no range. The last tables and tests cover
 * widening, the user's time zone and the routing built on top of the parser.
 */
import { expect, onTestFinished, test } from 'vitest'
import { needsMeetingHistory, routeQuestion, shouldSuggestResearch } from './routing.ts'
import { dateInRange, parseTimePhrase, widenRange } from './time-phrases.ts'

const nowIso = '2024-05-15T10:00:00Z'

// These dates are the range to search, which can be wider than the words. "last week" starts 14
// days back, on 1 May, and ends on Sunday 12 May, although the calendar week began on 6 May. "a
// couple of weeks ago" is 14 days with 4 on either side, so 27 April to 5 May. Where two phrases
// occur, the order of the parser's forms decides, not their order in the text.
test.each([
  ['last week', '2024-05-01', '2024-05-12', false],
  ['昨日 or last week', '2024-05-14', '2024-05-14', false],
  ['in June', '2023-06-01', '2023-06-30', false],
  ['in February', '2024-02-01', '2024-02-29', false],
  ['since June', '2023-06-01', '2024-05-15', false],
  ['in May', '2024-05-01', '2024-05-15', false],
  ['last May', '2023-05-01', '2023-05-31', false],
  ['since March', '2024-03-01', '2024-05-15', false],
  ['since 2023', '2023-01-01', '2024-05-15', false],
  ['in 2023', '2023-01-01', '2023-12-31', false],
  ['2023年から', '2023-01-01', '2024-05-15', false],
  ['2023年4月以降', '2023-04-01', '2024-05-15', false],
  ['today', '2024-05-15', '2024-05-15', true],
  ['本日', '2024-05-15', '2024-05-15', true],
  ['last week about the budget in 2025', '2024-05-01', '2024-05-12', false],
  ['this year', '2024-01-01', '2024-05-15', false],
  ['last month', '2024-04-01', '2024-04-30', false],
  ['3 months ago', '2023-12-15', '2024-04-15', true],
  ['half a year ago', '2023-08-15', '2024-02-15', true],
  ['a couple of weeks ago', '2024-04-27', '2024-05-05', true],
  ['３日前', '2024-05-11', '2024-05-13', true],
  ['2023年4月', '2023-04-01', '2023-04-30', false],
  ['4 月に', '2024-04-01', '2024-04-30', false],
  ['lately', '2024-03-16', '2024-05-15', true],
  // 2024-05-15 is a Wednesday
  ['What happened on Monday?', '2024-05-13', '2024-05-13', true],
  ['last Wednesday', '2024-05-08', '2024-05-08', true],
  ['火曜日の会議', '2024-05-14', '2024-05-14', true],
  ['What did we decide on March 5?', '2024-03-05', '2024-03-05', true],
  ['the 5th of June', '2023-06-05', '2023-06-05', true],
  ['March 5th, 2022', '2022-03-05', '2022-03-05', true],
  ['3月5日の会議', '2024-03-05', '2024-03-05', true],
])('"%s" is %s to %s', (text, from, to, soft) => {
  // The range also carries a source field, which toMatchObject ignores and toEqual would not.
  expect(parseTimePhrase(text, nowIso)).toMatchObject({ range: { from, to }, soft })
})

// A Monday
const monday = '2026-12-28T10:00:00Z'

// Here the dates are what people mean. "last week" is the calendar week from Monday to Sunday,
// while "in the last week" counts seven days back and runs up to now. An exact "3日前" is the one
// day in the middle of its searched range, 25 December; the vague "数日前" keeps all of 24 to 26
// December. Era years are added to the year before the era: 令和7年 is 2018 + 7 = 2025.
test.each([
  ['What happened last week?', '2026-12-21', '2026-12-27'],
  ['先週は何がありましたか？', '2026-12-21', '2026-12-27'],
  ['What has come up in the last week?', '2026-12-21', '2026-12-28'],
  ['この1週間の会議をまとめて', '2026-12-21', '2026-12-28'],
  ['What was agreed over the past two weeks?', '2026-12-14', '2026-12-28'],
  ['ここ3か月の決定事項', '2026-09-28', '2026-12-28'],
  ['the week before last', '2026-12-14', '2026-12-20'],
  ['先々週の会議', '2026-12-14', '2026-12-20'],
  ['What did we decide on Friday last week?', '2026-12-25', '2026-12-25'],
  ['先週の木曜日の打ち合わせ', '2026-12-24', '2026-12-24'],
  ["Who was at Friday's call?", '2026-12-25', '2026-12-25'],
  ['Whom did I meet the day before yesterday?', '2026-12-26', '2026-12-26'],
  ['一昨日の会議', '2026-12-26', '2026-12-26'],
  ['今月は？', '2026-12-01', '2026-12-28'],
  ['What has changed since Wednesday?', '2026-12-23', '2026-12-28'],
  ['昨日から何が変わった？', '2026-12-27', '2026-12-28'],
  ['先月以降の約束', '2026-11-01', '2026-12-28'],
  ['令和7年12月の会議', '2025-12-01', '2025-12-31'],
  ['令和元年の契約', '2019-01-01', '2019-12-31'],
  ['平成30年4月1日に何を決めた？', '2018-04-01', '2018-04-01'],
  ['2025年度の売上', '2025-04-01', '2026-03-31'],
  ['今年度の目標', '2026-04-01', '2026-12-28'],
  ['昨年12月の会議', '2025-12-01', '2025-12-31'],
  ['去年の3月に会った人', '2025-03-01', '2025-03-31'],
  ['Who joined in December last year?', '2025-12-01', '2025-12-31'],
  ['一昨年の予算', '2024-01-01', '2024-12-31'],
  ['What did we sell last quarter?', '2026-07-01', '2026-09-30'],
  ['3日前の会議', '2026-12-25', '2026-12-25'],
  ['数日前の会議', '2026-12-24', '2026-12-26'],
  ['24日の会議', '2026-12-24', '2026-12-24'],
  ['Who came on the 30th?', '2026-11-30', '2026-11-30'],
  ['Who came on the 10th of last month?', '2026-11-10', '2026-11-10'],
  ['What did we discuss on the 12th of November?', '2026-11-12', '2026-11-12'],
  ['12/25の会議', '2026-12-25', '2026-12-25'],
  ['What was said on 2026-12-21?', '2026-12-21', '2026-12-21'],
  ['at the end of November', '2026-11-01', '2026-11-30'],
  ['between October and December', '2026-10-01', '2026-12-28'],
  ['What was agreed between 10 and 15 December?', '2026-12-10', '2026-12-15'],
  ['between December 10 and December 15', '2026-12-10', '2026-12-15'],
  ['from the 25th of November to 5 December', '2026-11-25', '2026-12-05'],
  ['December 28, 2025 to January 3, 2026', '2025-12-28', '2026-01-03'],
  ['What did we do from May to July?', '2026-05-01', '2026-07-31'],
  ['from May until now', '2026-05-01', '2026-12-28'],
  ['12月10日から15日までの会議', '2026-12-10', '2026-12-15'],
  ['昨年11月から2月までに決めたこと', '2025-11-01', '2026-02-28'],
  ['12/10〜12/15の会議', '2026-12-10', '2026-12-15'],
  ['2026/12/10〜2026/12/15の会議', '2026-12-10', '2026-12-15'],
  ['10月と11月の打ち合わせ', '2026-10-01', '2026-11-30'],
  ['12月10日と3人', '2026-12-10', '2026-12-10'],
  ['from 9 to 5 in November', '2026-11-01', '2026-11-30'],
  ['24日から何が変わった？', '2026-12-24', '2026-12-28'],
  ['What came up in the last ten days?', '2026-12-18', '2026-12-28'],
  ['この10日間で決まったことは？', '2026-12-18', '2026-12-28'],
  ['What has Anna promised since Thursday?', '2026-12-24', '2026-12-28'],
])('"%s" means %s to %s', (text, from, to) => {
  const { range, meant } = parseTimePhrase(text, monday)
  expect(meant).toMatchObject({ from, to })
  // Searching must not miss a day that was meant, so the range has to enclose it. Comparing
  // strings is enough, since YYYY-MM-DD sorts in order of time.
  expect(range!.from! <= from && range!.to! >= to).toBe(true)
})

// Some of these only resemble a time, such as "may" as a verb or a month name followed by a head
// count. Others lie ahead, by their year or by a word like "due".
test.each([
  'What did Jan and 2 colleagues say?',
  'The budget may be cut',
  'the 24-hour support',
  '来週までに',
  'お金の話',
  '来年3月の予算',
  '2027年1月に決まること',
  '令和9年4月の会議',
  'the last week of the project',
  'What is due between 10 and 15 January?',
])('"%s" is no time that has been', text => expect(parseTimePhrase(text, monday).range).toBeNull())

// Reasons differ: a word that looks ahead rules out weekdays, months and days without a year, 31
// February would roll over into March, and a year after 2024 has not begun. "last time" sets only
// the lastTime flag, which needs no range.
test.each([
  'What is due on Monday?',
  '来週の月曜日',
  'Who will be away in January?',
  '次の3月の予算',
  'What is due on March 5?',
  'February 31',
  'may 2024',
  '13月に',
  'last time',
  '99999999999 years ago',
  'in 2025',
  '2025年の予算',
])('"%s" has no range', text => {
  expect(parseTimePhrase(text, nowIso).range).toBeNull()
})

test('a range is widened, and includes its last day', () => {
  const march = { from: '2024-03-01', to: '2024-03-31' }
  // The range is 30 days long, and 15% of that is 4.5 days. Both ends land at noon, and cutting
  // off the time leaves 25 February and 4 April.
  expect(widenRange(march)).toEqual({ from: '2024-02-25', to: '2024-04-04' })
  expect(dateInRange('2024-03-31T23:59:59Z', march)).toBe(true)
  expect(dateInRange('2024-04-01T00:00:00Z', march)).toBe(false)
})

test('days are the user’s', () => {
  const zone = process.env.TZ
  // Node applies a change of TZ to later Date calls, so the zone must be set before anything is
  // parsed.
  process.env.TZ = 'Asia/Tokyo'
  // Registered before the assertions, so the old zone comes back even when one of them fails and
  // later tests don't run in Tokyo time.
  onTestFinished(() => {
    // Assigning undefined to an environment variable would store the text "undefined", so it has
    // to be deleted.
    if (zone === undefined) delete process.env.TZ
    else process.env.TZ = zone
  })
  // 23:00 UTC on the 14th is already 08:00 on the 15th in Tokyo, so yesterday is the 14th, not the
  // 13th.
  const { range } = parseTimePhrase('yesterday', '2024-05-14T23:00:00Z')
  expect(range).toMatchObject({ from: '2024-05-14', to: '2024-05-14' })
  // In Tokyo these two moments are 01:00 on the 14th and 01:00 on the 15th, though their UTC dates
  // are a day earlier.
  expect(dateInRange('2024-05-13T16:00:00Z', range)).toBe(true)
  expect(dateInRange('2024-05-14T16:00:00Z', range)).toBe(false)
})

// The columns are the route, whether to suggest research, and whether earlier meetings are needed.
// They can differ: "Who is Anna?" stays fast yet needs history, and a bare "まとめて" routes to
// research without suggesting it. "In March" begins 75 days back, which counts as old, and the
// word "said" then lifts it from fast_with_history to research.
test.each([
  ['', 'fast', false, false],
  ['What should I ask next?', 'fast', false, false],
  ['Who is Anna?', 'fast', false, true],
  ['Compare what was said so far', 'fast', false, false],
  ['What was decided about pricing last time?', 'fast_with_history', false, true],
  ['What happened in March?', 'fast_with_history', false, true],
  ['What was said in March?', 'research', true, true],
  ['Summarize everything about the launch', 'research', true, true],
  ['まとめて', 'research', false, false],
])('"%s" is routed %s', (question, route, research, history) => {
  expect(routeQuestion(question, nowIso)).toBe(route)
  expect(shouldSuggestResearch(question, nowIso)).toBe(research)
  expect(needsMeetingHistory(question, nowIso)).toBe(history)
})
