/*
 * Runs the store against real files in a temporary folder, and the identification against made-up
 * embeddings. Each test gets a fresh folder, store and account tracker, so nothing carries over.
 * Vectors along different axes stand for different sounds, which makes every similarity known
 * beforehand. Most expectations look at the voices a call returns; some read the folder itself,
 * where leftovers and file modes show.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { AccountTracker } from '../../basics/account-scope.ts'
import { identifyVoiceprints } from './identify.ts'
import { VoiceprintStore } from './voiceprint-store.ts'

/**
 * Two different axes have similarity 0 and count as different sounds; the same axis twice has 1
 * and counts as a duplicate.
 */
const axis = (n: number) => Array.from({ length: 8 }, (_, k) => Number(k === n))
let folder: string
let store: VoiceprintStore
let account: AccountTracker
/**
 * Signing in somebody else makes the scope returned earlier stale, which the test of the late
 * enrolment relies on.
 */
const signIn = (userId: string) => {
  account.set({ userId, email: null })
  return account.current()
}
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tavrine-voices-'))
  store = new VoiceprintStore(folder)
  account = new AccountTracker()
})
afterEach(() => rmSync(folder, { recursive: true }))

test('a voice keeps its six newest different samples, also when they come at once', async () => {
  const ada = signIn('ada')
  // Eight enrolments start together. The second 6 is a duplicate, and of the seven different
  // samples the oldest, 0, falls out. Without the lock, they would overwrite one another.
  await Promise.all([0, 1, 2, 3, 4, 5, 6, 6].map(n => store.enroll(ada, ' Kenji ', [axis(n)])))
  const file = join(folder, 'tavrine-voiceprints-ada.json')
  expect(JSON.parse(readFileSync(file, 'utf8')).voices).toMatchObject([
    { name: 'Kenji', vectors: [6, 5, 4, 3, 2, 1].map(axis) },
  ])
  expect(statSync(file).mode & 0o777).toBe(0o600)
})

test('voices of one person become one, and a forgotten one leaves no copy', async () => {
  const ada = signIn('ada')
  await store.enroll(ada, 'Ken', [axis(0)])
  await store.enroll(ada, 'Kenji', [axis(1)])
  // Both voices get the same person here and are merged. The later voice's vectors go in front,
  // hence axis 1 before axis 0.
  const bound = await store.bindEntities(ada, () => ({ entityId: 'person:kenji', displayName: 'Kenji Sato' }))
  expect(bound).toMatchObject([{ displayName: 'Kenji Sato', vectors: [axis(1), axis(0)] }])
  await store.remove(ada, 'Kenji Sato')
  // Every file in the folder is read, so a backup or temporary copy left behind would fail this
  // too.
  expect(readdirSync(folder).map(name => JSON.parse(readFileSync(join(folder, name), 'utf8')))).toEqual([
    { voices: [] },
  ])
})

test('two people of one name have a voice each, also after one was renamed', async () => {
  const ada = signIn('ada')
  const voices = async () =>
    (await store.bindEntities(ada, () => null)).map(({ entityId, vectors }) => [entityId, ...vectors])
  await store.enroll(ada, 'Anna', [axis(0)], 'person:anna')
  // The name alone would find the first Anna; since both have an entity id and the ids differ, a
  // second voice is made.
  await store.enroll(ada, 'Anna', [axis(1)], 'person:anna-2')
  expect(await voices()).toEqual([
    ['person:anna', axis(0)],
    ['person:anna-2', axis(1)],
  ])
  await store.remove(ada, 'person:anna-2')
  await store.bindEntities(ada, () => ({ entityId: 'person:anna', displayName: 'Anna Berg' }))
  // The linked voice now goes by 'Anna Berg' only, so this makes a new, unlinked 'Anna', and the
  // removal below takes that one alone.
  await store.enroll(ada, 'Anna', [axis(2)])
  await store.remove(ada, 'Anna')
  expect(await voices()).toEqual([['person:anna', axis(0)]])
})

test.each([
  [
    'named by mistake',
    [
      ['Otto', 0],
      ['Ines', 0],
    ],
    [['Ines', 0]],
  ],
  [
    'swapped',
    [
      ['Ines', 1],
      ['Otto', 0],
      ['Ines', 0],
      ['Otto', 1],
    ],
    [
      ['Ines', 0],
      ['Otto', 1],
    ],
  ],
] as const)('a voice that was %s and corrected is only theirs whose it is', async (_, named, kept) => {
  const ada = signIn('ada')
  // In the swapped case Ines gains sound 0, which empties Otto's voice and removes it. Otto then
  // returns with sound 1, which leaves Ines with 0 alone.
  for (const [name, n] of named) await store.enroll(ada, name, [axis(n)])
  const voices = await store.bindEntities(ada, () => null)
  expect(voices.map(({ name, vectors }) => [name, ...vectors]).sort()).toEqual(
    kept.map(([name, n]) => [name, axis(n)]),
  )
})

test('the first account takes the shared file; the next sees none of it, nor a late enrolment', async () => {
  writeFileSync(
    join(folder, 'tavrine-voiceprints.json'),
    JSON.stringify({ voices: [{ displayName: 'Old', vectors: [] }, null] }),
  )
  const ada = signIn('ada')
  expect(await store.bindEntities(ada, () => null)).toMatchObject([{ name: 'Old' }])
  const bob = signIn('bob')
  // Bob has signed in since, so Ada's old scope is refused before anything is written.
  await expect(store.enroll(ada, 'Late', [axis(0)])).rejects.toThrow('account-changed')
  expect(await store.bindEntities(bob, () => null)).toEqual([])
})

test('a damaged file is set aside, not overwritten', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  writeFileSync(join(folder, 'tavrine-voiceprints-ada.json'), '{"voices": [')
  await store.enroll(signIn('ada'), 'Kenji', [axis(0)])
  const kept = readdirSync(folder).find(name => name.includes('.corrupt-'))
  expect(readFileSync(join(folder, kept!), 'utf8')).toBe('{"voices": [')
})

test('each voice goes to its closest unnamed speaker, and there is only one user', () => {
  // A vector of length 1 whose similarity to axis `n` is exactly the given one: 0.6 puts 0.6 on
  // that axis and 0.8 on axis 7. So `n` itself must not be 7.
  const like = (n: number, similarity: number) =>
    axis(n).map((value, k) => (k === 7 ? Math.sqrt(1 - similarity ** 2) : value * similarity))
  const voices = [
    { name: 'Ada', entityId: 'person:self', vectors: [axis(0)] },
    { name: 'Kenji', vectors: [axis(1)] },
  ]
  const { speakers, matches, belowThreshold } = identifyVoiceprints(
    [
      { id: 0, label: 'Me', embedding: like(0, 0.6) },
      { id: 1, label: 'Speaker 2', embedding: like(0, 0.9) },
      { id: 2, label: 'Maya', embedding: like(1, 1) },
      { id: 3, label: 'Speaker 4', embedding: like(1, 0.49) },
    ],
    voices,
  )
  // Speaker 1 wins Ada with 0.9 against 0.6, and as Ada is the user, the other 'Me' gets a default
  // label. Maya keeps her name despite a perfect match with Kenji, and 0.49 is too little for the
  // last speaker.
  expect(speakers.map(({ label }) => label)).toEqual(['Speaker 1', 'Ada', 'Maya', 'Speaker 4'])
  expect(matches).toMatchObject([{ speakerId: 1, entityId: 'person:self' }])
  expect(belowThreshold.map(({ speakerId, name }) => speakerId + name)).toEqual(['0Ada', '2Kenji', '3Kenji'])
})
