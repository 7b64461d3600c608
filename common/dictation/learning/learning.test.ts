/*
 * Checks which edits to a dictated text count as misheard words, and how the terms that result are
 * ranked and packed as recognition hints. The sentence tests pass a whole text before and after
 * the edit, since the learner works on the difference of the two. The tally and packing tests call
 * their functions directly with small lists.
 */
import { expect, test } from 'vitest'
import { CorrectionTally, learnCorrections } from './learn-corrections.ts'
import { packTerms, rankSttTerms } from './term-ranking.ts'

// Two heard words for one are learned but not at once, while 'vernal' sounds like 'Varnel' and is.
// The last three teach nothing: a capital at a sentence start, a bare number, and a text that was
// rewritten.
test.each([
  [
    'Ask far null about the plan',
    'Ask Varnel about the plan',
    [{ from: 'far null', to: 'Varnel', immediate: false }],
  ],
  [
    'Ask vernal about the plan',
    'Ask Varnel about the plan',
    [{ from: 'vernal', to: 'Varnel', immediate: true }],
  ],
  ['明日は大坂城に行きます', '明日は大阪城に行きます', [{ from: '大坂城', to: '大阪城', immediate: false }]],
  ['Done. we go home now', 'Done. We go home now', []],
  ['We need five of them today', 'We need 5 of them today', []],
  ['Ask vernal', 'Something else entirely', []],
])('"%s" edited to "%s"', (inserted, edited, expected) =>
  expect(learnCorrections(inserted, edited)).toEqual(expected),
)

// At once needs one word for one, equal consonants and a capital in the new word, so 'sale' has to
// wait. A capitalised original must also match in its vowels: 'Tom' and 'Tim' don't, 'Sara' and
// 'Sarah' do.
test.each([
  ['Catherine', 'Katherine', true],
  ['Stephen', 'Steven', true],
  ['jason', 'JSON', true],
  ['cooper netties', 'Kubernetes', false],
  ['sail', 'sale', false],
  ['Marta', 'Martin', false],
  ['Sara', 'Sarah', true],
  ['Tom', 'Tim', false],
  ['Maria', 'Mary', false],
])('"%s" corrected to "%s" is learned at once: %s', (from, to, immediate) =>
  expect(learnCorrections(`The old street sells ${from} soon`, `The old street sells ${to} soon`)).toEqual([
    { from, to, immediate },
  ]),
)

// Rejected either as everyday or calendar words, or because the two sound too different.
test.each([
  ['Monday', 'Tuesday'],
  ['Monday', 'Sunday'],
  ['Osaka', 'Kyoto'],
  ['Mary', 'Tom'],
  ['we', 'I'],
  ['is', 'was'],
])('"%s" changed to "%s" is a change of mind', (from, to) =>
  expect(learnCorrections(`The old street sells ${from} soon`, `The old street sells ${to} soon`)).toEqual(
    [],
  ),
)

test('an unclear correction is learned the second time, and only once', () => {
  // The heard form is compared without case, so all three calls count as the same correction.
  const tally = new CorrectionTally()
  expect(
    ['there', 'There', 'there'].map(from => tally.take([{ from, to: 'their', immediate: false }]).length),
  ).toEqual([0, 1, 0])
})

test('terms in the field come first, then starred ones, then those used in this kind of application', () => {
  const pool = [
    { term: 'Often', uses: 9 },
    { term: 'Here', appUses: { chat: 1 } },
    { term: 'Star', starred: true },
    { term: 'Art' },
    { term: 'Varnel', from: ['vernal'] },
  ]
  // 'Varnel' ranks first through its heard form 'vernal', which the field contains with a capital.
  // 'Art' doesn't count as found inside 'Start'.
  expect(rankSttTerms(pool, { field: 'Start with Vernal', category: 'chat' })).toEqual([
    'Varnel',
    'Star',
    'Here',
    'Often',
    'Art',
  ])
})

test('a term that is too long leaves room for a shorter one', () => {
  // 'Tavrine' costs 3, the 80 letters cost 21 and are skipped, the full-width spelling is a
  // duplicate, and '田中' costs 3: 6 of 10 are spent.
  expect(packTerms({ starred: ['Tavrine', 'x'.repeat(80), 'ＴＡＶＲＩＮＥ', '田中'] }, 10)).toEqual([
    'Tavrine',
    '田中',
  ])
})
