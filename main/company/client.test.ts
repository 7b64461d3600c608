/*
 * Checks the company client as a whole against a backend that notes each request and answers as
 * the test tells it. The tests sign in, call an operation and compare its result with what was
 * sent, pushed or opened. They cover the codes of failures, the trimming of arguments, the reading
 * and caching of the identity, and the export of the audit log. The last ones call the plain
 * functions that turn meetings and summaries into text, with no backend at all.
 */
import { existsSync, readFileSync } from 'node:fs'
import { afterEach, expect, test, vi } from 'vitest'
import { readMeeting } from '../../common/company/meetings.ts'
import { backendWith } from '../../tests/support/backend.ts'
import { MEETING, MEMBER, passTime, refused, testBackend } from '../../tests/support/company-client.ts'
import { LlmReplyError } from '../ai/llm-gateway.ts'
import { companyMeetingTranscript } from './meeting-chat.ts'
import { summaryFollowUps, summaryGist } from './summary-gist.ts'

afterEach(() => vi.useRealTimers())

type Client = ReturnType<ReturnType<typeof testBackend>['signIn']>

// An unknown code becomes "unavailable" but keeps its status, and 429 is understood even with a
// body that isn't JSON. In the detail a category that isn't text reads as null, and "private"
// comes out as "participants".
test.each([
  [refused(401, 'owner_only'), { error: 'owner_only', status: 401 }],
  [refused(500, 'strange'), { error: 'unavailable', status: 500 }],
  [new Response('<html>', { status: 429 }), { error: 'rate_limited', status: 429 }],
  [
    refused(403, 'restricted', { category: 5, max_visibility: 'private' }),
    { error: 'restricted', status: 403, detail: { category: null, maxVisibility: 'participants' } },
  ],
])('a refusal becomes its code (%#)', async (response, failure) => {
  expect(
    await testBackend(() => response)
      .signIn()
      .teams(),
  ).toEqual({ ok: false, ...failure })
})

test('no backend, no sign-in and no connection each have their code', async () => {
  const lost = () => Promise.reject(new Error('lost'))
  const backends = [
    testBackend(undefined, { webBase: '' }),
    testBackend(undefined, { backend: backendWith('', undefined, () => null) }),
    testBackend(lost),
  ]
  expect(await Promise.all(backends.map(backend => backend.signIn().teams()))).toMatchObject([
    { error: 'unavailable' },
    { error: 'sign_in_required' },
    { error: 'network' },
  ])
})

// Beside each call stands the one request it may cause, or undefined where it has to fail unsent.
// The limit 2000.7 is held at 500 and the blank search is dropped; of the ids 0, -1, 2.5 and "7"
// only 7 is left; a team is not sent along with the visibility "company".
test.each<[(client: Client) => unknown, string | undefined]>([
  [client => client.meetings({ limit: 2000.7, q: ' ', team: 'a&b' }), 'GET /meetings?team=a%26b&limit=500'],
  [client => client.audit(0.5), 'GET /audit?limit=60'],
  [client => client.auditPage({ limit: 0, before: 17.9 }), 'GET /audit?before=17&limit=1'],
  [
    client => client.invite(' a@b.c ', 'owner'),
    'POST /members/invite {"email":"a@b.c","role":"member","lang":"en"}',
  ],
  [client => client.markNotificationsRead([0, -1, 2.5, '7' as never]), 'POST /notifications {"ids":[7]}'],
  [
    client => client.setAccess(['a', '', 'b'], null, []),
    'POST /access {"userIds":["a","b"],"level":null,"extraTeamIds":[]}',
  ],
  [
    client => client.setVisibility(MEETING, 'company', MEETING),
    `PUT /meetings/${MEETING}/visibility {"visibility":"company","teamId":null}`,
  ],
  [client => client.revokeInvite('../x?y'), 'DELETE /members/invites/..%2Fx%3Fy'],
  [client => client.revokeInvite('..'), undefined],
  [client => client.decideEmergency('.', 'approve'), undefined],
  [client => client.contact('../members'), undefined],
  [client => client.meeting('org-chart'), undefined],
  [client => client.setAccess([''], 'own', []), undefined],
  [client => client.setCategory(MEETING, 'HR'), undefined],
])('arguments are cut to size and never change the path (%#)', async (call, request) => {
  const backend = testBackend()
  expect(await call(backend.signIn())).toMatchObject({ ok: request !== undefined })
  // With nothing sent the first entry is undefined, so this line also proves that a refused
  // argument caused no request.
  expect(backend.sent[0]).toBe(request)
})

test('the identity is read once, and again when forced', async () => {
  const backend = testBackend()
  const client = backend.signIn()
  // Three calls at once make two requests: the unforced ones share theirs. The call after them is
  // answered from what was read.
  await Promise.all([client.me(false), client.me(false), client.me(true)])
  await client.me(false)
  expect(backend.sent.filter(request => request === 'GET /me')).toHaveLength(2)
})

test('an identity that could not be read is asked for again until it comes', async () => {
  // Only `setTimeout` is faked, which is what the new attempt waits on.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const backend = testBackend(() => refused(503))
  await backend.signIn().identity.announce()
  // From here on the backend gives its usual answers, so the attempt within the next 5 s succeeds.
  // The failed one was pushed too, as an account without a company.
  backend.answer = () => undefined
  await vi.advanceTimersByTimeAsync(5000)
  await vi.waitFor(() => expect(backend.pushed).toMatchObject([{ enterprise: false }, { enterprise: true }]))
})

test('a refusal for lack of a role reads the identity again, and reports it only when it changed', async () => {
  // The backend answers with this very object, so the change of its role below shows in the next
  // reading of the identity.
  const owner = { ...MEMBER, role: 'owner' }
  const backend = testBackend(request => (request === 'GET /me' ? owner : refused(403, 'admin_only')))
  const client = backend.signIn()
  await client.identity.announce()
  // Refused while the role is still the same: the identity is read a second time, but nothing is
  // pushed for it, as the two entries at the end show.
  await client.members()
  await vi.waitFor(() => expect(backend.sent.filter(request => request === 'GET /me')).toHaveLength(2))
  owner.role = 'member'
  await client.members()
  await vi.waitFor(() => expect(backend.pushed).toMatchObject([{ role: 'owner' }, { role: 'member' }]))
})

test('an answer for an account that is gone is neither pushed nor given', async () => {
  // `client` is declared on the next line, which works because this runs only at the first
  // request. The account is thus gone before its answer arrives.
  const backend = testBackend(() => client.signOut())
  const client: Client = backend.signIn()
  await client.identity.announce()
  expect([backend.pushed, await client.me(false)]).toEqual([[], { enterprise: false }])
})

test('deals and opened meetings are cached for a while', async () => {
  const backend = testBackend()
  const client = backend.signIn()
  const askBoth = async () => [
    await client.accounts(),
    await client.meetingChatStart('m', MEETING, 'Why?', []),
  ]
  // The steps add up to 0, 4, 6 and 16 minutes. At 4 both come from the cache, at 6 only the deals
  // are asked for again, at 16 both are. `slice(5, 10)` takes the five letters after "GET /".
  for (const minutes of [0, 4, 2, 10]) {
    passTime(minutes * 60_000)
    await askBoth()
  }
  expect(backend.sent.map(line => line.slice(5, 10))).toEqual(['deals', 'meeti', 'deals', 'deals', 'meeti'])
})

test('an overseer opens only the console pages that change nothing', async () => {
  const backend = testBackend(() => ({ ...MEMBER, can: { oversee: true } }))
  const client = backend.signIn()
  const results = [
    await client.openConsolePage('audit'),
    await client.openConsolePage('security'),
    await client.openEmergency(MEETING),
  ]
  // Only the first call may open an address; the other two fail with a code of their own.
  expect(results).toMatchObject([{ ok: true }, { error: 'admin_only' }, { error: 'not_holder' }])
  expect(backend.opened).toEqual(['https://web.test/enterprise/audit'])
})

test('the audit log is saved where the user chose, and no page of a gateway in its place', async () => {
  // A gateway's sign-in page can come with status 200, so the content type has to give it away
  // before it is saved as a log.
  const page = new Response('<html>', { headers: { 'Content-Type': 'text/html; charset=utf-8' } })
  // Fixes the date in the proposed file name to 1970-01-01.
  vi.setSystemTime(0)
  const backend = testBackend(() => page)
  const path = `${backend.folder}/tavrine-audit-1970-01-01.csv`
  expect(await backend.signIn().exportAudit({})).toEqual({ ok: false, error: 'unavailable' })
  expect(existsSync(path)).toBe(false)
  backend.sent.length = 0
  backend.answer = () => new Response('a,b')
  // The kind reaches the request and the limit of 5 doesn't: the export isn't cut to a page.
  expect(await backend.signIn().exportAudit({ kind: 'ai', limit: 5 })).toEqual({ ok: true, data: path })
  expect([backend.sent, readFileSync(path, 'utf8')]).toEqual([['GET /audit?kind=ai&format=csv'], 'a,b'])
})

test.each([
  [new LlmReplyError(402, null, ''), 'rate_limited'],
  [new DOMException('', 'AbortError'), 'cancelled'],
  [new Error('other'), 'llm_unavailable'],
])('the chat about a meeting names its failure (%#)', async (thrown, error) => {
  const meetingChat = {
    cancellable: () => Promise.reject(thrown),
    askStream: async () => '',
    cancel: () => {},
  }
  expect(
    await testBackend(undefined, { meetingChat }).signIn().meetingChatStart('m', MEETING, 'Why?', []),
  ).toEqual({ ok: false, error })
})

test('speakers are numbered in the order of the lines', () => {
  // Out of order on purpose. Sorted by line they read "A ", "", "B", "A": the first and last are
  // one speaker once trimmed, and the blank one is named after its place, the second.
  const lines = [
    [4, 'A'],
    [2, ''],
    [1, 'A '],
    [3, 'B'],
  ].map(([line, speaker]) => ({ line, speaker }))
  const { speakers, utterances } = companyMeetingTranscript(readMeeting({ lines }))
  expect([speakers.map(({ label }) => label), utterances.map(line => line.speaker_id)]).toEqual([
    ['A', 'Speaker 2', 'B'],
    [0, 1, 2, 0],
  ])
})

// The section "Summary" wins over the intro, and the gist ends with its first paragraph. Asterisks
// between spaces and underscores within a word are no markup. A text that is too long ends after a
// whole sentence if one fits, here at 151 characters, and otherwise at 220 with an ellipsis.
test.each([
  ['# Title\nIntro\n## Summary ##\n\n- **We** [ship](x).\n_later_\nSoon\n\nSecond', 'We ship. Soon'],
  ['5 * 3 * 2 in **file_name**', '5 * 3 * 2 in file_name'],
  ['_No summary yet._', null],
  [`${'a'.repeat(150)}. ${'b'.repeat(150)}`, `${'a'.repeat(150)}.`],
  ['a'.repeat(300), `${'a'.repeat(220)}…`],
])('the gist of a summary (%#)', (summary, gist) => expect(summaryGist(summary)).toBe(gist))

test('follow-ups are the first three distinct items', () => {
  // "no" stands before any heading of next steps and is left out, as is "None."; the second "One"
  // differs only in its markup. "Four" would be the fourth.
  expect(
    summaryFollowUps(
      '- no\n## Next steps\n- [x] One\n1) *One*\n- None.\ntext\n## 宿題\n* Two\n* Three\n* Four',
    ),
  ).toEqual(['One', 'Two', 'Three'])
})
