/*
 * Checks the parts of the minutes export that can run without a real backend: file names, retry
 * delays, requests refused before sending, the pool's scheduling and the archive's names and
 * report. Most pool tests replace the clock and the sleep, so waits of minutes pass at once and
 * start times can be compared exactly.
 */
import { expect, test, vi } from 'vitest'
import type { MinutesErrorCode, MinutesExportRequest } from '../../../common/minutes.ts'
import { backendWith } from '../../../tests/support/backend.ts'
import { notExportedReport, uniqueArchiveName } from './archive.ts'
import { type PoolOptions, runExportPool } from './export-pool.ts'
import { minutesFileName } from './file-name.ts'
import { type Attempt, parseRetryAfter, requestMinutes } from './request.ts'

/**
 * Half past midnight in local time: a day taken from UTC would be the one before in zones east of
 * it. The slash in the title has to come out as an underscore.
 */
const request = {
  format: 'pdf',
  lang: 'en',
  meeting: { title: 'A/B', date: new Date(2026, 2, 5, 0, 30).toISOString() },
} as MinutesExportRequest

// The rows go from no header to hostile or broken ones. '%E0' cannot be decoded, so that row falls
// back to `Content-Disposition`, whose value has to stop at the semicolon.
test.each([
  [{}, 'Minutes_20260305_A_B.pdf'],
  [{ 'X-Tavrine-Filename': '..%2F..%2F.bashrc' }, 'bashrc.pdf'],
  [{ 'X-Tavrine-Filename': 'C%3A%5Cx%5Ca%0Ab.PDF' }, 'a_b.PDF'],
  [
    { 'X-Tavrine-Filename': '%E0', 'Content-Disposition': "attachment; filename*=utf-8''%E8%AD%B0.pdf; a=b" },
    '議.pdf',
  ],
  [{ 'X-Tavrine-Filename': 'a/..' }, 'Minutes.pdf'],
])('the headers %j name the file %s', (headers, name) => {
  expect(minutesFileName(new Headers(headers), request)).toBe(name)
})

// The current time is passed as 0, so the date row comes out as its own 30,000 ms. The first two
// rows show the limits: 0.2 seconds is raised to 1000 ms and an hour is cut to 600,000.
test.each([
  ['0.2', 1000],
  ['3600', 600_000],
  [new Date(30_000).toUTCString(), 30_000],
  ['soon', null],
  [null, null],
])('Retry-After %s is %s ms', (value, ms) => {
  expect(parseRetryAfter(value, 0)).toBe(ms)
})

test('a meeting that is too long is not sent', async () => {
  const backend = backendWith('http://127.0.0.1:1')
  // Each of these characters takes three bytes in UTF-8, so the summary alone comes to 4.5 MB.
  const long = { ...request, meeting: { ...request.meeting, summary: 'あ'.repeat(1_500_000) } }
  const options = { signal: new AbortController().signal, isBulk: false }
  expect(await requestMinutes(backend, long, options)).toEqual({ ok: false, code: 'too_large' })
})

test('without a sign-in nothing is sent', async () => {
  const send = vi.fn<typeof fetch>()
  const options = { signal: new AbortController().signal, isBulk: false }
  const attempt = await requestMinutes(
    backendWith('', send, () => null),
    request,
    options,
  )
  expect(attempt).toEqual({ ok: false, code: 'sign_in_required' })
  expect(send).not.toHaveBeenCalled()
})

const ok = (name: string): Attempt => ({ ok: true, name, bytes: Buffer.alloc(1) })
/**
 * `more` is spread last so that a test can replace the signal, the clock or the sleep.
 */
const pool = (
  items: string[],
  attempt: PoolOptions<string>['attempt'],
  more: Partial<PoolOptions<string>> = {},
) => runExportPool({ items, attempt, signal: new AbortController().signal, onProgress: () => {}, ...more })

test.each<[MinutesErrorCode, number]>([
  ['too_large', 1],
  ['offline', 2],
  ['rate_limited', 9],
])('%s is tried %i times and costs only that meeting', async (code, times) => {
  // The sleep moves this clock forward by itself, so eight default waits of 20 seconds add up to
  // 160 simulated seconds.
  let now = 0
  const attempt = vi.fn(
    async (item: string): Promise<Attempt> => (item === 'b' ? { ok: false, code } : ok(item)),
  )
  const outcome = await pool(['a', 'b', 'c'], attempt, { now: () => now, sleep: async ms => (now += ms) })
  expect(outcome).toMatchObject({ files: [{ name: 'a' }, { name: 'c' }], failed: [{ item: 'b', code }] })
  // One call each for 'a' and 'c', and the rest for 'b'.
  expect(attempt).toHaveBeenCalledTimes(2 + times)
})

test('when one request is told to wait, the others wait too', async () => {
  let now = 0
  const startedAt: number[] = []
  // `push` returns the new length, so just the first call to start is told to wait.
  const attempt = async (item: string): Promise<Attempt> =>
    startedAt.push(now) === 1 ? { ok: false, code: 'rate_limited', retryAfterMs: 5000 } : ok(item)
  const sleep = (ms: number) => {
    // The target is fixed when the sleep begins, and the clock moves in a later turn. Workers that
    // sleep together therefore all wake at 5000; adding to the clock three times would give 15000.
    const until = now + ms
    return new Promise(resolve => setImmediate(resolve)).then(() => (now = until))
  }
  await pool([...'abcde'], attempt, { now: () => now, sleep })
  // Three start at once. The limited item is repeated at 5000, and 'd' and 'e', taken up by the
  // two free workers, are held until then too.
  expect(startedAt).toEqual([0, 0, 0, 5000, 5000, 5000])
})

test('a missing sign-in stops everything, and a cancel ends a wait', async () => {
  const signedOut = vi.fn(async (): Promise<Attempt> => ({ ok: false, code: 'sign_in_required' }))
  expect(await pool([...'abcde'], signedOut)).toEqual({ status: 'fatal', code: 'sign_in_required' })
  // Each of the three workers had started one item before the abort; the last two were not begun.
  expect(signedOut).toHaveBeenCalledTimes(3)
  const limited = async (): Promise<Attempt> => ({ ok: false, code: 'rate_limited', retryAfterMs: 600_000 })
  // Uses the real sleep: the wait would last ten minutes, and the signal ends it after 5 ms.
  expect(await pool(['a'], limited, { signal: AbortSignal.timeout(5) })).toEqual({ status: 'canceled' })
})

test('names in an archive differ by more than their case, and its report says what is missing', () => {
  const used = new Set<string>()
  expect(['a.pdf', 'A.pdf', 'a.pdf'].map(name => uniqueArchiveName(name, used))).toEqual([
    'a.pdf',
    'A (2).pdf',
    'a (3).pdf',
  ])
  // A blank title gets the placeholder for untitled meetings. 15:05 UTC is 00:05 on the next day
  // in Tokyo, and naming the zone keeps the result the same on every computer.
  const rows = [{ title: ' ', date: '2026-03-04T15:05:00Z', reason: 'no_transcript' as const }]
  expect(notExportedReport(rows, 'ja', 'Asia/Tokyo')).toBe(
    '\ufeff次の会議は書き出せませんでした。\n\n・無題の会議（2026/03/05 00:05）：文字起こしがありません\n',
  )
})
