/*
 * Tests the memory store together with the client calls, events and intents around it. The bridge
 * is replaced by a stubbed global holding just the members a test needs, and time is faked so that
 * waits and expiry can be stepped through. Tests share module state, which is why each starts
 * under a new account.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { MeetingBriefing } from '../../common/memory/live.ts'
import type { ResearchStatus, ResearchTask } from '../../common/memory/research.ts'
import { setAccountId } from '../bridge/account.ts'
import { isMemoryUnavailable, MemoryApi } from './client/api.ts'
import { markChatOpen, rememberResearchOrigin, researchOriginOf } from './client/research-origins.ts'
import { clearVaultIntent, onVaultIntent, sendVaultIntent } from './client/vault-intent.ts'
import { wireMemoryEvents } from './memory-events.ts'
import { useMemoryStore } from './memory-store.ts'
import { waitForDispatch } from './research-tasks.ts'

/**
 * The getter itself, not a snapshot: each store() reads the current state, so assertions see what
 * earlier lines changed.
 */
const store = useMemoryStore.getState
const task = (status: ResearchStatus, id = 't') =>
  ({ id, status, origin: 'live_chat', originMeetingId: 'm' }) as ResearchTask

beforeEach(() => {
  vi.useFakeTimers()
  // A change of account empties the store's tasks and pending question, as a test below shows, so
  // a fresh id keeps one test's data out of the next.
  setAccountId(crypto.randomUUID())
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test.each([
  ['no member', undefined, 'not-ready'],
  ['no handler', () => Promise.reject(new Error("No handler registered for 'memory:hub'")), 'not-ready'],
  ['an empty message', () => Promise.reject(new Error('')), 'not-ready'],
  ['a malformed reply', async () => ({ success: 1 }), 'not-ready'],
  ['another failure', () => Promise.reject(new Error('gone')), 'gone'],
])('a request with %s fails without throwing', async (_, hub, error) => {
  vi.stubGlobal('pellwyn', { memory: { hub } })
  const result = await MemoryApi.hub()
  expect(result).toEqual({ success: false, error })
  expect(isMemoryUnavailable(result)).toBe(error === 'not-ready')
  // The stub has no onChanged, yet subscribing must still return a function that can be called.
  MemoryApi.onChanged(() => {})()
})

test.each<[string, ResearchStatus, () => unknown, string | null]>([
  ['nothing shows it', 'done', () => {}, 't'],
  ['it was interrupted', 'interrupted', () => {}, 't'],
  ['it was cancelled', 'cancelled', () => {}, null],
  ['the drawer shows it', 'done', () => store().openDrawer('t'), null],
  ['the drawer shows another', 'done', () => store().openDrawer('u'), 't'],
  ['its chat is open', 'done', () => markChatOpen({ kind: 'meeting', meetingId: 'm' }), null],
])('the toast of a task that ends while %s', (_, status, prepare, toast) => {
  // The task is first stored as running, so that the second call is a change from running to
  // ended, with the screen state prepared in between.
  store().upsertTask(task('writing'))
  const release = prepare()
  store().upsertTask(task(status))
  expect(store().finishedToastId).toBe(toast)
  // Marking a chat as open returns a function that closes it again; without this call the open
  // chat would carry over into later tests.
  if (typeof release === 'function') release()
})

test('nothing of one account reaches the next, not even a late response', async () => {
  // Holds the reply back until the account has changed, so that the task 'late' arrives for an
  // account that is no longer current.
  const list = Promise.withResolvers()
  vi.stubGlobal('pellwyn', { research: { list: () => list.promise } })
  store().upsertTask(task('done'))
  store().setPendingAsk({ question: 'secret', forceResearch: false })
  const loading = store().loadResearch()
  setAccountId('another')
  list.resolve({ success: true, data: [task('done', 'late')] })
  await loading
  expect([store().tasks, store().pendingAsk]).toEqual([{}, null])
})

test('briefings and origins are bounded', () => {
  for (const meetingId of 'ABCDB') store().setLiveBundle({ meetingId } as MeetingBriefing)
  // Three are kept. D pushes out A, and setting B again moves it to the end instead of adding a
  // fourth, which gives C, D, B.
  expect(Object.keys(store().liveBundles)).toEqual(['C', 'D', 'B'])

  // Stores 201 origins, one more than are kept. The oldest, t0, is forgotten and falls back to the
  // meeting named in the task, while t1 still answers 'home'.
  for (let i = 0; i <= 200; i++) rememberResearchOrigin(`t${i}`, { kind: 'home', convId: 'c' })
  expect(['t0', 't1'].map(id => researchOriginOf(task('done', id))?.kind)).toEqual(['meeting', 'home'])
})

test('a chat waits for its research task, but not for ever', async () => {
  const waiting = [waitForDispatch('r'), waitForDispatch('other')]
  store().recordDispatch({ requestId: 'r', task: task('queued') })
  vi.advanceTimersByTime(1500)
  // The first wait is met by the dispatch, 'other' gives up with null within the 1500 ms, and the
  // last, begun after the dispatch, still finds its task.
  expect(await Promise.all([...waiting, waitForDispatch('r')])).toEqual(['t', null, 't'])
})

test('the screens load once for all changes that come meanwhile', async () => {
  const changed: Array<() => void> = []
  vi.stubGlobal('pellwyn', { memory: { onChanged: (listener: () => void) => changed.push(listener) } })
  wireMemoryEvents()
  const before = store().changeTick
  for (let i = 0; i < 50; i++) changed[0]?.()
  // The first of the 50 calls starts a load and raises the tick at once; the other 49 merely mark
  // it as outdated.
  expect(store().changeTick).toBe(before + 1)
  await vi.advanceTimersByTimeAsync(0)
  // Once the first load ends, a single further load covers those 49, and a change after that
  // starts a new one immediately.
  expect(store().changeTick).toBe(before + 2)
  changed[0]?.()
  expect(store().changeTick).toBe(before + 3)
})

test('an intent waits five minutes for the vault page', () => {
  vi.stubGlobal('window', new EventTarget())
  const older = sendVaultIntent({ type: 'add' })
  const newer = sendVaultIntent({ type: 'graph' })
  // Clearing by the older id must leave the newer intent in place.
  clearVaultIntent(older.id)
  const received = vi.fn()
  // Listens at 299 seconds and again at 301, either side of the five minutes. Each listener is
  // removed at once, so it can only get an intent that was already waiting, and the newer one
  // arrives exactly once.
  for (const ms of [299_000, 2000]) {
    vi.advanceTimersByTime(ms)
    onVaultIntent(received)()
  }
  expect(received.mock.calls).toEqual([[newer]])
})
