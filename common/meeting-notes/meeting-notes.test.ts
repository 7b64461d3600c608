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
  ['\t- Part [4, 5]', { kind: 'point', depth: 1, cite: 4 }],
])('the bullet %j', (line, bullet) => {
  expect(parse(`## Plan\n${line}`)?.topics[0]?.bullets[0]).toMatchObject(bullet)
})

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
  const reply = parse('```\n## S1 | DELETE\n## S2+S4 | BD\n- b\n- d\n## S9 | E\n- e\n```')!
  const { sections, headline } = applyNotesReply(first.sections, first.headline, reply, 2)
  expect(sections.map(({ title }) => title)).toEqual(['BD', 'C', 'E'])
  expect(sections[0]?.id).toBe(first.sections[1]?.id)
  expect(headline).toBe('Hi')
  expect(applyNotesReply(sections, headline, parse('no change.')!, 3).sections).toBe(sections)
})

test.each([
  [510, 90, [], 'ja'],
  [552, 48, [], null],
  [96, 24, [], null],
  [60, 540, [], 'ja'],
  [600, 0, ['en-US', 'ja'], 'ja'],
])('%i s of English and %i s of Japanese (detected %j) offer %s', (en, ja, detected, second) => {
  const line = (language: string, end: number) => ({ speaker_id: 0, text: 'x', start: 0, end, language })
  expect(secondaryLanguage(languageMix([line('en', en), line('ja', ja)], detected))).toBe(second)
})
