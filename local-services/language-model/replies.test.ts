import { expect, test } from 'vitest'
import type { ModelRequest } from './model-request.ts'
import { replyForms } from './reply-forms.ts'
import { tellingSentences } from './spoken-lines.ts'

function reply(request: Partial<ModelRequest>): string {
  const full = { stream: false, system: '', user: '', ...request }
  return replyForms.find(form => form.asks(full))!.reply(full)
}

const spoken = [
  '[00:01] Me: こんにちは。',
  '[00:04] 田中: では、今日は春の発表会の予算について話しましょう。',
  '[00:34] Me: ポスターの枚数を減らすことに決めました。',
  '[00:44] 佐藤: 金曜日までに新しい注文書を印刷会社に送ります。',
].join('\n')

test('a Japanese meeting is titled and summarised in Japanese', () => {
  expect(reply({ user: `Transcript:\n\n${spoken}` })).toBe('春の発表会の予算')
  const summary = reply({ user: `Here is the transcript to summarize:\n\n---\n${spoken}\n---` })
  expect(summary).toContain('- **ポスターの枚数を減らすことに決めました**')
  expect(summary).toMatch(/- \[ \] \*\*新しい注文書を印刷会社に送ります\*\* — Owner: 佐藤 — Due: 金曜日/)
})

test('quotes and overviews read well when recognised speech has no full stops', () => {
  const lines = '[00:01] Ada (the user): we meet the printer in March\n[00:09] Ben: the posters come in May'
  const system = `You are Tavrine Home\n<data kind="transcript" id="S1">\n${lines}\n</data>`
  expect(reply({ system, user: 'When do we meet the printer?' })).toBe(
    '- Ada: "we meet the printer in March" [S1]',
  )
  const asked = system.replace('[00:01]', '[00:00] Ben: When do we meet the printer.\n[00:01]')
  expect(reply({ system: asked, user: 'When do we meet the printer?' })).not.toContain('Ben: "When')
  expect(reply({ user: `Here is the transcript to summarize:\n\n---\n${lines}\n---` })).toContain(
    'We meet the printer in March. The posters come in May.',
  )
})

test('a general question hears what each said first, not whoever shares a common word with it', () => {
  const lines =
    '[00:01] Ada: The lease is signed at last.\n[00:09] Ben: Could you send the invoice this week?'
  const said = `${lines}\n[00:12] Ben: The chairs come in January.`
  const system = `You are Tavrine Home\n<data kind="transcript" id="S1">\n${said}\n</data>`
  expect(reply({ system, user: 'What happened this week across my meetings?' })).toBe(
    '- Ada: "The lease is signed at last." [S1]\n- Ben: "The chairs come in January." [S1]',
  )
})

test('what the user has corrected is no answer, and neither is the sentence behind it', () => {
  const said = '<data kind="transcript" id="S1">\n[00:01] Ben: The roof costs 900 euros a side.\n</data>'
  const system = (state: string) =>
    `You are Tavrine Home\n=== MEMORY ITEMS\n[I1] Ben: The roof costs 900 euros a side (2026-12-23) [price, fact${state}] said in [S1]\n=== COVERAGE ===\n${said}`
  const user = 'What does the roof cost?'
  expect(reply({ system: system(''), user })).toContain('900')
  for (const state of ['wrong according to the user', 'superseded'])
    expect(reply({ system: system(`, user stated, ${state}`), user })).not.toContain('900')
})

test('any other question gets the lines that fit it, with their numbers', () => {
  const system = [
    'TRANSCRIPT (numbered lines, chronological):',
    '[1] [00:04] Ana: The printer quoted nine thousand euros.',
    '[2] [00:09] Ben: Lisbon is lovely in the spring.',
    '[3] [1:00:09] Ana: I would rather stay at home this year.',
    '[4] [1:00:14] Ben: What did the printer quote.',
  ].join('\n')
  const user = 'What did the printer quote?'
  expect(reply({ stream: true, system, user })).toBe('- Ana: The printer quoted nine thousand euros. [1]')
  expect(reply({ system: `${system}\nReply with one JSON object.`, user })).toBe('{}')
})

test('a promise after an okay becomes a commitment', () => {
  const user =
    'MEETING: Weekly on 2026-12-26\nu1 [00:04] Ana: Okay I will call the customer tomorrow.\nExtract now.'
  expect(JSON.parse(reply({ user })).items).toMatchObject([
    { kind: 'commitment', statement: 'Ana will call the customer Sunday', due: '2026-12-27' },
  ])
})

test('a task of a note has its own date', () => {
  const note =
    "[ ] I'll order the flags. due:2027-01-06 I'll call Ben.\n[ ] I'll send the hours due:2027-01-04"
  const user = `TODAY: 2026-12-31\nNOTE (line u1):\n<data kind="note" id="free">\nu1 ${note}\n</data>\nExtract now.`
  expect(JSON.parse(reply({ user })).items).toMatchObject([
    { statement: 'The user will order the flags', due: '2027-01-06' },
    { statement: 'The user will call Ben', due: null },
    { statement: 'The user will send the hours', due: '2027-01-04' },
  ])
})

test('a voice that was split in two is still one person, to whom the other one speaks', () => {
  const self = (label: string) =>
    `- ${label} = the user (Ada); use subject "self" and write the user as "Ada"`
  const lines = "u1 [00:04] Me: Hello.\nu2 [00:09] Ben: I'll call you on Monday.\nu3 [00:14] Ada: Fine."
  const user = `MEETING: Weekly on 2026-12-26\n${self('Me')}\n${self('Ada')}\n${lines}\nExtract now.`
  expect(JSON.parse(reply({ user })).items).toMatchObject([
    { statement: 'Ben will call Ada on Monday', owner: 'Ben', counterparty: 'self' },
  ])
})

const summarised = (said: string) =>
  reply({ user: `Here is the transcript to summarize:\n\n---\n[00:04] Ana: ${said}\n---` })
const noted = (said: string) =>
  reply({ user: `SPEAKERS: Ana\n\nFULL TRANSCRIPT:\n[1] Ana: ${said}\n\nWrite the final notes.` })
const remembered = (said: string) =>
  JSON.parse(reply({ user: `MEETING: Weekly on 2026-12-26\nu1 [00:04] Ana: ${said}\nExtract now.` })).items

test.each([
  ['So we have agreed to move the launch to April.', 'decision'],
  ["Okay, let's go with the second offer.", 'decision'],
  ["If the price is right, we'll go with Norvale.", null],
  ['If it rains the hall is too small, so we decided to rent a tent.', 'decision'],
  ['So have we decided to move the launch to April then?', null],
  ['This is what we decided to do last year.', null],
  ["I don't think we decided on a date.", null],
  ["The date we agreed on doesn't suit Ben.", null],
  ['We tried that last year, and we decided to go back to paper.', null],
  ["I'll, uh, I'll get back to you on Tuesday.", 'promise'],
  ["I'll talk to the managers about it.", 'promise'],
  ["I'll get back to that in a minute.", null],
  ["I'll share my screen for a moment.", null],
  ["I'll call the next item.", null],
  ["I'll bring the meeting to a close.", null],
  ["I'll call this hearing to order.", null],
  ["I'll call the hearing clinic.", 'promise'],
  ["I'll call the council to order a new bin.", 'promise'],
  ['And she said, "I\'ll send you a new list."', null],
  ["I'll deliver the flowers on Friday.", 'promise'],
  ["I'm leaving tomorrow.", null],
  ["I'll hand over to Tariq for next week's plan.", null],
  ["I'll kick off with this week's numbers.", null],
  ["Do you think I'll make it by Friday?", null],
  ["If you send me the bill, I'll pay it.", 'promise'],
  ["If I get the job, I'll send you a card.", 'promise'],
  ["I'll ask another plumber on Monday.", 'promise'],
  ["I'll take you to the airport on Friday.", 'promise'],
  ["I'll ask Howard to take us through the budget.", null],
  ["I'll share the agenda now.", null],
  ["I'll believe that on Sunday.", null],
  ["As I said, I'll send you the contract tomorrow.", 'promise'],
  ["He said it's too dear, so I'll book the other one tomorrow.", 'promise'],
  ["He goes, I'll call you on Friday.", null],
  ["I've told Sarah I'll call her tomorrow.", 'promise'],
  ["I'll be in Leeds on Friday.", null],
  ["I'm going to Spain on Friday.", null],
  ['Ben, could you send me the old script?', 'request'],
  ['Could you ask Mike about the van?', 'request'],
  ['Could you ask a question?', null],
  ['Could you ask the plumber to come back on Tuesday?', 'request'],
  ['What would you call that colour?', null],
  ['Could you check that you are not muted?', null],
  ['Which of them would you prefer?', null],
  ['会場は市民ホールに決まりました。', 'decision'],
  ['会場はもう決まりましたか。', null],
  ['私が招待状を作ります。', 'promise'],
  ['会場の見積もりを来週までにお願いします。', 'request'],
  ['来週までに直しますので、よろしくお願いします。', 'promise'],
])('summary, notes and memory agree on "%s": %s', (said, kind) => {
  expect(/## (?:Key Decisions|Action Items|Open.*)/.exec(summarised(said))?.[0] ?? null).toBe(
    kind && (kind === 'decision' ? '## Key Decisions' : '## Action Items'),
  )
  expect(/- (?:DECISION|ACTION @\w+|QUESTION)/.exec(noted(said))?.[0] ?? null).toBe(
    kind && { decision: '- DECISION', promise: '- ACTION @Ana', request: '- ACTION @Unassigned' }[kind],
  )
  const kinds = { decision: ['decision'], promise: ['commitment'] }[kind ?? ''] ?? []
  expect(remembered(said).map((item: { kind: string }) => item.kind)).toEqual(kinds)
})

test('each promise of a sentence is kept, with its own time', () => {
  const said = "I'll let you go, and I'll finish the plan on Monday and I'll send you the offer tomorrow."
  expect(remembered(said)).toMatchObject([
    { statement: 'Ana will finish the plan on Monday', due: '2026-12-28' },
    { statement: 'Ana will send them the offer Sunday', due: '2026-12-27' },
  ])
  expect(summarised(said).match(/\*\*.*?\*\*/g)).toEqual([
    '**Finish the plan on Monday**',
    '**Send you the offer tomorrow**',
  ])
})

test('what somebody else prefers is a fact about them, and a note is about its contact', () => {
  expect(remembered('And Olivia Hart prefers video calls.')).toMatchObject([{ subject: 'Olivia Hart' }])
  const user = `THE NOTE IS ABOUT: Dana. Pronouns like he refer to this person.
NOTE (line u1):
<data kind="note" id="u1">
u1 Their CFO prefers short decks
</data>
Extract now.`
  expect(JSON.parse(reply({ user })).items).toMatchObject([{ subject: 'Dana' }])
  expect(remembered('I really prefer video calls.')).toMatchObject([{ subject: 'Ana' }])
})

test('who waits for what nobody promised reminds of nothing', () => {
  const reminders = (said: string) => {
    const known = 'C1 (2026-12-01) Ben will send the plans of the roof'
    const user = `MEETING: Weekly on 2026-12-26\n${known}\nu1 [00:04] Ana: ${said}\nExtract now.`
    return JSON.parse(reply({ user })).reminders
  }
  expect(reminders("I'm still waiting for the plans of the roof.")).toMatchObject([{ commitment: 'C1' }])
  expect(reminders("I'm still waiting for the results of my test.")).toEqual([])
})

test('a question about promises is answered with all open ones of the person it is about', () => {
  const answer = (user: string, named = '(none)') =>
    reply({
      user,
      system: `You are Tavrine Home
=== ABOUT THE USER ===
Name: Ada
=== PEOPLE NAMED IN THE QUESTION ===
${named}
=== MEMORY ITEMS
[I1] Ada: Ada will send the plan [commitment, inferred, done]
${[2, 3, 4, 5, 6, 7].map(n => `[I${n}] Ada: Ada will check page ${n} [commitment, inferred, open]`).join('\n')}
[I8] Ben Ito: Ben Ito will call the printer [commitment]
[I9] Ada Lima: Ada Lima will sign the lease [commitment]
[I10] Ben Ito: The roof costs 900 euros [price]
=== COVERAGE ===`,
    }).split('\n')
  const own = [2, 3, 4, 5, 6, 7].map(n => `- Ada will check page ${n}`)
  expect(answer('What did I promise this week?')).toEqual(own)
  expect(answer('What do I have to do?')).toEqual(own)
  expect(answer('What did Ben promise?', '- Ben Ito: met')).toEqual(['- Ben Ito will call the printer'])
  expect(answer('What did Ada Lima promise?', '- Ada Lima; met')).toEqual(['- Ada Lima will sign the lease'])
  expect(answer('Which promises are overdue?')).toEqual(['Nothing in the searched meetings covers that.'])
  expect(answer('What do I need to do about page 5?')).toContain('- Ada will check page 5')
  for (const which of ['Which promises', 'Which of my promises'])
    expect(answer(`${which} have I kept?`)).toEqual(['- Ada will send the plan'])
  expect(answer('Have I finished all my tasks?')).toEqual(own)
  expect(answer('Which tasks should have been finished by now?')).toHaveLength(8)
  expect(answer("I've finished the plan. What do I have to do?")).toEqual(own)
})

test.each([
  // what the Chat page offers as an example
  'Maya Torres runs operations at Fernhill, she started in May.',
  'Maya Torres is the Chief Financial Officer of Fernhill.',
  'Maya Torres is acting CFO at Fernhill.',
  'Maya Torres is marketing lead at Fernhill.',
  'Maya Torres is on the design team at Fernhill.',
  'Maya Torres is leading the design team at Fernhill.',
  'Maya Torres is head of customer at Fernhill.',
])('the contacts learn where somebody works from "%s"', user =>
  expect(reply({ system: 'You are Tavrine Home', user })).toContain(
    '{"op":"setAttribute","entity":"Maya Torres","key":"org","value":"Fernhill"}',
  ),
)

test('the contacts learn the same from the Japanese example, also before another sentence', () => {
  const user = '佐藤さんは、新しい顧客のみどり商事の営業部長です。来週会います。'
  expect(JSON.parse(/\[.*\]/.exec(reply({ system: 'You are Tavrine Home', user }))![0])).toEqual([
    { op: 'upsertEntity', kind: 'org', name: 'みどり商事' },
    { op: 'upsertEntity', kind: 'person', name: '佐藤' },
    { op: 'setAttribute', entity: '佐藤', key: 'role', value: '営業部長' },
    { op: 'setAttribute', entity: '佐藤', key: 'org', value: 'みどり商事' },
  ])
})

test.each([
  'Ben is no longer the CFO at Lumo, he left in May.',
  "Omar works at Lumo, doesn't he",
  'Rosa is the wife of Dave.',
  'Rosa is vice president of Marketing.',
  'Rosa is very good at Maths.',
  'Rosa is on holiday at Lake Como.',
  'Rosa is still in a meeting at Norvale.',
  'Rosa is stuck at Heathrow.',
  'Rosa is giving a talk at Norvale.',
  'Rosa is waiting for Ben at Norvale.',
  'Rosa is meeting clients at Norvale.',
  'Rosa is the former CEO of Norvale.',
  'Rosa is a good customer at Norvale.',
  '田中さんはパンフレットの担当です',
  '佐藤さんは取引先の銀行の支店長です',
  '佐藤さんは取引先の若手のエンジニアです',
])('the contacts learn no employer from "%s"', user =>
  expect(reply({ system: 'You are Tavrine Home', user })).not.toContain('vault-ops'),
)

const world = 'We print posters. People I meet with often: Dana Whitlock is the CFO at Norvale.'
test.each([
  [`I'm Eva, VP of Sales at Marks & Co. ${world}`, 'VP of Sales, Marks & Co', `I'm Eva. ${world}`],
  [`I'm Ada King, VP of Sales at Marks & Co. ${world}`, 'VP of Sales, Marks & Co', `I'm Ada King. ${world}`],
  [`I'm Ada, CTO at Lumo and advisor at Norvale. ${world}`, null],
  [`I'm Ada, CEO of Lumo and advisor at Norvale. ${world}`, null],
  [`I'm Ada, nurse at St. John Ltd. ${world}`, 'nurse, St. John Ltd', `I'm Ada. ${world}`],
  [`I'm Ada, intern at Lumo since May. ${world}`, null],
  [`I'm Ada, on parental leave at Lumo. ${world}`, null],
  [`I'm Ada, freelancer at home. ${world}`, null],
  [`今は東京で子育てをしている林です。${world}`, null],
  [
    'ルモで営業部長をしている林です。会社の事業は印刷です。よく会う人々：',
    '営業部長, ルモ',
    '林です。会社の事業は印刷です。',
  ],
])(
  'of new users who introduce themselves, a clear job is recorded and the rest noted: %s',
  (told, job, rest = told) => {
    const opening = told.startsWith('I') ? "Here's me and my world: " : '自己紹介です。'
    const answer = reply({ system: 'You are Tavrine Home\nName: Ada King', user: opening + told })
    const ops = JSON.parse(/\[.*\]/.exec(answer)![0])
    const [role, org] = job?.split(', ') ?? []
    expect(ops).toEqual([
      ...(job ? [{ op: 'setProfile', profile: { role, org } }] : []),
      { op: 'addNote', entity: 'self', note: rest },
    ])
  },
)

test('a promise is heard far behind what others said, and ends where something else begins', () => {
  const before = `they said it leaks ${'and I have no idea why it does that '.repeat(3)}`
  expect(remembered(`${before}so I'll send the plan and please bring your ladder`)).toMatchObject([
    { statement: 'Ana will send the plan' },
  ])
})

test('a talk is named after what comes back in it, not after how it begins', () => {
  const talk = [
    'So I hope everybody had a nice weekend.',
    'The route planner moves the stops when a driver is ill.',
    'It knows that fridge vans take the chilled stops.',
    'And does the route planner know which fridge vans are at the garage?',
  ]
  const lines = talk.map((text, i) => `[00:0${i}] Ana: ${text}`).join('\n')
  expect(reply({ user: `Transcript:\n\n${lines}` })).toBe('Route planner, fridge vans')
  expect(reply({ user: `Here is the transcript to summarize:\n\n---\n${lines}\n---` })).toContain(
    'Often mentioned: route planner, fridge vans.',
  )
})

test('who introduces themselves does not name the talk', () => {
  const talk =
    '[00:01] Ana: This is Anish Mitt from Northwind.\n[00:04] Ana: The spring order moves to April.'
  expect(reply({ user: `Transcript:\n\n${talk}` })).toBe('Spring order moves to April')
  const call = '[00:01] Ana: This is Anish Mitt from Northwind and I want to talk about the spring order.'
  expect(reply({ user: `Transcript:\n\n${call}` })).toBe('Spring order')
})

test('notes leave out stammering, but memory quotes it, and "um" stays where it is a word', () => {
  const said = 'So, um, we, we decided to, uh, to paint the the doors.'
  expect(noted(said)).toContain('DECISION: So we decided to paint the doors. [1]')
  expect(remembered(said)).toMatchObject([
    { statement: 'So we decided to paint the doors', evidence: [{ quote: said }] },
  ])
  expect(noted("I'm off after this, this is the last point.")).toContain('after this, this is')
  expect(noted('Um zehn Uhr geht es um die Miete.')).toContain('Um zehn Uhr geht es um die Miete.')
})

// said on Monday, 21 December
test.each([
  ['I will send the offer by Wednesday.', '2026-12-23'],
  ['I will send the offer by Monday.', '2026-12-28'],
  ['On Tuesday, I will send the offer by Thursday.', '2026-12-24'],
  ['I will send the offer next Wednesday.', null],
  ['I will send the offer by Wednesday next week.', null],
  ['I will send the offer the day after tomorrow.', null],
  ['水曜までに見積もりを送ります。', '2026-12-23'],
  ['来週の水曜までに見積もりを送ります。', null],
  ['来週水曜日までに見積もりを送ります。', null],
])('"%s" is due on %s', (text, due) => {
  const user = `MEETING: Weekly on 2026-12-21\nu1 [00:04] Ana: ${text}\nExtract now.`
  expect(JSON.parse(reply({ user })).items[0].due).toBe(due)
})

test.each([
  ['Okay I will call the customer tomorrow morning', 'I will call the customer tomorrow morning'],
  ['Hello this is David and I will send the report', 'this is David and I will send the report'],
  ['Hey David could you book the room for Monday', 'could you book the room for Monday'],
  ['Well hello all today we decide on the budget', 'today we decide on the budget'],
  ['Thanks for the report, I will check it tomorrow', 'I will check it tomorrow'],
  ['Hi Ben, thanks, we will deliver on Friday.', 'we will deliver on Friday.'],
  ['Yes. No, they moved the launch to May.', 'they moved the launch to May.'],
  ['I will call Dr. Ito tomorrow.', 'I will call Dr. Ito tomorrow.'],
  ['No budget is left for posters.', 'No budget is left for posters.'],
  ['Right now sales are down.', 'Right now sales are down.'],
  ['Thanks to Maria the report is finished.', 'Thanks to Maria the report is finished.'],
  ['Thank you all for coming to this meeting today.', undefined],
  ['Good morning everyone, how are you?', undefined],
  ['Okay, sounds good.', undefined],
  ['はい、金曜日までに注文書を送ります。', '金曜日までに注文書を送ります。'],
  ['お疲れ様です、明日お客様に電話します。', '明日お客様に電話します。'],
  ['よろしくお願いいたします。', undefined],
])('of "%s" a note keeps what it says', (text, kept) => {
  expect(tellingSentences([{ number: 1, speaker: 'Ana', text }])[0]?.text).toBe(kept)
})
