/*
 * Exercises share links across several devices that talk to one test backend, from publishing
 * through import, refresh and removal. Each test starts from annAndBen, where Ann owns the meeting
 * m1 and Ben, on another account, opens her links. Ann's second device, the laptop, gets her
 * meetings through syncMeetings, so the order of the sync calls decides what each device knows
 * when it acts. Results are read from the importer, from the shares table and from the requests
 * the router recorded, while entries in router.faults delay or fail chosen requests.
 */
import { randomBytes, randomUUID } from 'node:crypto'
import { expect, test, vi } from 'vitest'
import { fetchShare } from '../../main/sharing/import/fetch-share.ts'
import { ShareImporter } from '../../main/sharing/import/share-importer.ts'
import { LinkUpdates } from '../../main/sharing/links/link-updates.ts'
import { PendingRevocations } from '../../main/sharing/links/revocations.ts'
import { ShareApi } from '../../main/sharing/links/share-api.ts'
import { ShareService } from '../../main/sharing/links/share-service.ts'
import { shareKeyFromUrl } from '../../main/sharing/links/share-url.ts'
import { backendWith } from '../support/backend.ts'
import type { Device } from './device.ts'
import { backendWithDevices } from './devices.ts'

function sharingOn(device: Device) {
  const { account, hosts, userData, sync } = device
  const api = new ShareApi(
    hosts.webBase,
    backendWith(hosts.webBase, undefined, () => account.current().userId),
  )
  // Puts the function account.current where the device had its account object, so the services ask
  // for the account when they need it and a later account.set reaches them.
  const deps = { ...device, api, account: account.current }
  const askModel = vi.fn(async (_prompt: string) => '')
  const summaries = { generateSummary: async () => '' }
  const onUpdated = vi.fn()
  // In a replacement string, $& stands for the matched text. Put in as a plain replacement for
  // "Me", this name would come out as "Ann Me Berg".
  const shares = new ShareService({ ...deps, ownerDisplayName: async () => 'Ann $& Berg', onUpdated })
  return {
    ...device,
    api,
    askModel,
    onUpdated,
    shares,
    // A function rather than an instance: each call gives a LinkUpdates with no memory of earlier
    // attempts, as after a restart of the app.
    updates: () => new LinkUpdates({ ...deps, shares }),
    revocations: new PendingRevocations(userData, api, account.current),
    importer: new ShareImporter({
      ...deps,
      askModel,
      summaries,
      queuePush: id => sync.queuePush(id),
      onUpdated: () => {},
    }),
  }
}

async function annAndBen() {
  const backend = await backendWithDevices()
  const [ann, ben] = [
    sharingOn(backend.device('ann')),
    sharingOn(backend.device('ben', { userId: 'user-ben' })),
  ]
  await ann.saveMeeting('m1', 'Budget', Buffer.concat([Buffer.from('ID3'), randomBytes(4000)]))
  // Holds "Me" as a word, "me" in lower case and "Me" at the start of "Meeting". An import may put
  // the sharer's name in place of the first alone.
  await ann.recordings.updateSummary('m1', 'Me and me in a Meeting')
  /** As a backend from before the encryption, or a hostile one, would serve it. */
  const plant = (envelope: unknown) => {
    // Writes the row directly, past the client's encryption. The bare id that comes back is enough
    // for importFromUrl, which takes it in place of a full link.
    const id = randomUUID()
    backend.database
      .prepare(`INSERT INTO shares VALUES (?, 'user-ann', ?, NULL)`)
      .run(id, JSON.stringify(envelope))
    return id
  }
  return { ...backend, ann, ben, plant }
}

test("a link becomes one meeting under the sharer's name, also when it is imported twice at once", async () => {
  const { ann, ben } = await annAndBen()
  const { url } = await ann.shares.prepareShare('m1')
  expect((await ann.shares.createShare('m1')).url).toBe(url)
  const announced: unknown[] = []
  // Runs before the new meeting is stored, so findMeeting still gives null here. A single entry in
  // the list also shows that the second import announced nothing.
  ben.recordings.beforeNewMeeting(async id => {
    announced.push([id, await ben.recordings.findMeeting(id)])
  })
  // The same id and key under a foreign host must still lead to the same meeting, because the
  // import reads the share through the device's own backend.
  const foreign = url.replace(ann.hosts.webBase, 'https://elsewhere.example')
  const [one, two] = await Promise.all([ben.importer.importFromUrl(foreign), ben.importer.importFromUrl(url)])
  expect(two).toMatchObject({ meetingId: one.meetingId, alreadyImported: true })
  expect(announced).toEqual([[one.meetingId, null]])
  expect(await ben.recordings.getMeetingData(one.meetingId)).toMatchObject({
    summary: 'Ann $& Berg and me in a Meeting',
    metadata: { speakers: [{ label: 'Ann $& Berg' }, { label: 'Budget speaker' }] },
  })
  // One contact for each of the two speakers; a second import that ran in full could have added
  // more.
  expect(Object.keys((await ben.vault.getStore()).entities)).toHaveLength(2)
})

test('a link that was removed opens nothing, also after another device publishes the meeting again', async () => {
  const { ann, ben, device } = await annAndBen()
  const expiresAt = '2099-01-01T00:00:00.000Z'
  const { url } = await ann.shares.createShare('m1', { expiresAt })
  await ann.syncMeetings()
  const laptop = sharingOn(device('laptop'))
  await laptop.syncMeetings()
  // Removing a link also hands back a fresh one that is prepared but not published, so neither the
  // old nor the new one may open.
  const prepared = await laptop.shares.removeShare('m1')
  const refused = (link: string) => expect(ben.importer.importFromUrl(link)).rejects.toThrow('not found')
  for (const link of [url, prepared.url]) await refused(link)
  // Ann has not synced since the laptop removed the link, so her device still holds the dead one.
  // Publishing has to give a new link, with the expiry carried over, instead of reviving the old.
  const again = await ann.shares.createShare('m1')
  expect(again.expires_at).toBe(expiresAt)
  await refused(url)
  await ben.importer.importFromUrl(again.url)
})

test('a link can be removed on a device that had prepared another one before it heard of it', async () => {
  const { ann, ben, device } = await annAndBen()
  await ann.syncMeetings()
  const laptop = sharingOn(device('laptop'))
  await laptop.syncMeetings()
  const { url } = await ann.shares.createShare('m1')
  await laptop.shares.prepareShare('m1')
  // The laptop first sends its prepared link, Ann then syncs hers against it, and the laptop's
  // second turn brings it the outcome. With fewer turns it could still hold only its own
  // unpublished link.
  for (const { syncMeetings } of [laptop, ann, laptop]) await syncMeetings()
  expect(await laptop.shares.isPublished('m1')).toBe(true)
  await laptop.shares.removeShare('m1')
  await expect(ben.importer.importFromUrl(url)).rejects.toThrow('not found')
})

test('a link can be removed while its recording is still on its way', async () => {
  const { ann, database, router } = await annAndBen()
  router.faults.push({ path: '/api/share/upload', delayMs: 60_000 })
  const publishing = ann.shares.createShare('m1', { includeAudio: true })
  // The call shows that the link is already recorded while the upload hangs. Removing it earlier
  // might find nothing to remove.
  await vi.waitFor(() => expect(ann.onUpdated).toHaveBeenCalledWith('m1'))
  await ann.shares.removeShare('m1')
  await publishing
  expect(database.prepare('SELECT id FROM shares').all()).toEqual([])
})

test('a link that another device removes while its recording is on its way stays removed', async () => {
  const { ann, device, database, router } = await annAndBen()
  // Published without the recording first, so that the laptop can learn of the link by syncing
  // before the slow upload starts.
  await ann.shares.createShare('m1')
  await ann.syncMeetings()
  const laptop = sharingOn(device('laptop'))
  await laptop.syncMeetings()
  router.faults.push({ path: '/blob-api/mpu', delayMs: 500 })
  const publishing = ann.shares.createShare('m1', { includeAudio: true })
  const isUploading = () =>
    router.requests.some(({ path }) => path.startsWith('/blob-api/mpu?pathname=shares'))
  // The removal must fall inside the upload. Ann's device hears nothing of it, so the end of her
  // publishing must not write the row again.
  await vi.waitFor(() => expect(isUploading()).toBe(true))
  await laptop.shares.removeShare('m1')
  await publishing
  expect(database.prepare('SELECT id FROM shares').all()).toEqual([])
})

test('a password takes a new key, and publishing again keeps password, expiry and the uploaded recording', async () => {
  const { ann, router } = await annAndBen()
  const expiresAt = '2099-01-01T00:00:00.000Z'
  const open = await ann.shares.createShare('m1', { includeAudio: true, expiresAt })
  const locked = await ann.shares.createShare('m1', { includeAudio: true, password: 'secret' })
  // The id stays, but the link loses its #k= part, since whoever opens it now needs the password.
  // The new key also means a new upload of the recording, hence the other audio_url.
  expect([locked.url, locked.share_key === open.share_key, locked.audio_url === open.audio_url]).toEqual([
    open.url.split('#')[0],
    false,
    false,
  ])
  // Empties the log so that only the next publish is counted: one GET and one POST, with no upload
  // among them.
  router.requests.length = 0
  expect(await ann.shares.createShare('m1', { includeAudio: true })).toEqual({
    ...locked,
    shared_at: expect.any(String),
    expires_at: expiresAt,
  })
  expect(router.requests.map(({ method }) => method)).toEqual(['GET', 'POST'])
  // Leaving the password out keeps it, while an empty string lifts it. The key stays the same and
  // returns to the link.
  expect((await ann.shares.createShare('m1', { password: '' })).url).toContain(`#k=${locked.share_key}`)
})

test('bad links say what is wrong and leave nothing behind', async () => {
  const { ann, ben, plant } = await annAndBen()
  const { url } = await ann.shares.createShare('m1')
  const refuses = (link: string, words: string) =>
    expect(ben.importer.importFromUrl(link)).rejects.toThrow(words)
  await refuses('hello', 'does not look like')
  await refuses(randomUUID(), 'not found')
  // Cutting two characters leaves a key that is too short, which counts as no key. The next case
  // has a key of the right length, 32 bytes, that is simply the wrong one.
  await refuses(url.slice(0, -2), 'missing its key')
  await refuses(url.replace(/#k=.*/, `#k=${randomBytes(32).toString('base64url')}`), 'does not match')
  await refuses(plant({ utterances: 'none', speakers: [] }), 'malformed')
  // The fields have the right shape, so the size of the title alone must get this refused.
  await refuses(plant({ utterances: [], speakers: [], title: 'x'.repeat(17_000_000) }), 'malformed')
  await ann.shares.createShare('m1', { password: 'secret' })
  // The old link still carries the earlier key, yet the message must name the password and not a
  // key that does not match.
  await refuses(url, 'password protected')
  // The password is kept from the publish before, so this also checks that expiry is reported
  // ahead of it.
  await ann.shares.createShare('m1', { expiresAt: '2001-01-01T00:00:00.000Z' })
  await refuses(url, 'expired')
  expect(await ben.titles()).toEqual([])
})

test('an odd payload is tidied, media elsewhere is dropped, and the model settles a name that two people have', async () => {
  const { ben, plant } = await annAndBen()
  const entity = (id: string) => ({
    id,
    kind: 'person' as const,
    name: 'Kim',
    aliases: [],
    attributes: {},
    notes: '',
    meetingIds: [],
    createdAt: '',
    updatedAt: '',
  })
  // Two contacts with the same name leave the label "Kim" ambiguous. The model's answer below
  // picks the second.
  await ben.editContacts(
    ...['person:kim', 'person:kim-2'].map(id => ({ op: 'syncPutEntity' as const, entity: entity(id) })),
  )
  ben.askModel.mockResolvedValue('{"entityId":"person:kim-2"}')
  // Broken entries go and broken fields get defaults: the speakers null and the one labelled 7 are
  // not counted, the utterance 7 is dropped, the title {} becomes "Imported Meeting" and the start
  // "soon" becomes 0. The zero-width character vanishes from "Hi", and the run of 30,000 full
  // stops is cut to 200.
  const id = plant({
    ...{ title: {}, date: '9999-01-01', audio_url: 'https://elsewhere.example/a.mp3' },
    speakers: [null, { id: 1, label: 'Kim' }, { id: 2, label: 7 }],
    utterances: [7, { speaker_id: 1, text: `H\u200bi${'。'.repeat(30_000)}`, start: 'soon' }],
  })
  const { meetingId, attribution } = await ben.importer.importFromUrl(id)
  expect(attribution).toEqual({ self: 0, linked: 1, created: 0, ambiguousResolved: 1 })
  const meeting = await ben.recordings.getMeetingData(meetingId)
  expect(meeting).toMatchObject({
    metadata: { title: 'Imported Meeting', imported_from_share: id },
    utterances: [{ start: 0, text: `Hi${'。'.repeat(200)}` }],
  })
  // A date in the year 9999 must not put the meeting in the future.
  expect(Date.parse(meeting?.metadata.date ?? '')).toBeLessThanOrEqual(Date.now())
  expect(meeting?.metadata.audio_url).toBeUndefined()
  const { entities } = await ben.vault.getStore()
  expect([entities['person:kim']?.meetingIds, entities['person:kim-2']?.meetingIds]).toEqual([
    [],
    [meetingId],
  ])
})

test('only links from before the encryption count as old, not the keyless copy of a good one', async () => {
  const { ann, device, plant, database } = await annAndBen()
  const good = await ann.shares.createShare('m1')
  await ann.saveMeeting('m2', 'Old')
  // Gives m2 a link whose stored envelope is unencrypted, while the laptop holds the link of m1
  // without its key. A missing key alone must therefore not mark a link as old, or both would be
  // revoked.
  await ann.recordings.saveShareInfo('m2', { share_id: plant({ utterances: [], speakers: [] }), url: 'old' })
  await ann.syncMeetings()
  const laptop = sharingOn(device('laptop'))
  await laptop.syncMeetings()
  expect(await laptop.shares.revokeOldShares()).toEqual({ revoked: 1, failed: 0 })
  expect(database.prepare('SELECT id FROM shares').all()).toEqual([{ id: good.share_id }])
})

test('a link whose meeting was deleted offline is revoked with the next pull', async () => {
  const { ann, database } = await annAndBen()
  const { share_id } = await ann.shares.createShare('m1')
  await ann.revocations.enqueueRevocation(share_id, 'user-ann')
  // The drain is not awaited by the pull, so the test has to poll the table afterwards.
  ann.sync.onPulled(() => void ann.revocations.drainPendingRevocations('user-ann'))
  await ann.syncMeetings()
  await vi.waitFor(() => expect(database.prepare('SELECT id FROM shares').all()).toEqual([]))
})

test('a revocation waits for its own account', async () => {
  const { ann, router } = await annAndBen()
  const { share_id } = await ann.shares.createShare('m1')
  await ann.revocations.enqueueRevocation(share_id, 'user-ann')
  // Left running on purpose: the account changes before the drain can finish, and nothing may be
  // sent in Ben's name.
  const drain = ann.revocations.drainPendingRevocations('user-ann')
  ann.account.set({ userId: 'user-ben', email: null })
  await drain
  ann.account.set({ userId: 'user-ann', email: null })
  // The second round must find the queue empty, so the log holds one DELETE in all.
  for (let i = 0; i < 2; i++) await ann.revocations.drainPendingRevocations('user-ann')
  expect(
    router.requests.filter(({ method }) => method === 'DELETE').map(({ headers }) => headers.authorization),
  ).toEqual(['Bearer user-ann'])
})

test('a refresh keeps the recording, and publishes no link that was only prepared or has been locked elsewhere', async () => {
  const { ann, device, database, router } = await annAndBen()
  const envelope = () => database.prepare('SELECT envelope FROM shares').get()?.envelope
  await ann.shares.prepareShare('m1')
  await ann.shares.refreshShare('m1')
  expect(envelope()).toBeUndefined()

  const { audio_url } = await ann.shares.createShare('m1', { includeAudio: true })
  const first = envelope()
  // With nothing changed, the stored envelope must stay the same string; the new title below
  // changes it but keeps the audio_url.
  await ann.shares.refreshShare('m1')
  expect(envelope()).toBe(first)
  await ann.recordings.updateMeetingTitle('m1', 'New')
  await ann.shares.refreshShare('m1')
  expect([envelope() === first, (await ann.shares.getShare('m1'))?.audio_url]).toEqual([false, audio_url])

  await ann.syncMeetings()
  const laptop = sharingOn(device('laptop'))
  await laptop.syncMeetings()
  // Syncing tells the laptop of the link but not its key, so it cannot publish under that link as
  // Ann's device does.
  expect((await laptop.shares.prepareShare('m1')).share_key).toBeUndefined()
  const before = envelope()
  // a backend in trouble tells nothing about the link
  router.faults.push({ path: '/api/share/:id', status: 503, times: 1 })
  await expect(laptop.shares.createShare('m1')).rejects.toThrow('503')
  // The fault was used up by the call before, so this one reaches the backend and finds a link it
  // has no key for. Only replace: true lets the laptop take it over.
  await expect(laptop.shares.createShare('m1', { password: 'secret' })).rejects.toMatchObject({
    code: 'other_link',
  })
  expect(envelope()).toBe(before)
  await laptop.shares.createShare('m1', { password: 'secret', replace: true })
  const locked = envelope()
  // Ann's key is now out of date. An explicit publish fails with other_link, whereas a refresh
  // leaves the locked envelope alone without throwing.
  await expect(ann.shares.createShare('m1')).rejects.toMatchObject({ code: 'other_link' })
  await ann.shares.refreshShare('m1')
  expect(envelope()).toBe(locked)
})

test('a link follows its meeting, also after a change that came before the last end or from elsewhere', async () => {
  const { ann, device, router } = await annAndBen()
  vi.spyOn(console, 'warn').mockReturnValue()
  const { url, share_id } = await ann.shares.createShare('m1')
  const published = () => fetchShare(ann.api, share_id, shareKeyFromUrl(url))
  const updates = ann.updates()
  await ann.recordings.updateMeetingTitle('m1', 'New')
  updates.meetingChanged('m1')
  // Publishes the change reported just before instead of leaving it pending.
  await updates.finish()
  expect((await published()).title).toBe('New')

  await ann.syncMeetings()
  await ann.recordings.updateMeetingTitle('m1', 'Newest')
  await ann.syncMeetings()
  await ann.shares.refreshShare('m1')
  router.requests.length = 0
  await ann.syncMeetings()
  // the devices know the link already
  expect(router.requests.filter(({ method }) => method === 'POST')).toEqual([])
  const laptop = sharingOn(device('laptop'))
  await laptop.syncMeetings()
  expect([await laptop.shares.isPublished('m1'), await ann.shares.isPublished('m1')]).toEqual([true, true])
  const seen = { speaker_id: 1, text: 'We spoke of Budget.', start: 0, end: 2 }
  await laptop.recordings.correctTranscript('m1', { seen, correction: { text: 'We spoke.' } })
  await laptop.syncMeetings()
  await ann.syncMeetings()
  // The correction came by sync, so no meetingChanged call announced it to this instance; catchUp
  // has to find it by itself.
  const restarted = ann.updates()
  router.faults.push({ path: '/api/share', status: 503, times: 1 })
  await restarted.catchUp()
  expect((await published()).utterances).toMatchObject([{ text: 'We spoke of Budget.' }])
  // The fault is spent, but an instance that has just failed does not try again at once. A new
  // one, as after a restart, does.
  await restarted.catchUp()
  // not at once again
  expect((await published()).utterances).toMatchObject([{ text: 'We spoke of Budget.' }])
  await ann.updates().catchUp()
  expect((await published()).utterances).toMatchObject([{ text: 'We spoke.' }])

  await laptop.shares.removeShare('m1')
  await ann.recordings.updateMeetingTitle('m1', 'Newer')
  // The new title gives Ann's device a reason to publish, but the laptop has removed the link, so
  // catching up must drop it and not bring it back.
  await ann.updates().catchUp()
  await expect(published()).rejects.toThrow('not found')
  expect([await laptop.shares.isPublished('m1'), await ann.shares.isPublished('m1')]).toEqual([false, false])
})

test('a link from before the company turned them off follows its meeting, and no other comes or comes back', async () => {
  const { ann, withoutLinks } = await annAndBen()
  const { url, share_id } = await ann.shares.createShare('m1')
  await ann.saveMeeting('m2', 'New')
  await ann.saveMeeting('m3', 'Expired')
  await ann.shares.createShare('m3', { expiresAt: '2001-01-01T00:00:00.000Z' })
  withoutLinks.add('user-ann')
  const seen = { speaker_id: 1, text: 'We spoke of Budget.', start: 0, end: 2 }
  await ann.recordings.correctTranscript('m1', { seen, correction: { text: 'We spoke.' } })
  // Refreshing a link that is already out stays allowed after the switch, so the correction still
  // reaches its readers.
  await ann.shares.refreshShare('m1')
  const published = await fetchShare(ann.api, share_id, shareKeyFromUrl(url))
  expect(published.utterances).toMatchObject([{ text: 'We spoke.' }])
  // Three ways to get more than the existing link gives: a longer life for m1, a first link for
  // m2, and an expired link for m3 revived by clearing its expiry.
  const others = [
    ['m1', { expiresAt: '2099-01-01T00:00:00.000Z' }],
    ['m2'],
    ['m3', { expiresAt: null }],
  ] as const
  for (const [id, options] of others)
    await expect(ann.shares.createShare(id, options)).rejects.toThrow('turned off public share links')
})

test('a link is revoked although the device that deletes its meeting never heard of it', async () => {
  const { ann, device } = await annAndBen()
  await ann.syncMeetings()
  const laptop = sharingOn(device('laptop'))
  await laptop.syncMeetings()
  const { share_id } = await ann.shares.createShare('m1')
  await ann.syncMeetings()
  // The laptop prepares a link of its own for the same meeting, so two compete for m1 and the
  // published one must not be lost when the meeting goes.
  await laptop.shares.prepareShare('m1')
  await laptop.sync.pushOnce('m1')
  await ann.syncMeetings()
  await laptop.deleteMeeting('m1')
  await ann.syncMeetings()
  expect(ann.events).toContainEqual(['revoked', share_id])
})
