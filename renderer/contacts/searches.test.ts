/*
 * Runs the same name and typed text through six searches of the app and expects each to find the
 * person. This keeps their text matching alike, so a spelling that works in one place works in the
 * others.
 */
import { expect, test } from 'vitest'
import { applyVaultOps } from '../../common/identity/apply-vault-op.ts'
import { emptyVaultStore } from '../../common/identity/vault-store.ts'
import { mentionCandidates, mentionPeople } from '../ask/composer/mentions.ts'
import { searchMeetings } from '../home/meeting-filters.ts'
import { createPersonOption } from '../palette/create-person.ts'
import { rankPaletteItems } from '../palette/ranking.ts'
import { directoryPeople, matchPeople } from '../speakers/speaker-directory.ts'
import { contactFilter } from './contact-list.ts'
import { buildVaultGraph } from './model/build-graph.ts'
import { graphNodeList } from './model/subgraphs.ts'

// The rows cover accents, full-width letters, a curly apostrophe, hiragana for katakana with an
// honorific, a missing space, and half-width kana with a space for the middle dot.
test.each([
  ['Jürgen Müller', 'jurgen muller'],
  ['Søren Bergström', 'ＢＥＲＧＳＴＲＯＭ'],
  ['Sean O’Brien', "o'brien"],
  ['マリナ', 'まりなさん'],
  ['田中 太郎', '田中太郎'],
  ['マイケル・チャン', 'ﾏｲｹﾙ ﾁｬﾝ'],
])('every search finds %s as "%s"', (name, typed) => {
  // Zoe is the second name in the store: where a whole list is compared, an extra hit would fail
  // the test.
  const store = applyVaultOps(
    emptyVaultStore(),
    [{ op: 'addRelationship', from: name, to: 'Zoe', type: 'knows' }],
    {
      now: '',
      source: '',
    },
  )
  const people = mentionPeople(store)
  const meeting = { id: 'm', title: 'm', date: '', participants: [name], languages_detected: [] } as never
  expect({
    contacts: contactFilter(store)(typed)[0]?.name,
    graph: graphNodeList(buildVaultGraph(store, [], {}), typed).map(({ label }) => label),
    palette: rankPaletteItems(people, typed).map(({ item }) => item.label),
    mentions: mentionCandidates(people, typed)[0]?.name,
    speakers: matchPeople(directoryPeople(store, []), typed).map(speaker => speaker.name),
    meetings: searchMeetings([meeting], typed).length,
  }).toEqual({
    contacts: name,
    graph: [name],
    palette: [name],
    mentions: name,
    speakers: [name],
    meetings: 1,
  })
  // A name that is already known must not be offered as a new person.
  expect(createPersonOption(name, people)).toBeNull()
})
