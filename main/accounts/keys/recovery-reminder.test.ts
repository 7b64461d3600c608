/*
 * Runs the recovery reminder through the real backend client against a faked fetch, with its state
 * in a fresh temporary folder for each test. The variables below stand for the outside world and
 * are read at the moment of each call, so a test may change them after `start`. A second `start`
 * in one test acts as a restart: the file in the folder stays, while the prompt and the accounts
 * already checked are forgotten.
 */
import { mkdtempSync, readFileSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import type { KeyMode, RecoveryPrompt } from '../../../bridge/e2ee.ts'
import { BackendError } from '../backend-client.ts'
import { createBackendClient } from '../hosted-tables.ts'
import { RecoveryReminderService } from './recovery-reminder.ts'

let folder: string
let userId: string
let mode: KeyMode | null
/** As the backend has it; an error stands for no answer. */
let confirmedAt: string | null | Error
let mark: () => Promise<void>
let marks: number
let newCodes: number

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tavrine-'))
  userId = 'ann'
  mode = 'e2ee'
  confirmedAt = null
  mark = async () => {}
  marks = newCodes = 0
})

/** The application after a start. */
function start() {
  // A call to a procedure is counted before `mark` runs, so one that hangs or fails counts too.
  // Any other request gets the keys row.
  const backend = async (url: unknown) => {
    if (String(url).includes('/rpc/')) {
      marks++
      await mark()
      return Response.json(null)
    }
    if (confirmedAt instanceof Error) throw confirmedAt
    return Response.json([{ rc_confirmed_at: confirmedAt }])
  }
  const service = { url: 'http://backend.test', publicKey: 'key', fetch: backend }
  const auth = {
    session: null,
    accessToken: async () => 'token',
    updatePassword: async () => {},
    tokenRefused: () => {},
  }
  const client = createBackendClient(service, auth)
  const reminder = new RecoveryReminderService({
    folder,
    callTimeoutMs: 20,
    client,
    keys: {
      currentUserId: () => userId,
      isUnlocked: () => true,
      currentMode: () => mode,
      regenerateRecoveryCode: async () => `code ${++newCodes}`,
    },
  })
  const shown: Array<RecoveryPrompt | null> = []
  reminder.onPrompt(prompt => shown.push(prompt))
  return { reminder, shown }
}
const state = () => JSON.parse(readFileSync(join(folder, 'rc-reminder-ann.json'), 'utf8'))

test('asked after a recording, put off once, then asked at each start until it is saved', async () => {
  const first = start()
  await first.reminder.onUnlocked('ann')
  expect(first.shown).toEqual([])
  // The second call returns at once because the first is still evaluating, so one prompt appears.
  await Promise.all([first.reminder.onRecordingSaved(), first.reminder.onRecordingSaved()])
  expect(first.shown).toEqual([{ canSkip: true, trigger: 'recording' }])
  expect([await first.reminder.skip(), await first.reminder.skip()]).toEqual([true, false])
  expect(state()).toEqual({ skips: 1, pendingMark: false })
  expect(statSync(join(folder, 'rc-reminder-ann.json')).mode & 0o777).toBe(0o600)

  const second = start()
  // Without a known mode the account is not noted as checked, so the next call still asks. With
  // `skips` at 1, the limit, that prompt can't be put off.
  mode = null
  await second.reminder.onUnlocked('ann')
  mode = 'e2ee'
  await second.reminder.onUnlocked('ann')
  await second.reminder.onUnlocked('ann')
  expect(second.shown).toEqual([{ canSkip: false, trigger: 'start' }])
  expect(await second.reminder.skip()).toBe(false)
  expect([await second.reminder.startSave(), newCodes]).toEqual(['started', 1])
  expect(second.reminder.getPending()).toBeNull()
  expect(await second.reminder.markSaved()).toBe(true)
  expect(state()).toEqual({ skips: 0, pendingMark: false })
})

test('a mark that got lost is sent again in place of a prompt; an old backend counts as told', async () => {
  const { reminder, shown } = start()
  // This promise never settles; only the limit of 20 ms ends the call, and the mark is kept as
  // pending.
  mark = () => new Promise(() => {})
  expect(await reminder.markSaved()).toBe(false)
  expect(state().pendingMark).toBe(true)
  mark = async () => {
    throw new BackendError('no such procedure', 'PGRST202')
  }
  // The pending mark is sent before the flag is read, and the evaluation ends there: two marks in
  // all and no prompt, though the code is still unconfirmed.
  await reminder.onRecordingSaved()
  expect([marks, shown, state().pendingMark]).toEqual([2, [], false])
})

// Each case changes one value of a setup that would otherwise prompt. A failed request reads as
// "unknown", which is not enough to ask.
test.each<[string, () => void]>([
  ['saved on another computer', () => (confirmedAt = '2026-01-01')],
  ['backend out of reach', () => (confirmedAt = new Error('offline'))],
  ['standard account', () => (mode = 'standard')],
])('nobody is asked: %s', async (_, goes) => {
  goes()
  const { reminder, shown } = start()
  await reminder.onRecordingSaved()
  expect(shown).toEqual([])
})

test('a prompt belongs to the account that it was raised for', async () => {
  const { reminder } = start()
  await reminder.onRecordingSaved()
  // Ann's prompt is still held but hidden from Ben, so it doesn't block his own, which starts from
  // no skips.
  userId = 'ben'
  expect(reminder.getPending()).toBeNull()
  await reminder.onRecordingSaved()
  expect(reminder.getPending()).toEqual({ canSkip: true, trigger: 'recording' })
})
