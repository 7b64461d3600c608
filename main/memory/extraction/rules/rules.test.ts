/*
 * Tables of short sentences and names pin down the language rules: whether a job is past or
 * present, whether something was delivered, and which names are plausible for a person,
 * organization or project.
 */
import { expect, test } from 'vitest'
import { classifyEmploymentTense } from './employment-tense.ts'
import { isPlausibleEntityName } from './plausible-names.ts'
import { mentionsDelivery, replaceSelfWord } from './statements.ts'

test.each([
  ['I used to be at Mizuho and now I run Harbor Labs', 'Harbor Labs', 'present'],
  ['I used to be at Mizuho and now I run Harbor Labs', 'Mizuho', 'past'],
  ['Formerly a lawyer, currently at Acme', null, 'present'],
  ['I’ve worked at Acme since 2019', 'Acme', 'present'],
  ['She worked at Acme', 'Acme', 'past'],
  ['アクメで3年くらい働きました', 'アクメ', 'past'],
  ['Acme, you know', 'Acme', 'unknown'],
])('"%s" about %s is %s', (quote, name, tense) => {
  // Tense is judged for the name asked about, so one sentence is present for Harbor Labs and past
  // for Mizuho.
  expect(classifyEmploymentTense([quote], name)).toBe(tense)
})

test.each([
  ['I sent it yesterday', true],
  ['Thanks for the slides', true],
  ['資料を送りました', true],
  ['I will send it over tomorrow', false],
  ['It is not sent yet', false],
  ["I haven't received it", false],
])('"%s" tells of a delivery: %s', (line, delivered) => {
  // The word "sent" is not enough, since "not sent yet" must give false.
  expect(mentionsDelivery([line])).toBe(delivered)
})

test.each([
  ['Bank of Kyoto', 'org', true],
  ['The Big Firm', 'org', false],
  ['Some other firm', 'org', false],
  ['ACME', 'org', true],
  ['ACME', 'project', false],
  ['Zoë O’Neil', 'person', true],
  ['ana Silva', 'person', false],
  ['Okay Well', 'person', false],
  ['Harbor Capital', 'person', false],
  ['田中', 'person', true],
  ['田中商事', 'person', false],
  ['クライアント', 'org', false],
] as const)('%s as %s is plausible: %s', (name, kind, plausible) => {
  // Plausibility depends on the kind: ACME passes as an org but not as a project.
  expect(isPlausibleEntityName(name, kind)).toBe(plausible)
})

test('"self" in a statement becomes the name', () => {
  // `$&` in the name must survive literally, although String.replace would expand it in a
  // replacement string. "self-service" and the final lowercase "self" stay.
  expect(replaceSelfWord("self's plan for self-service pleased Self and self", 'A$&a')).toBe(
    "A$&a's plan for self-service pleased A$&a and self",
  )
})
