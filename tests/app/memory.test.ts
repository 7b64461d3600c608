/*
 * Follows one account's memory from signed out to a changed vault. A saved meeting has to become
 * searchable, and a created item has to reach the page as an event and then show in the vault. The
 * steps build on each other within one test, so their order matters.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import { type App, launchApp } from '../support/launch.ts'

declare const pellwyn: Pellwyn

let app: App

beforeAll(async () => {
  app = await launchApp()
})
afterAll(() => app.discard())

test('the memory follows the account, indexes what is saved, and tells pages of changes', {
  timeout: 60_000,
}, async () => {
  const { page } = app
  // Has to come before the sign-up, as it checks the refusal given while nobody is signed in.
  expect(await page.evaluate(() => pellwyn.memory.status())).toMatchObject({
    success: false,
    error: 'signed-out',
  })
  await page.evaluate(async () => {
    // The address is the one place in this test where this name appears, and the vault is later
    // expected to hold 'Ada Lovelace' as the profile's name.
    await pellwyn.auth.signUp('ada.lovelace@example.com', 'a long password')
    const id = await pellwyn.files.generateMeetingId()
    const meeting_id = (id.success && id.data) || ''
    const facts = {
      meeting_id,
      title: 'Harbour',
      date: new Date().toISOString(),
      duration_seconds: 65,
      languages_detected: ['en'],
    }
    const line = {
      id: 'u1',
      speaker_id: 0,
      text: 'The lighthouse needs new paint.',
      start: 0,
      end: 2,
      is_final: true,
    }
    await pellwyn.files.saveMeeting(
      meeting_id,
      { ...facts, speakers: [{ id: 0, label: 'Me' }] },
      [line],
      new Uint8Array(9),
    )
  })
  // Saving does not wait for the index, so the search is repeated for up to 30 seconds, which fits
  // in the test's own 60.
  await expect
    .poll(() => page.evaluate(() => pellwyn.memory.search({ query: 'lighthouse paint' })), {
      timeout: 30_000,
    })
    .toMatchObject({ data: { status: 'found', passages: [{ meetingTitle: 'Harbour' }] } })

  const changed = await page.evaluate(() => {
    const item = {
      kind: 'fact',
      epistemic: 'fact',
      subjectName: 'Mika',
      statement: 'Paints lighthouses',
    } as const
    // Not awaited, so that the listener below is registered in the same turn rather than after the
    // change has been announced.
    void pellwyn.memory.createItem({ item })
    // Events that name no entity are passed over. The first that names one settles the promise,
    // and later ones have no effect on it.
    return new Promise(resolve =>
      pellwyn.memory.onChanged(event => event.entityIds.length > 0 && resolve(event)),
    )
  })
  // The id joins the kind and the name in lower case: 'Mika' becomes 'person:mika'.
  expect(changed).toMatchObject({ entityIds: ['person:mika'] })
  expect(await page.evaluate(() => pellwyn.vault.get())).toMatchObject({
    data: { profile: { name: 'Ada Lovelace' }, entities: { 'person:mika': { name: 'Mika' } } },
  })
  expect(await page.evaluate(() => pellwyn.memory.deleteItem('none'))).toMatchObject({
    success: false,
    error: 'item-not-found',
  })
})
