/*
 * Checks that renaming a contact carries over to linked speakers and to the texts about their
 * meetings, and to nobody else. world builds a fresh vault and meeting library in temporary
 * storage, with a contact Jonas Berger. A test then saves meetings, renames a contact through the
 * vault and runs a RenamedSpeakers, mostly by calling follow by hand. The later tests cover
 * interrupted work, which a new instance has to pick up from the note on disk.
 */
import { mkdtemp, rename } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { openLibrary } from '../../../tests/support/library.ts'
import { openTestVault } from '../../../tests/support/vault.ts'
import { RenamedSpeakers } from './renamed-speakers.ts'

/**
 * The id the vault gives the contact that world creates; speakers are linked through it.
 */
const JONAS = 'person:jonas-berger'

async function world() {
  const { vault, userData, account } = openTestVault()
  const { recordings, saveFolder } = openLibrary(await mkdtemp(join(tmpdir(), 'tavrine-')), 'ada')
  await vault.applyEdit([{ op: 'upsertEntity', kind: 'person', name: 'Jonas Berger' }])
  // A speaker's id is its position in the list, and the single utterance belongs to speaker 0. A
  // label without an entityId makes an unlinked speaker.
  const save = (id: string, ...speakers: Array<[label: string, entityId?: string]>) =>
    recordings.saveMeeting(
      id,
      {
        ...{ meeting_id: id, title: id, date: '2026-03-01T09:30:00.000Z', duration_seconds: 5 },
        languages_detected: ['en'],
        speakers: speakers.map(([label, entityId], i) => ({ id: i, label, entityId })),
      },
      [{ speaker_id: 0, text: 'Hello.', start: 0, end: 5 }],
    )
  const onUpdated = vi.fn()
  // Each call makes a new instance, as a new start of the application would. What it knows of
  // earlier renamings comes from the file under userData.
  const start = () => new RenamedSpeakers({ userData, vault, library: recordings, onUpdated })
  const labels = async (id: string) =>
    (await recordings.getMeetingData(id))?.metadata.speakers.map(({ label }) => label)
  return { vault, account, recordings, saveFolder, save, start, labels, onUpdated }
}

test('linked speakers who have the former name get the new one, and the former one again', async () => {
  const { vault, recordings, save, start, labels, onUpdated } = await world()
  // The second speaker is linked to the same contact but labelled differently, so that label has
  // to stay.
  await save('m1', ['Jonas Berger', JONAS], ['Jonas', JONAS])
  // Neither speaker may change: the first is linked to nobody, the second to another person.
  await save('m2', ['Jonas Berger'], ['Jonas Berger', 'person:another'])
  // Holds the name once in full, once as the beginning of a longer surname and once as a bare
  // first name; the full one alone may be replaced.
  const written = (name: string) => `${name} sends it to Jonas Bergerson; Jonas pays.`
  const text = async () => {
    const meeting = await recordings.getMeetingData('m1')
    return [meeting?.summary, meeting?.notes?.sections[0]?.bullets[0]?.text]
  }
  await recordings.updateSummary('m1', written('Jonas Berger'))
  const bullet = { id: 'b', kind: 'point', text: written('Jonas Berger') }
  await recordings.saveNotes('m1', { version: 1, sections: [{ title: '', bullets: [bullet] }] } as never)
  const renamed = start()
  // Keeps the promise of the work begun in the listener, so that the loop can wait for it before
  // checking.
  let done = Promise.resolve()
  vault.onRenamed((...news) => {
    done = renamed.follow(...news)
  })
  // The second round renames back, so the former name is then "Jonas Berger-Klein".
  for (const name of ['Jonas Berger-Klein', 'Jonas Berger']) {
    await vault.applyEdit([{ op: 'renameEntity', entity: JONAS, name }])
    await done
    expect(await labels('m1')).toEqual([name, 'Jonas'])
    expect(await text()).toEqual([written(name), written(name)])
    expect(await labels('m2')).toEqual(['Jonas Berger', 'Jonas Berger'])
    // m2 is missing here because none of its speakers was changed.
    expect(onUpdated).toHaveBeenLastCalledWith(['m1'])
  }
})

test.each([
  ['Jonas Berger', 'Jonas Bergmann', ['Jonas Berger-Klein', 'Jonas Berger GmbH', 'Karl-Jonas Berger']],
  ['Пётр Иванов', 'Пётр Сидоров', ['Пётр Иванович']],
  ['田中太郎', '田中次郎', ['田中', '田中太郎丸']],
  ['김 철수', '김 영수', ['김철수']],
])('%s becomes %s in texts, and nobody else does', async (from, to, others) => {
  const { vault, account, recordings, save, start, labels } = await world()
  // Contacts whose names contain a tested name, such as 田中太郎丸 around 田中太郎; the replacer gets all
  // contacts and must leave these names whole.
  const { entities } = await vault.applyEdit([
    { op: 'upsertEntity', kind: 'person', name: from },
    { op: 'upsertEntity', kind: 'org', name: 'Jonas Berger GmbH' },
    { op: 'upsertEntity', kind: 'person', name: '田中太郎丸' },
  ])
  // Looked up by name, since the id differs from row to row.
  const { id } = Object.values(entities).find(({ name }) => name === from)!
  await save('m1', [from, id])
  // A namesake linked to someone else makes the text ambiguous, so the label may change but the
  // summary may not.
  await save('two', [from, id], [from, 'person:another'])
  // Puts the name next to bold marks, a Japanese honorific, brackets and a full stop, where word
  // boundaries differ between scripts.
  const written = (name: string) => `**${name}**、${name}さん, (${name}): ${others.join(', ')}; ${name}.`
  for (const meeting of ['m1', 'two']) await recordings.updateSummary(meeting, written(from))
  await vault.applyEdit([{ op: 'renameEntity', entity: id, name: to }])
  // No listener is registered here, so the test reports the renaming itself.
  await start().follow([{ id, from, at: '' }], account.current())
  expect((await recordings.getMeetingData('m1'))?.summary).toBe(written(to))
  // which of the two it speaks of nobody knows
  expect((await recordings.getMeetingData('two'))?.summary).toBe(written(from))
  expect(await labels('two')).toEqual([to, from])
})

test('a namesake by mistake leaves the texts as they are', async () => {
  const { vault, account, recordings, save, start, labels } = await world()
  // A second contact already has the name that Jonas gets below. Replacing it in the text would
  // give "Anna Schmidt calls Anna Schmidt.", and the way back would then turn the real Anna into
  // Jonas as well.
  await vault.applyEdit([{ op: 'upsertEntity', kind: 'person', name: 'Anna Schmidt' }])
  await save('m1', ['Jonas Berger', JONAS])
  const written = 'Jonas Berger calls Anna Schmidt.'
  await recordings.updateSummary('m1', written)
  for (const [from, name] of [
    ['Jonas Berger', 'Anna Schmidt'],
    ['Anna Schmidt', 'Jonas Berger'],
  ] as const) {
    await vault.applyEdit([{ op: 'renameEntity', entity: JONAS, name }])
    await start().follow([{ id: JONAS, from, at: '' }], account.current())
    expect(await labels('m1')).toEqual([name])
    expect((await recordings.getMeetingData('m1'))?.summary).toBe(written)
  }
})

test('what the end of the application or a fault cut off goes on at the next start', async () => {
  const { vault, account, recordings, save, start, labels } = await world()
  vi.spyOn(console, 'warn').mockReturnValue()
  await save('m1', ['Jonas Berger', JONAS])
  await save('m2', ['Jonas Berger', JONAS])
  for (const id of ['m1', 'm2']) await recordings.updateSummary(id, 'With Jonas Berger.')
  // Fails the first label update and lets later ones through, so one meeting is left over while
  // the other succeeds.
  vi.spyOn(recordings, 'updateSpeakerLabel').mockRejectedValueOnce(new Error('The disk is away.'))
  const store = await vault.applyEdit([{ op: 'renameEntity', entity: JONAS, name: 'Jonas Bergmann' }])
  expect(store.entities[JONAS]?.name).toBe('Jonas Bergmann')
  // Resolves in spite of the failed update, which is caught inside and keeps the renaming noted.
  await start().follow([{ id: JONAS, from: 'Jonas Berger', at: '' }], account.current())
  // Sorted, because the test doesn't depend on which meeting comes first and meets the error.
  const names = async () => [await labels('m1'), await labels('m2')].flat().sort()
  expect(await names()).toEqual(['Jonas Berger', 'Jonas Bergmann'])
  // A fresh instance finds the renaming in the file. The meeting already done no longer has a
  // speaker with the former name, so it is passed over.
  await start().finish()
  expect(await names()).toEqual(['Jonas Bergmann', 'Jonas Bergmann'])
  // In the meeting that failed, the texts are handled before the label, so the second attempt goes
  // over a summary that already has the new name and must leave it intact.
  for (const id of ['m1', 'm2'])
    expect((await recordings.getMeetingData(id))?.summary).toBe('With Jonas Bergmann.')
  // from now on it is the user's
  await recordings.updateSpeakerLabel('m1', 0, 'Jonas Berger', JONAS)
  // The note was removed once everything succeeded; if it were still there, this run would undo
  // the label just set.
  await start().finish()
  expect(await labels('m1')).toEqual(['Jonas Berger'])
})

test('a meeting whose disk is away gets the new name at a later start', async () => {
  const { vault, account, saveFolder, save, start, labels } = await world()
  await save('m1', ['Jonas Berger', JONAS])
  await vault.applyEdit([{ op: 'renameEntity', entity: JONAS, name: 'Jonas Bergmann' }])
  // Moving the folder away stands for a disconnected disk: the metadata can't be read, but the
  // meeting must not count as deleted.
  await rename(saveFolder, `${saveFolder}-away`)
  // Changes no label and raises no error, but has to keep the note for the run after the folder is
  // back.
  await start().follow([{ id: JONAS, from: 'Jonas Berger', at: '' }], account.current())
  await rename(`${saveFolder}-away`, saveFolder)
  await start().finish()
  expect(await labels('m1')).toEqual(['Jonas Bergmann'])
})
