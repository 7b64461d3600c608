/*
 * Exercises usage reporting against real temporary folders and a backend stub whose handler
 * records requests and chooses the status. The cases range from single validators to the whole
 * subsystem, and several repeat a start on the same folder to see what the files carry over.
 */
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { backendWith } from '../../tests/support/backend.ts'
import { AccountTracker } from '../basics/account-scope.ts'
import { AnalyticsClient } from './analytics-client.ts'
import { classifyAuthError } from './classify-auth-error.ts'
import { recoverDownloadId } from './download-id.ts'
import { EventQueue } from './event-queue.ts'
import { InstallTracker } from './install-tracker.ts'
import { dictationUsageEvent, type UsageEvent, validateUsageEvent } from './usage-events.ts'
import { createUsageSubsystem } from './usage-subsystem.ts'

const at = '2026-03-01T09:30:00.000Z'
/**
 * A new folder for each call, so markers and records of one test cannot reach another.
 */
const folder = () => mkdtempSync(join(tmpdir(), 'usage-'))
/**
 * The word count doubles as a label by which the queue test tells events apart.
 */
const dictated = (words: number) => ({ event: 'dictation_completed', at, props: { words } })

test('a dictation is reported without its text, and values out of range are dropped', () => {
  // Each field probes one rule: the latency lies just above its limit and must vanish, the seconds
  // are rounded to 12.346, and the text may show only as a language.
  const record = {
    outcome: 'savedToNotes',
    text: '秘密の plan',
    words: 2,
    speechSec: 12.34567,
    latencyMs: 600_000.2,
    stages: { llmMs: 0.5 },
  }
  // The category "ai" is not on the list and must come out as "other".
  const options = { category: 'ai', at: new Date(at) }
  expect(dictationUsageEvent(record, options)?.props).toEqual({
    llmMs: 1,
    words: 2,
    speechSec: 12.346,
    language: 'mixed',
    outcome: 'fallback',
    appCategory: 'other',
  })
  expect(dictationUsageEvent({ outcome: 'empty' }, options)).toMatchObject({
    event: 'dictation_failed',
    props: { reason: 'empty' },
  })
  expect(dictationUsageEvent({ outcome: 'cancelled' }, options)).toBeNull()
  // In order: a name inherited from Object, a time with an offset, and a month that does not
  // exist.
  for (const wrong of [
    { event: 'constructor' },
    { at: '2026-03-01T09:30:00+01:00' },
    { at: '2026-13-01T09:30:00Z' },
  ]) {
    // Each case overrides one field of a valid event, so only that field can cause the refusal.
    expect(validateUsageEvent({ ...dictated(1), ...wrong })).toBeNull()
  }
})

test('only events that were sent leave the queue, also when it overflows during a send', async () => {
  const file = join(folder(), 'events.json')
  // The unknown entry is dropped on loading, which leaves the queue exactly full at 500.
  writeFileSync(
    file,
    JSON.stringify([{ event: 'unknown' }, ...Array.from({ length: 500 }, (_, i) => dictated(i))]),
  )
  const batches: UsageEvent[][] = []
  const queue = new EventQueue(file, async batch => {
    batches.push(batch)
    // Adding to a full queue in the middle of a send pushes out the oldest event, which belongs to
    // the batch under way.
    queue.add(dictated(1000))
    return batches.length === 1
  })
  await queue.flush()
  // The first batch holds 0 to 99 while the addition pushes out 0. Removing the rest of the batch
  // leaves 401, starting at 100; cutting off a fixed 100 would have lost event 100.
  expect(batches.map(batch => batch[0]?.props.words)).toEqual([0, 100])
  // The second send adds one more event and is refused, so 402 remain.
  expect(JSON.parse(readFileSync(file, 'utf8'))).toHaveLength(402)
})

test('a once marker is written only for an accepted report, and for its own account', async () => {
  const tracker = new AccountTracker()
  const sent: Array<string | null> = []
  const client = new AnalyticsClient({
    enabled: true,
    userData: folder(),
    account: tracker.current,
    backend: backendWith('', async () => {
      // Only the very first request is refused; later ones succeed.
      const isFirst = sent.push(tracker.current().userId) === 1
      return new Response(null, { status: isFirst ? 500 : 200 })
    }),
    deviceContext: () => ({}) as never,
  })
  tracker.set({ userId: 'anna', email: null })
  // The first call is refused, the second is accepted and writes the marker, and the other two
  // find it and send nothing.
  for (let i = 0; i < 4; i++) client.track('First Sign-In', { once: 'account' })
  // Shares the lock of the calls before it, so its arrival as the third request shows that they
  // are through.
  client.track('Last', { once: 'account' })
  await expect.poll(() => sent).toHaveLength(3)
  tracker.set({ userId: 'ben', email: null })
  // The same marker is sent again because this user has a separate file.
  client.track('First Sign-In', { once: 'account' })
  await expect.poll(() => sent).toEqual(['anna', 'anna', 'anna', 'ben'])
})

test('a first sign-in that was refused is reported at the next start, and then no more', async () => {
  // A data folder set in the environment would switch the metrics off, and nothing would be
  // counted.
  vi.stubEnv('PELLWYN_USERDATA_DIR', '')
  onTestFinished(() => void vi.unstubAllEnvs())
  // Shared by all three starts, since the marker file has to outlive each of them.
  const folders = { userData: folder(), documents: '', downloads: folder(), logs: '' }
  const anna = { userId: 'anna', email: null }
  // Plays one run of the application with a new tracker and subsystem, and counts the first
  // sign-in reports it sends.
  async function start(wasSignedIn: boolean, status: number): Promise<number> {
    const sent: string[] = []
    const tracker = new AccountTracker()
    const receive = async (_: unknown, request?: RequestInit) => {
      sent.push(JSON.parse(String(request?.body)).metric)
      return new Response(null, { status })
    }
    const usage = createUsageSubsystem({
      folders,
      device: { backendDeviceId: () => 'device', deviceContext: () => ({}) } as never,
      account: tracker.current,
      backend: backendWith('', receive, () => tracker.current().userId),
    })
    tracker.follow(scope => usage.followAccount?.(scope))
    tracker.set(wasSignedIn ? anna : { userId: null, email: null })
    usage.startDeferred?.()
    tracker.set(anna)
    // Tracking returns no promise, so the test gives the requests time to finish.
    await setTimeout(50)
    return sent.filter(metric => metric === 'First Sign-In').length
  }
  // The refused report leaves no marker, the second start is accepted and writes it, and the third
  // finds it.
  expect(await start(false, 500)).toBe(1)
  expect(await start(true, 200)).toBe(1)
  expect(await start(true, 200)).toBe(0)
})

test.each([
  [
    'a new installation',
    false,
    [
      'App First Launch',
      'Sign-In Screen Shown',
      'Sign-In Started',
      'Sign-In Attempt Failed',
      'Sign-In Completed',
    ],
  ],
  ['an older installation', true, []],
])('the funnel of %s ends with the first sign-in', async (_, isOld, expected) => {
  const userData = folder()
  // This file alone makes the installation count as an older one.
  if (isOld) writeFileSync(join(userData, 'device-id.json'), '{}')
  // One folder serves as both user data and downloads.
  const installer = join(userData, 'Tavrine-1.3.72-x64-setup (2).exe')
  writeFileSync(installer, '')
  // Where the file system has no streams, this creates an ordinary file, and the installer pattern
  // skips it because the name does not end in ".exe".
  writeFileSync(
    `${installer}:Zone.Identifier`,
    'ZoneId=3\r\nHostUrl=https://a.example/x?dl=dl_0123456789abcdef\r\n',
  )
  const sent: Array<{ metric: string }> = []
  // Both launches use the same folder. The second goes through every stage again and must add
  // nothing, as the first closed the funnel.
  for (const launch of [1, 2]) {
    const tracker = new InstallTracker({
      enabled: true,
      isTestRun: false,
      userData,
      device: { backendDeviceId: () => `device ${launch}`, deviceContext: () => ({}) as never },
      backend: backendWith('', async (_, request) => {
        sent.push(JSON.parse(String(request?.body)))
        return new Response()
      }),
      recoverDownloadId: () => recoverDownloadId(userData, 'win32'),
    })
    tracker.bootstrap()
    await tracker.onLaunch(false)
    tracker.signInScreenShown()
    // The repeated call must not produce a second report.
    tracker.signInScreenShown()
    tracker.signInStarted('password')
    tracker.signInFailed('password', 'Invalid login credentials for anna')
    await tracker.signInCompleted()
  }
  expect(sent.map(({ metric }) => metric)).toEqual(expected)
  // Entry 3 is the failed attempt: it carries the id recovered at launch, and a code instead of
  // the error text.
  if (!isOld)
    expect(sent[3]).toMatchObject({
      properties: { code: 'invalid_credentials', download_id: 'dl_0123456789abcdef', id_source: 'zone' },
    })
})

// The first text fits two rules, so it also checks their order.
test.each([
  ['handoff expired', 'handoff_expired'],
  ['Password should be at least 6 characters.', 'weak_password'],
  ['fetch failed', 'network'],
  ['', 'unknown'],
])('"%s" is reported as %s', (text, code) => expect(classifyAuthError(text)).toBe(code))
