/*
 * Runs raw model replies through `parseNotesReply` and `applyNotesReply`, and talking times
 * through `languageMix` and `secondaryLanguage`. A reply first becomes topic edits with parsed
 * bullets and matched owners, and only then is merged into the sections of the reply before. Most
 * expectations use `toMatchObject`, so fields that a case doesn't name go unchecked.
 */
import { expect, test } from 'vitest'
import { languageMix, secondaryLanguage } from './language-mix.ts'
import { applyNotesReply } from './merge.ts'
import { parseNotesReply } from './reply.ts'

const speakers = [
  { id: 0, label: 'Me' },
  { id: 1, label: 'Anna Berg' },
  { id: 2, label: 'Speaker 3' },
  { id: 3, label: 'Speaker 4' },
]
const parse = (reply: string) => parseNotesReply(reply, speakers, 'Tom')

test.each([
  ['- ACTION @anna: Send it [12][14]', { kind: 'action', ownerId: 1, cite: 12, text: 'Send it' }],
  ['- ACTION @Speaker 4: Send it', { ownerId: 3, cite: null }],
  ['- ACTION @me: Send it', { ownerId: 0 }],
  ['- **ACTION @Sam:** Send it', { owner: 'Sam', text: 'Send it' }],
  ['* **DECISION**: Ship [3].', { kind: 'decision', text: 'Ship', cite: 3 }],
  [
    '- ACTION @Anna Berg：明日10:00までに計画を送る【7】',
    { kind: 'action', ownerId: 1, text: '明日10:00までに計画を送る', cite: 7 },
  ],
  ['・DECISION：予算は150万円', { kind: 'decision', text: '予算は150万円' }],
  ['- **QUESTION：** 誰が払う？', { kind: 'question', text: '誰が払う？' }],
  ['- [ ] **ACTION** **@Sam** — Send it by 10:00 [3]', { owner: 'Sam', text: 'Send it by 10:00', cite: 3 }],
  ['- ACTION @佐藤さん 明日10:00までに送る', { text: 'ACTION @佐藤さん 明日10:00までに送る' }],
  ['\t- Part [4, 5]', { kind: 'point', depth: 1, cite: 4 }],
  ['1. ACTION: @Anna B.: Send it [12–14], [20]', { ownerId: 1, text: 'Send it', cite: 12 }],
  ['– [DECISION] — Ship [line 3]', { kind: 'decision', text: 'Ship', cite: 3 }],
  ['- ACTION @Anna Lind: Send it', { owner: 'Anna Lind' }],
  ['- ACTION @Anna Berg, @Tom: Send it', { owner: 'Anna Berg, Tom' }],
  ['- ACTION @Anna Berg to send: a, b', { ownerId: 1, text: 'to send: a, b' }],
  ['- Action item (Anna Berg): Send it [^3]', { kind: 'action', ownerId: 1, text: 'Send it', cite: 3 }],
  ['・決定事項：予算は150万円', { kind: 'decision', text: '予算は150万円' }],
  ['- Decision making is slow', { kind: 'point', text: 'Decision making is slow' }],
  ['- Question (open): who pays?', { kind: 'question', text: 'who pays?' }],
])('the bullet %j', (line, bullet) => {
  // Without a headline, a bullet needs a heading above it or it is dropped.
  expect(parse(`## Plan\n${line}`)?.topics[0]?.bullets[0]).toMatchObject(bullet)
})

test('headlines and titles may be bold or end in a full-width colon', () => {
  for (const headline of ['**HEADLINE:** Plan', '**HEADLINE**: Plan', 'HEADLINE：Plan'])
    expect(parse(`${headline}\n## **Next steps**\n- a`)).toMatchObject({
      headline: 'Plan',
      topics: [{ title: 'Next steps' }],
    })
})

test('a first name goes to nobody when two people have it', () => {
  const people = ['Anna Berg', 'Anna Lind', '佐藤直人', 'Bo', 'Bo'].map((label, id) => ({
    id,
    label,
    entityId: `person:${id}`,
  }))
  const owners = (name: string) =>
    parseNotesReply(`## A\n- ACTION @${name}: Pay`, people, null)?.topics[0]?.bullets[0]
  expect(owners('Anna')).toMatchObject({ owner: 'Anna' })
  // "L" begins "Lind" but not "Berg", so one candidate is left.
  expect(owners('Anna L.')).toMatchObject({ ownerId: 1 })
  expect(owners('佐藤さん')).toMatchObject({ ownerId: 2 })
  // Both match exactly, but their two different `entityId`s make them two people, so the name
  // stays text.
  expect(owners('Bo')).toMatchObject({ owner: 'Bo' })
  // one voice that was taken for two, of which only one is linked
  delete (people[4] as Partial<(typeof people)[number]>).entityId
  expect(owners('Bo')).toMatchObject({ ownerId: 3 })
})

test('topics may be bold lines, and short notes have none', () => {
  expect(parse('**Price**\n- a\n#### Launch\n- b')?.topics).toMatchObject([
    { title: 'Price', bullets: [{ text: 'a' }] },
    { title: 'Launch', bullets: [{ text: 'b' }] },
  ])
  expect(parse('HEADLINE: Hi\n- a')?.topics).toMatchObject([{ title: '', bullets: [{ text: 'a' }] }])
})

test('a long topic loses plain points, but nothing that was decided, promised or asked', () => {
  const points = Array.from({ length: 9 }, (_, i) => `- point ${i}`)
  const bullets = parse(['## A', ...points, '- ACTION @Anna: Pay', '- DECISION: Ship'].join('\n'))?.topics[0]
    ?.bullets
  // Points 0 to 6 fill the limit of 7 and points 7 and 8 are dropped; the action and the decision
  // still go in, which makes 9 bullets.
  expect(bullets?.map(({ text }) => text).slice(6)).toEqual(['point 6', 'Pay', 'Ship'])
})

test('a long sentence keeps its end, and one that runs away shows that it lost it', () => {
  const point =
    'Die Geschäftsleitung stimmt der Verlängerung des Wartungsvertrags mit dem bisherigen Dienstleister um weitere zwölf Monate zu, allerdings nur unter der Voraussetzung, dass die Finanzabteilung schriftlich bestätigt, dass die Mittel vorhanden sind.'
  const texts = (line: string) => parse(`## A\n- ${line} [12]`)?.topics[0]?.bullets.map(({ text }) => text)
  expect(texts(point)).toEqual([point])
  // The 1400 characters are cut to 599, which is 42 repeats (588) and "und so weit"; going back to
  // the last space leaves "und so" before the "…".
  expect(texts('und so weiter '.repeat(100))).toEqual([expect.stringMatching(/^(und so weiter )+und so…$/)])
})

// "NO CHANGE" counts only as the whole reply, a topic without bullets is filtered out, and a
// bullet opens an untitled topic only after a headline.
test.each(['', 'Sure, here you go!', 'NO CHANGE\nreally', '## A title without bullets', '- no topic'])(
  'the reply %j is not understood',
  reply => expect(parse(reply)).toBeNull(),
)

test('topic numbers refer to the notes as the model saw them', () => {
  const first = applyNotesReply(
    [],
    null,
    parse('HEADLINE: Hi\n## A\n- a\n## B\n- b\n## C\n- c\n## D\n- d')!,
    1,
  )
  // S1 and S4 are A and D throughout, since deleting leaves an empty slot instead of moving the
  // rest. S9 points past the four topics, so E is added as a new one.
  const reply = parse('```\n## S1 | DELETE\n## S2+S4 | BD\n- b\n- d\n## S9 | E\n- e\n```')!
  const { sections, headline } = applyNotesReply(first.sections, first.headline, reply, 2)
  expect(sections.map(({ title }) => title)).toEqual(['BD', 'C', 'E'])
  // The merged topic takes the id of B, the first number in "S2+S4".
  expect(sections[0]?.id).toBe(first.sections[1]?.id)
  expect(headline).toBe('Hi')
  expect(applyNotesReply(sections, headline, parse('no change.')!, 3).sections).toBe(sections)
})

// A second language needs a tenth of the time and 30 seconds: 48 of 600 is only 0.08, and 24 of
// 120 is 0.2 but too short. In the last row all time is marked English, so the two detected
// languages get 300 seconds each.
test.each([
  [510, 90, [], 'ja'],
  [552, 48, [], null],
  [96, 24, [], null],
  [60, 540, [], 'ja'],
  [600, 0, ['en-US', 'ja'], 'ja'],
])('%i s of English and %i s of Japanese (detected %j) offer %s', (en, ja, detected, second) => {
  // These lines have no `words`, so `languageMix` falls back to the times of whole lines.
  const line = (language: string, end: number) => ({ speaker_id: 0, text: 'x', start: 0, end, language })
  expect(secondaryLanguage(languageMix([line('en', en), line('ja', ja)], detected))).toBe(second)
})

test('notes in another language than English are offered in what else was spoken', () => {
  const mix = [
    { code: 'ja', seconds: 540, share: 0.9 },
    { code: 'en', seconds: 60, share: 0.1 },
  ]
  // English sits exactly on the limit of 0.1, which is enough.
  expect(secondaryLanguage(mix, 'ja')).toBe('en')
  expect(secondaryLanguage(mix.slice(0, 1), 'ja')).toBeNull()
})
