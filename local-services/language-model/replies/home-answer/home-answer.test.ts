/*
 * Checks the way from prompt text to answer on one made-up prompt, in which the user is Ada and
 * today is Thursday, 2026-12-31. The prompt is built anew for each case, because the names in a
 * text decide which contact lines go in. Some tests stop early, at the statements that readPrompt
 * collects or at what readQuestion makes of a question, and the others compare the finished text
 * of homeAnswer.reply. The later tables put a name into the prompt but not into the question, as
 * if the talk had been about that person before. All expected lists rest on the same few items and
 * passages, so a changed date or word there can move many of them.
 */
import { expect, test } from 'vitest'
import { homeAnswer } from './answer.ts'
import { readPrompt } from './prompt.ts'
import { readQuestion } from './question.ts'

/**
 * The keys are looked for in the question as plain substrings, with upper and lower case told
 * apart. "Voss" is thus found in "Mrs Voss", and 佐藤 in 佐藤さん, where the full name 佐藤健太 would not
 * be.
 */
const briefs = {
  Ben: '- Ben Ito: CFO at Lumo; last met 2026-12-30; role: CFO; org: Lumo; tent: a red one; works at Lumo',
  Lumo: '- Lumo; Ben Ito (works at Lumo); Clara Voss (works at Lumo)',
  David: '- David Okoye; last met 2026-12-29',
  Voss: '- Clara Voss; last met 2026-12-22',
  佐藤: '- 佐藤健太; last met 2026-12-29',
}

/**
 * A question without a known name leaves the people block empty, so nobody counts as named. The
 * items cover the states that stateIn tells apart: I1 is open, I2 late, I4 and I5 done. I5 also
 * has the word "overdue", but not right after a comma, and "delivered" is tested first. I3 gets no
 * due date from "today's", as a possessive is skipped there. I7 names no listener, so the other
 * speakers of S2 are taken.
 */
const promptFor = (question: string) => `You are Tavrine Home
TODAY IS Thursday, 2026-12-31. Resolve relative dates against today.
=== ABOUT THE USER ===
Name: Ada
Company: Fernhill
=== PEOPLE NAMED IN THE QUESTION ===
<data kind="memory" id="briefs">
${Object.entries(briefs)
  .flatMap(([name, brief]) => (question.includes(name) ? brief : []))
  .join('\n')}
</data>
=== MEMORY ITEMS (keys I1...) ===
[I1] Ada: Ada will send the menu to Ben (2026-12-30) [commitment, fact, inferred, open, due 2027-01-02, to Ben Ito] said in [S1]
[I2] Ada: Ada will draw the map (2026-12-23) [commitment, fact, inferred, overdue, due 2026-12-23, to Clara Voss] said in [S3]
[I3] Ada: Ada will order today's flags by next Tuesday (2026-12-29) [commitment, fact, inferred, open, to David Okoye] said in [S2]
[I4] Ada: Ada will print the form (2026-12-22) [commitment, fact, inferred, done, to Clara Voss] said in [S3]
[I5] Ada: Ada will copy the key (2026-12-30) [commitment, fact, inferred, delivered according to a later meeting, the user has not confirmed yet; never list it as open or overdue, to Ben Ito] said in [S1]
[I6] Ben Ito: Ben Ito will call the printer (2026-12-30) [commitment, fact, inferred, open, to Ada] said in [S1]
[I7] 佐藤健太: 看板を作ります (2026-12-29) [commitment, fact, inferred, open] said in [S2]
=== COVERAGE ===
Status: matches found
=== EVIDENCE PASSAGES (keys S1...) ===
[S1] 2026-12-30 (Wednesday) | Summer fair | 00:00 | Ada (the user), Ben Ito
<data kind="transcript" id="S1">
[00:00] Ada (the user): Let's talk about the summer fair.
[00:04] Ben Ito: The tent for the fair costs 900 euros.
[00:08] Ada (the user): Okay, we decided to rent the tent in May.
[00:10] Ada (the user): How long is the fence?
[00:11] Ben Ito: Eighty metres. Is that enough?
[00:12] Ben Ito: I'll call the printer.
</data>

[S2] 2026-12-29 (Tuesday) | Harbour | 00:00 | Ada (the user), David Okoye, 佐藤健太
<data kind="transcript" id="S2">
[00:00] David Okoye: The harbour wants a tent for its own market.
[00:04] 佐藤健太: 看板を作ります。
[00:06] Ada (the user): Right. No balloons then. They end up in the sea.
[00:09] David Okoye: I'll clear out the boat.
</data>

[S3] 2026-12-22 (Tuesday) | Paper | 00:00 | Ada (the user), Clara Voss
<data kind="transcript" id="S3">
[00:00] Clara Voss: The posters need thick paper.
[00:04] Ada (the user): So we decided to buy thick paper.
</data>
=== MEETINGS YOU CAN OPEN ===
`

test('a prompt is read into statements of one shape, remembered or quoted', () => {
  const { user, named, statements } = readPrompt(promptFor('What did I promise Lumo?'))
  // A company's line has no "last met", which leaves that field empty, and its staff come from the
  // "(works at" parts.
  expect([user, named]).toEqual(['Ada', [{ names: ['Lumo'], staff: ['Ben Ito', 'Clara Voss'], lastMet: '' }]])
  // Remembered items stand before quotes in the list, so a text found in both, such as 看板, gives
  // the item.
  const told = (text: string) => statements.find(statement => statement.text.includes(text))
  expect(told('draw the map')).toMatchObject({ speaker: 'Ada', to: ['Clara Voss'], state: 'late' })
  expect(told('copy the key')).toMatchObject({ state: 'done', day: '2026-12-30', passage: { key: 'S1' } })
  // The speaker is left out of an item's listeners, whereas a quote keeps everybody in the
  // passage. This list of two therefore also proves that the item was found.
  expect(told('看板')).toMatchObject({ speaker: '佐藤健太', to: ['Ada', 'David Okoye'] })
  // No item tells of this, so it can come only from the transcript, and its kind from the wording
  // of the sentence.
  expect(told('rent the tent')).toMatchObject({ speaker: 'Ada', kind: 'decision', isQuote: true })
})

// Keys missing from an expectation are not compared, but an empty array must really be empty. The
// words in `matter` are shortened, hence "printe" for "printer".
test.each([
  ['Who promised to call the printer?', { kind: 'commitment', by: [], matter: ['printe'] }],
  ['Which of my tasks are overdue?', { kind: 'commitment', state: 'late', by: ['Ada'], matter: [] }],
  ['Which promises did Ben make to me last week?', { by: ['Ben Ito'], to: ['Ada'], matter: [] }],
  ['What did we decide with David?', { kind: 'decision', with: ['David Okoye'], matter: [] }],
  ['Show me what Ben said about the tent', { kind: null, by: ['Ben Ito'], to: [], matter: ['tent'] }],
  ['佐藤さんに何を約束しましたか？', { kind: 'commitment', by: ['Ada'], to: ['佐藤健太'], matter: [] }],
  ['看板について佐藤さんは何を言いましたか？', { kind: null, by: ['佐藤健太'], to: [] }],
])('"%s" is read by its words: %j', (question, read) => {
  expect(readQuestion(question, readPrompt(promptFor(question)))).toMatchObject(read)
})

/**
 * The items in the order of the prompt, each with its due date in words: 2027-01-02 gives "due 2
 * January", and the late 2026-12-23 gives "was due". The third has no recorded date and stands
 * bare.
 */
const [MENU, MAP, FLAGS] = [
  'Ada will send the menu to Ben (due 2 January)',
  'Ada will draw the map (was due 23 December)',
  "Ada will order today's flags by next Tuesday",
]
/**
 * Quotes carry their speaker. The second begins after "Right.", which tells nothing, and keeps its
 * two sentences together because they are short.
 */
const [MARKET, BALLOONS, BOAT] = [
  'David Okoye: "The harbour wants a tent for its own market."',
  'Ada: "No balloons then. They end up in the sea."',
  'David Okoye: "I\'ll clear out the boat."',
]
// An empty list means that nothing was found. Days count from 2026-12-31: "yesterday" is the 30th
// and gives the menu alone, while "last Wednesday" may be the 30th or the 23rd and gives the map
// too. The flags were promised on Tuesday the 29th for "next Tuesday", 5 January, so they are due
// next week, and the menu on Saturday, 2 January, is still due this week. A promise to Ben or
// Clara counts as one to Lumo, where both work.
test.each([
  ['What did I promise?', [MENU, MAP, FLAGS]],
  ['What did I promise Ben?', [MENU]],
  ['What did I promise Lumo?', [MENU, MAP]],
  ['What did I promise yesterday?', [MENU]],
  ['What did I promise last Wednesday?', [MENU, MAP]],
  ['What are my most important tasks? Thanks!', [MENU, MAP, FLAGS]],
  ['What did I promise at the fair?', [MENU]],
  ...['altogether', 'overall', 'in total'].map((all): [string, string[]] => [
    `What have I already promised ${all}?`,
    [MENU, MAP, FLAGS],
  ]),
  ['whats left to do for me', [MENU, MAP, FLAGS]],
  ["List the current tasks that I haven't finished", [MENU, MAP, FLAGS]],
  ['What did I promise about the tent?', []],
  ['What did the plumber promise?', []],
  ['What do I have to do about the posters?', ['Clara Voss: "The posters need thick paper."']],
  ['Which tasks did I finish today?', ['Ada will print the form', 'Ada will copy the key']],
  ['What is due on Saturday?', [MENU]],
  ['What is due this week?', [MENU]],
  ['What is due next week?', [FLAGS]],
  ['What is due next Tuesday?', [FLAGS]],
  ['Which tasks have I finished?', ['Ada will print the form', 'Ada will copy the key']],
  ['What does Ben owe me?', ['Ben Ito will call the printer']],
  ['Who promised to call the printer?', ['Ben Ito will call the printer']],
  ['What did I promise Ben last week?', []],
  ['佐藤さんは何を約束しましたか？', ['佐藤健太: 看板を作ります']],
  ['未完了のタスクは？', [MENU, MAP, FLAGS, 'Ben Ito will call the printer', '佐藤健太: 看板を作ります']],
  ['What did we decide last week?', ['Ada: "So we decided to buy thick paper."']],
  ['What did we decide with Ben?', ['Ada: "we decided to rent the tent in May."']],
  ['What is the price of the tent?', ['Ben Ito: "The tent for the fair costs 900 euros."']],
  ['How high are the costs?', ['Ben Ito: "The tent for the fair costs 900 euros."']],
  ['What did David say about the tent?', ['David Okoye: "The harbour wants a tent for its own market."']],
  [
    'What happened this week?',
    [
      'Ada: "we decided to rent the tent in May."',
      'David Okoye: "The harbour wants a tent for its own market."',
    ],
  ],
  ['When did I last talk to Ben?', ['Ben Ito: 2026-12-30']],
  ['Where do I work?', ['Name: Ada', 'Company: Fernhill']],
  ['How long is the fence?', ['Ben Ito: "Eighty metres."']],
  ['What did we say about zebras?', []],
  ['What did we decide about balloons?', [BALLOONS]],
  [
    'What did we decide on Tuesday?',
    [
      'No clear decision was found, but this was said:',
      MARKET,
      '佐藤健太: "看板を作ります。"',
      BALLOONS,
      BOAT,
    ],
  ],
  [
    'What did we decide with David?',
    [
      'No clear decision was found, but this was said:',
      MARKET,
      '佐藤健太: "看板を作ります。"',
      BALLOONS,
      BOAT,
    ],
  ],
  ['What did I promise Mrs Voss?', [MAP]],
  ['What did David promise?', [BOAT]],
  ['What has David promised and until when?', [BOAT]],
])('"%s" is answered with just that', (user, lines) => {
  const answer = homeAnswer.reply({ stream: true, system: promptFor(user), user })
  // Bullets and source keys are cut off, so these rows check the wording and order but not which
  // passage is cited.
  const told = answer.split('\n').map(line => line.replace(/^- | \[S\d\]$/g, ''))
  const nothing = 'Nothing in the searched meetings covers that.'
  expect(told).toEqual(lines.length > 0 ? lines : [nothing])
})

// "whats ninas phone number" becomes "whats X's phone number", the wanted key shrinks to "phone",
// and "Mobile phone" ends with it. "What's wrong with Ben's tent?" has words between "what's" and
// the name, so it asks for no detail and gets a quote. David's card has no tent, which leads to a
// quote as well.
test.each([
  ['Where does Ben work?', '- Ben Ito: CFO at Lumo'],
  ["What is Ben's tent?", '- Ben Ito: tent: a red one'],
  ["What's wrong with Ben's tent?", '- Ben Ito: "The tent for the fair costs 900 euros." [S1]'],
  ['Which tent did Ben recommend?', '- Ben Ito: "The tent for the fair costs 900 euros." [S1]'],
  ["What's David's tent?", '- David Okoye: "The harbour wants a tent for its own market." [S2]'],
  ['whats ninas phone number', '- Nina Falk: Mobile phone: 0123'],
  ["Nina's phone number?", '- Nina Falk: Mobile phone: 0123'],
  ["what is nina's job", '- Nina Falk: Norvale'],
])('"%s" is answered from a card only if it asks for what stands there: %s', (user, answer) => {
  // Someone not named has no job text before the details, so the first part is read as a detail
  // too, and the job is put together from role and org, here just "Norvale".
  const others = '- Nina Falk: Mobile phone: 0123; org: Norvale'
  // The heading is put back after the new section, because a section ends at the next line that
  // starts with "===".
  const system = promptFor(user).replace('=== MEMORY', `=== OTHER CONTACTS ===\n${others}\n=== MEMORY`)
  expect(homeAnswer.reply({ stream: true, system, user })).toBe(answer)
})

test.each([
  ['And what does David owe me?', { by: ['David Okoye'], with: [] }],
  ['What are my open tasks?', { by: ['Ada'], with: [] }],
  ['What else did I promise him?', { by: ['Ada'], with: ['Ben Ito'] }],
  ['What did he say about Clara Voss?', { with: ['Ben Ito'] }],
  ['What was said about the tent?', { with: ['Ben Ito'] }],
])('after a question about Ben, "%s" is for %j', (question, people) => {
  // Only the prompt gets the extra "Ben"; the question is read without it, so Ben can come only
  // from the talk before.
  expect(readQuestion(question, readPrompt(promptFor(`${question} Ben`)))).toMatchObject(people)
})

// An earlier person moves their promises to the front but hides no others: after Voss the map
// comes first, and after 佐藤, to whom nothing was promised, the order stays. What the question
// itself says weighs more, so "about the map" gives Clara's item even after Ben.
test.each([
  ['Voss', 'What did I promise?', [MAP, MENU, FLAGS]],
  ['Voss', 'What promises did I make?', [MAP, MENU, FLAGS]],
  ['Ben', 'What did he promise?', ['Ben Ito will call the printer']],
  ['David', 'What else did he promise?', [BOAT]],
  ['Ben', 'What did I promise this week?', [MENU, FLAGS]],
  ['Ben', 'What did I promise about the map?', [MAP]],
  ['Ben', 'What did I promise about the map on the menu?', [MENU, MAP]],
  ['Ben', 'What is overdue?', [MAP]],
  ['Ben', 'Which of the things I promised are late?', [MAP]],
  ['佐藤', 'What did I promise?', [MENU, MAP, FLAGS]],
])('after a question about %s, "%s" is answered with %j', (name, user, lines) => {
  const answer = homeAnswer.reply({ stream: true, system: promptFor(`${user} ${name}`), user })
  // The whole answer is stripped at once here, so the anchors need the m flag to match at each
  // line.
  expect(answer.replace(/^- | \[S\d\]$/gm, '').split('\n')).toEqual(lines)
})

test('after a question about somebody without promises, those that are done are told if no other is left', () => {
  // The lookbehind limits the change to the state right after "inferred, ", so the words "open or
  // overdue" later in I5 stay as they are.
  const system = promptFor('佐藤').replace(/(?<=inferred, )(?:open|overdue)/g, 'done')
  const answer = homeAnswer.reply({ stream: true, system, user: 'What did I promise?' })
  // Just the start of the item is compared, which leaves open whether a due date follows it.
  expect(answer).toContain('Ada will send the menu to Ben')
})
