/*
 * Drives the client from testBackend through scripted backend answers and checks what becomes of a
 * visibility choice: queued, sent, kept, narrowed or dropped. An answer function gets each request
 * as one line, such as 'GET /me' or 'PUT /meetings/…', and returns a reply, or undefined to leave
 * the reply to the helper. Assigning backend.answer in mid-test changes what the backend says from
 * then on, so the order of these assignments is part of each scenario. Results are read from
 * pendingVisibility, from pending-visibility.json in the backend's folder, or from the requests
 * gathered in backend.sent. A second signIn on the same backend plays a restart or another
 * account.
 */
import { readFileSync, statSync } from 'node:fs'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { VisibilityChoice } from '../../common/company/visibility.ts'
import type { MeetingIndexEntry } from '../../common/meeting.ts'
import { MEETING, MEMBER, passTime, refused, testBackend } from '../../tests/support/company-client.ts'

const team: VisibilityChoice = { visibility: 'team', participants: [] }
const onlyMe: VisibilityChoice = { visibility: 'participants', participants: [] }
/**
 * Only PUT requests are refused. A read such as 'GET /me' gets undefined and so the helper's own
 * reply, which lets other answer functions fall back on this one.
 */
const refusing = (status: number, code?: string) => (request: string) =>
  request.startsWith('PUT') ? refused(status, code) : undefined

test('a choice waits on disk for its meeting and for its account', async () => {
  const backend = testBackend(refusing(404))
  expect(await backend.signIn().queueVisibility(MEETING, onlyMe)).toEqual({ ok: true, data: 'queued' })
  expect(await backend.signIn().visibility(MEETING)).toMatchObject({
    data: { visibility: 'participants', isDefault: false },
  })
  const file = `${backend.folder}/pending-visibility.json`
  // The mask strips the file type bits from the mode, so 0o600 means that the owner alone may read
  // and write.
  expect(statSync(file).mode & 0o777).toBe(0o600)

  // Writes are no longer refused here, so the not_found for bob doesn't come from the 404 scripted
  // above.
  backend.answer = () => undefined
  const stranger = backend.signIn('bob')
  expect(await stranger.queueVisibility(MEETING, team)).toMatchObject({ ok: false, error: 'not_found' })
  expect([await stranger.applyPendingVisibility(MEETING), await stranger.pendingVisibility(MEETING)]).toEqual(
    [false, null],
  )

  // Announcing the identity is enough to send what waited, with no call to applyPendingVisibility.
  // The file falling back to '{}' shows that the entry was removed after it was sent.
  await backend.signIn().identity.announce()
  await vi.waitFor(() => expect(readFileSync(file, 'utf8')).toBe('{}'))
  // Each line holds the path and then the JSON body. Neither body contains a slash, so the last
  // piece is the path's final segment with its body. The level goes out before the participants.
  expect(backend.sent.slice(-2).map(line => line.split('/').at(-1))).toEqual([
    'visibility {"visibility":"participants","teamId":null}',
    'participants {"userIds":[]}',
  ])
})

test.each(['forbidden', 'executive_role_only', 'category_restricted', 'invalid_user'])(
  'a choice refused as %s is not reported as saved, and the earlier one stands',
  async code => {
    // The 404 comes first so that onlyMe is waiting; the 403 then hits only the second choice.
    const backend = testBackend(refusing(404))
    const client = backend.signIn()
    await client.queueVisibility(MEETING, onlyMe)
    backend.answer = refusing(403, code)
    expect(await client.queueVisibility(MEETING, team)).toMatchObject({ ok: false, error: code })
    expect(await client.pendingVisibility(MEETING)).toEqual(onlyMe)
  },
)

test.each([
  ['is down', 503],
  ["doesn't list the new meeting yet", 404],
])('a choice made while the backend %s is kept, and sent again without another push', async (_, status) => {
  // Only setTimeout is faked, so the test can bring on the retry itself while promises and file
  // access run as usual.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  // Registered at once, so the real timers return even when an expectation below fails.
  onTestFinished(() => void vi.useRealTimers())
  const backend = testBackend(refusing(status))
  const client = backend.signIn()
  expect(await client.queueVisibility(MEETING, onlyMe)).toEqual({ ok: true, data: 'queued' })
  await client.applyPendingVisibility(MEETING)
  backend.answer = () => undefined
  // Nothing calls applyPendingVisibility after the backend has recovered, so the choice can only
  // leave through a timer that is due within these 30 seconds.
  vi.advanceTimersByTime(30_000)
  await vi.waitFor(async () => expect(await client.pendingVisibility(MEETING)).toBeNull())
  expect(backend.sent.at(-1)).toContain('/participants')
})

test('a waiting "Executives only" that the role no longer allows leaves the meeting private', async () => {
  const backend = testBackend(refusing(404))
  const client = backend.signIn()
  await client.queueVisibility(MEETING, { visibility: 'executive', participants: [] })
  // Refuses just the requests that name the executive level, so the narrower one sent in its place
  // gets through.
  backend.answer = request =>
    request.includes('executive') ? refused(403, 'executive_role_only') : undefined
  expect(await client.applyPendingVisibility(MEETING)).toBe(true)
  // The level is the last request but one, because the participants follow it.
  expect(backend.sent.at(-2)).toContain('"visibility":"participants"')
})

// The columns are the title, what isUploaded answers, the days that pass and the choice left. With
// false the choice outlives even 400 days; with null it is still there after 30 days and gone
// after 61.
test.each([
  ['waits for its upload', false, 400, onlyMe],
  ['is in the trash, or was not recovered yet', null, 30, onlyMe],
  ['is long gone', null, 61, null],
])('the choice for a meeting that %s', async (_, uploaded, days, left) => {
  const backend = testBackend(refusing(404), { isUploaded: async () => uploaded })
  const client = backend.signIn()
  await client.queueVisibility(MEETING, onlyMe)
  passTime(days * 86_400_000)
  // Both kinds of refusal are tried on the same waiting choice, so neither a 403 nor a 404 may
  // drop it before its time.
  for (const answer of [refusing(403, 'forbidden'), refusing(404)]) {
    backend.answer = answer
    await client.applyPendingVisibility(MEETING)
  }
  expect(await client.pendingVisibility(MEETING)).toEqual(left)
})

// A refusal counts only if it carries the backend's own error code and the meeting is uploaded. An
// HTML page with status 403 has no code, one with status 200 is no confirmation, and a real
// 'forbidden' before the upload says nothing final.
test.each([
  ['a gateway', true, () => new Response('<html>', { status: 403 })],
  ['a gateway that calls its page a success', true, () => new Response('<html>')],
  ['the backend before the upload', false, () => refused(403, 'forbidden')],
])('a choice that %s forbids is kept', async (_, uploaded, refusal) => {
  // The table holds functions because the body of a Response can be read only once, and queueing
  // and applying may each send a PUT.
  const backend = testBackend(request => (request.startsWith('PUT') ? refusal() : undefined), {
    isUploaded: async () => uploaded,
  })
  const client = backend.signIn()
  expect(await client.queueVisibility(MEETING, onlyMe)).toEqual({ ok: true, data: 'queued' })
  await client.applyPendingVisibility(MEETING)
  expect(await client.pendingVisibility(MEETING)).toEqual(onlyMe)
})

test('a new meeting is private until it is known who the member is, and then has their default', async () => {
  const backend = testBackend(request => (request === 'GET /me' ? refused(503) : undefined))
  const client = backend.signIn()
  await client.expectMeeting(MEETING, 'ann')
  // While the membership is unknown there is no choice to show, hence null, and applying reports
  // false. The request checked next proves that the meeting was nevertheless closed.
  expect([await client.applyPendingVisibility(MEETING), await client.pendingVisibility(MEETING)]).toEqual([
    false,
    null,
  ])
  expect(backend.sent.filter(request => request.includes('/visibility'))).toEqual([
    expect.stringContaining('"participants"'),
  ])
  // Now the identity is known, but PUT requests get a 404, so the default stays pending and can be
  // read.
  backend.answer = request =>
    request === 'GET /me' ? { ...MEMBER, myDefault: 'company' } : refusing(404)(request)
  expect(await client.pendingVisibility(MEETING)).toEqual({ visibility: 'company', participants: [] })

  // An account in no company needs no waiting entry. The file may still hold the entry for ann, so
  // only the absence of 'bob' is checked.
  backend.answer = request => (request === 'GET /me' ? { enterprise: false } : undefined)
  const outsider = backend.signIn('bob')
  await outsider.expectMeeting(MEETING, 'bob')
  await outsider.identity.announce()
  await vi.waitFor(() =>
    expect(readFileSync(`${backend.folder}/pending-visibility.json`, 'utf8')).not.toContain('bob'),
  )
})

test('somebody who joined a company elsewhere meanwhile has its default for the next meeting', async () => {
  const backend = testBackend(request => (request === 'GET /me' ? { enterprise: false } : undefined))
  const client = backend.signIn()
  // Learns first that the account is in no company, so that the later answer is a change and not a
  // first one.
  await client.me(false)
  await client.expectMeeting(MEETING, 'ann')
  expect(await client.pendingVisibility(MEETING)).toBeNull()
  // Makes the remembered answer a minute old, so that the next meeting asks again and meets the
  // 503.
  passTime(60_000)
  // nobody can say: it must not count as "in no company"
  backend.answer = () => refused(503)
  await client.expectMeeting(MEETING, 'ann')
  expect(await client.pendingVisibility(MEETING)).toBeNull()

  const member = { ...MEMBER, myDefault: 'participants' }
  // The default is 'participants' and PUT requests get a 404, so onlyMe both arises from the
  // default and stays readable.
  backend.answer = request => (request === 'GET /me' ? member : refusing(404)(request))
  expect(await client.pendingVisibility(MEETING)).toEqual(onlyMe)
  // The new identity must also have been pushed out, not just used for this meeting.
  expect(backend.pushed.at(-1)).toMatchObject(member)
})

// Both directions end in onlyMe. In the second row the new default is 'company', so the result
// shows that a changed default is not simply taken over for the next meeting.
test.each([
  ['company', 'participants'],
  ['participants', 'company'],
])('a default changed elsewhere from %s to %s makes the next meeting private', async (before, after) => {
  const withDefault = (myDefault: string) => (request: string) =>
    request === 'GET /me' ? { ...MEMBER, myDefault } : refusing(404)(request)
  const backend = testBackend(withDefault(before))
  const client = backend.signIn()
  await client.me(false)
  backend.answer = withDefault(after)
  passTime(60_000)
  await client.expectMeeting(MEETING, 'ann')
  expect(await client.pendingVisibility(MEETING)).toEqual(onlyMe)

  // also when the change is heard of only at the next start
  const offline = MEETING.replace('1', '2')
  // Puts the first default back and loads it at once, so that the second half starts from a known
  // state.
  backend.answer = withDefault(before)
  await client.me(true)
  backend.answer = () => refused(503)
  passTime(60_000)
  await client.expectMeeting(offline, 'ann')
  // With no answer from the backend, the meeting takes the default last heard of, for example
  // 'company' in the first row.
  expect(await client.pendingVisibility(offline)).toEqual({ visibility: before, participants: [] })
  client.signOut()
  // The next start learns of the change while that default still waits. It must then be withdrawn
  // in favour of onlyMe, not sent.
  backend.answer = withDefault(after)
  expect(await backend.signIn().pendingVisibility(offline)).toEqual(onlyMe)
})

test('a default that is remembered here and changed elsewhere afterwards no longer holds here', async () => {
  let myDefault = 'participants'
  const backend = testBackend(request => {
    // Changes the variable that 'GET /me' reads too, so that both routes agree on the default from
    // here on.
    if (request.startsWith('PUT /my-default')) {
      myDefault = 'company'
      return { visibility: myDefault }
    }
    return request === 'GET /me' ? { ...MEMBER, myDefault } : refusing(404)(request)
  })
  const client = backend.signIn()
  await client.me(false)
  const company: VisibilityChoice = { visibility: 'company', participants: [] }
  await client.chooseForNewMeetings(company, true)
  expect(await client.newMeetings()).toEqual({ ok: true, data: company })
  // Stands for a change on another device: the client isn't told and can notice it only by asking
  // again after the minute has passed.
  myDefault = 'participants'
  passTime(60_000)
  await client.expectMeeting(MEETING, 'ann')
  expect(await client.pendingVisibility(MEETING)).toEqual(onlyMe)
})

test('whoever joins a company, also once more, keeps to themselves what they recorded before', async () => {
  const meeting = (n: number) => MEETING.replace('1', String(n))
  // replace swaps only the first '1', so the ids differ in a single character and keep the form of
  // MEETING.
  const [shared, alone, onAnotherDevice, sharedMeanwhile, removed] = [2, 3, 4, 5, 6].map(meeting)
  const library = [{ id: shared }, { id: alone }, { id: sharedMeanwhile }]
  // Plays the backend's table of levels by meeting id. Just one meeting has a level at the start;
  // further entries come from PUT requests.
  const chosen = new Map([[shared, 'team']])
  let enterprise = false
  const backend = testBackend(
    request => {
      if (request === 'GET /me') return { ...MEMBER, enterprise }
      // This meeting is missing from the local library, so it can be closed only if the backend's
      // own list is read as well.
      if (request.includes('/meetings?select=id')) return [{ id: onAnotherDevice }]
      if (request.includes('owner_user_id=eq.ann')) return [...chosen.keys()].map(id => ({ meeting_id: id }))
      // The list by owner leaves this meeting out, but asking for it alone finds 'company'. That
      // is how it looks when someone shares it after the list was read.
      if (request.includes(`meeting_id=eq.${sharedMeanwhile}`)) return [{ visibility: 'company' }]
      // Takes the id and level out of a line such as 'PUT /meetings/<id>/visibility
      // {"visibility":"team",…}'. Other requests don't match, which leaves id undefined and the
      // map untouched.
      const [, id, visibility = ''] = /PUT .meetings.(.+).visibility .*?:"(\w+)"/.exec(request) ?? []
      if (id) chosen.set(id, visibility)
      return undefined
    },
    { listMeetings: async () => library as MeetingIndexEntry[] },
  )
  const client = backend.signIn()
  const changeTo = async (isMember: boolean) => {
    enterprise = isMember
    await client.me(true)
  }
  // Makes the client know the account as a non-member first; otherwise the next step would not
  // count as joining.
  await client.identity.announce()
  await changeTo(true)
  const all = { [shared!]: 'team', [alone!]: 'participants', [onAnotherDevice!]: 'participants' }
  // The map has no entry for this meeting at the start, so 'company' can get there only through a
  // PUT that repeats the level just read. A PUT of 'participants' would have closed what was
  // shared.
  const expected = { ...all, [sharedMeanwhile!]: 'company' }
  await vi.waitFor(() => expect(Object.fromEntries(chosen)).toEqual(expected))
  // Leaves and joins again with one new recording in between. Only that one may become
  // 'participants'; the levels set before must survive the second round.
  await changeTo(false)
  library.push({ id: removed })
  await changeTo(true)
  await vi.waitFor(() =>
    expect(Object.fromEntries(chosen)).toEqual({ ...expected, [removed!]: 'participants' }),
  )
})

test('a recording made offline long before the membership was learned of stays private', async () => {
  const backend = testBackend(request => (request === 'GET /me' ? refused(503) : undefined))
  await backend.signIn().expectMeeting(MEETING, 'ann')
  // A day lies between the recording and the first answer about the membership. The 'company'
  // default that then arrives is too late for this meeting, which stays at onlyMe.
  passTime(24 * 3_600_000)
  backend.answer = request =>
    request === 'GET /me' ? { ...MEMBER, myDefault: 'company' } : refusing(404)(request)
  expect(await backend.signIn().pendingVisibility(MEETING)).toEqual(onlyMe)
})

test('what was chosen for new meetings holds for every one of them, and for no other account', async () => {
  const [first, second, parts, offline] = [2, 3, 4, 5].map(n => MEETING.replace('1', String(n))) as string[]
  const backend = testBackend(request => {
    // Every lookup of a stored level finds 'company', so a result of 'team' or 'participants'
    // can't come from the part.
    if (request.includes('meeting_access')) return [{ visibility: 'company' }]
    return request === 'GET /me' ? { ...MEMBER, myDefault: 'company' } : refusing(404)(request)
  })
  const client = backend.signIn()
  expect(await client.newMeetings()).toMatchObject({ data: { visibility: 'company' } })
  await client.chooseForNewMeetings(team, false)
  await client.expectMeeting(first!, 'ann')
  await client.expectMeeting(second!, 'ann', [parts!])
  // An empty list differs from no list: without a third argument the meeting takes the chosen
  // 'team', while [] makes it private.
  await client.expectMeeting(MEETING, 'ann', [])
  const chosen = async (id?: string) => (await client.pendingVisibility(id!))?.visibility
  await vi.waitFor(async () =>
    expect([await chosen(first), await chosen(second), await chosen(MEETING)]).toEqual([
      'team',
      'team',
      'participants',
    ]),
  )
  await client.chooseForNewMeetings(onlyMe, false)
  // The part is open to 'company', yet the meeting must not be opened wider than the choice just
  // made.
  await client.expectMeeting(offline!, 'ann', [parts!])
  expect(await client.pendingVisibility(offline!)).toEqual(onlyMe)
  // bob gets the account's default, not the onlyMe that ann chose on the same device.
  expect(await backend.signIn('bob').newMeetings()).toMatchObject({ data: { visibility: 'company' } })
})

// The answer function goes first; a falsy result, such as the false that && gives for other
// requests, falls through to the stored rows.
test.each<[string, (request: string) => unknown, boolean]>([
  ['closes what colleagues could open', () => undefined, true],
  ['fails where the membership is unknown', request => request === 'GET /me' && refused(503), false],
  ['fails while a choice can not be sent', refusing(503), false],
  ['fails where a choice is refused', refusing(403, 'forbidden'), false],
])('the end of zero-access encryption %s', async (_, answer, closes) => {
  const id = (n: number) => MEETING.replace('1', String(n))
  // Meeting 2 is open by its level, 3 only by a named participant, and 4 is closed already.
  // Meeting 5 appears in the list of meetings but has no row here.
  const stored = new Map([
    [id(2), { visibility: 'company', participant_user_ids: [] as string[] }],
    [id(3), { visibility: 'participants', participant_user_ids: [id(9)] }],
    [id(4), { visibility: 'participants', participant_user_ids: [] }],
  ])
  const backend = testBackend(request => {
    const refusal = answer(request)
    if (refusal) return refusal
    if (request.includes('/meetings?select=id')) return [2, 3, 4, 5].map(n => ({ id: id(n) }))
    if (request.includes('owner_user_id=eq.ann'))
      return [...stored].map(([meeting_id, row]) => ({ meeting_id, ...row }))
    const [, changed, visibility] = /PUT .meetings.(.+).visibility .*?:"(\w+)"/.exec(request) ?? []
    // Setting a level also empties the participants in this table, which is how meeting 3 can
    // become closed.
    if (changed && visibility) stored.set(changed, { visibility, participant_user_ids: [] })
    return undefined
  })
  const closing = backend.signIn().closeMeetings()
  // Where not everything could be closed, the call must reject, so that its caller doesn't take
  // the meetings for closed.
  await (closes ? closing : expect(closing).rejects.toThrow())
  const open = [...stored.values()].filter(
    row => row.visibility !== 'participants' || row.participant_user_ids[0],
  )
  // Meetings 2 and 3 count as open, so a failure leaves 2 and a success 0. Meeting 4 needs no
  // request, hence the false in each case.
  expect([open.length, backend.sent.some(request => request.startsWith(`PUT /meetings/${id(4)}`))]).toEqual([
    closes ? 0 : 2,
    false,
  ])
})

test('a choice made before the recording is not replaced by the default', async () => {
  const client = testBackend(refusing(404)).signIn()
  await client.queueVisibility(MEETING, onlyMe)
  await client.expectMeeting(MEETING, 'ann')
  expect(await client.pendingVisibility(MEETING)).toEqual(onlyMe)
})

// Parts that agree pass on their level. Parts that differ, or one whose level can't be read (null
// here, answered with a 500), make the merged meeting private.
test.each([
  [[{ visibility: 'team' }, { visibility: 'team' }], team],
  [[{ visibility: 'company' }, { visibility: 'team' }], onlyMe],
  [[{ visibility: 'team' }, null], onlyMe],
])('parts open to %j merge into a meeting open to %j', async (stored, choice) => {
  const ids = [MEETING.replace('1', '2'), MEETING.replace('1', '3')]
  const backend = testBackend(request => {
    // With 'participants' as the default, a result of 'team' can have come only from the parts.
    if (request === 'GET /me') return { ...MEMBER, myDefault: 'participants' }
    if (!request.includes('meeting_access')) return undefined
    // Finds the part named in the request. If none matches, the index is -1, the row undefined and
    // the answer a 500.
    const row = stored[ids.findIndex(id => request.includes(id))]
    return row ? [{ ...row, category: 'hr' }] : refused(500)
  })
  const client = backend.signIn()
  await client.me(false)
  await client.expectMeeting(MEETING, 'ann', ids)
  expect(await client.pendingVisibility(MEETING)).toEqual(choice)
  await client.applyPendingVisibility(MEETING)
  // The category is sent last, after the visibility requests. It carries over even when the other
  // part couldn't be read.
  expect(backend.sent.at(-1)).toBe(`PUT /meetings/${MEETING}/category {"category":"hr"}`)
})

test.each([
  ['still knows its level', [{ visibility: 'company' }], { visibility: 'company', participants: [] }],
  ['has forgotten its level', [], onlyMe],
])('a meeting that goes up again to a backend that %s', async (_, rows, choice) => {
  const backend = testBackend(request => (request.includes('meeting_access') ? rows : undefined))
  const client = backend.signIn()
  // The meeting is given as its own part, so its level is looked up at the backend. An empty
  // result must lead to onlyMe, not to the default.
  await client.expectMeeting(MEETING, 'ann', [MEETING])
  expect(await client.pendingVisibility(MEETING)).toEqual(choice)
})

test('a category that a lost answer had already set holds up no later choice', async () => {
  const parts = [MEETING.replace('1', '2')]
  const backend = testBackend(request => {
    if (request.includes('meeting_access')) return [{ visibility: 'participants', category: 'hr' }]
    // Only the category is refused. The level goes through, so applying reports true and nothing
    // may stay pending.
    return request.includes('/category') ? refused(403, 'admin_only') : undefined
  })
  const client = backend.signIn()
  await client.expectMeeting(MEETING, 'ann', parts)
  expect(await client.applyPendingVisibility(MEETING)).toBe(true)
  expect(await client.pendingVisibility(MEETING)).toBeNull()
})

test('a level chosen while the default was still unknown is not replaced by it', async () => {
  const backend = testBackend(request => (request === 'GET /me' ? refused(503) : undefined))
  const client = backend.signIn()
  await client.expectMeeting(MEETING, 'ann')
  // Asking for the pending choice from within the PUT makes the client learn of the 'company'
  // default just while 'participants' is being sent. A default written at that moment would reopen
  // the meeting on the next apply.
  backend.answer = async request => {
    if (request === 'GET /me') return { ...MEMBER, myDefault: 'company' }
    // the identity arrives while the choice is on its way
    if (request.includes('"participants"')) await client.pendingVisibility(MEETING)
    return undefined
  }
  await client.setVisibility(MEETING, 'participants', null)
  await client.applyPendingVisibility(MEETING)
  expect(backend.sent.filter(request => request.includes('"company"'))).toEqual([])
})

test('a waiting choice is shown before the stored one', async () => {
  const backend = testBackend(request => {
    if (request.includes('meeting_access')) return [{ visibility: 'participants', category: 'hr' }]
    return refusing(503)(request)
  })
  const client = backend.signIn()
  await client.queueVisibility(MEETING, team)
  // The level comes from the waiting choice and the category from the stored row, so both sources
  // are merged.
  expect(await client.visibility(MEETING)).toMatchObject({
    data: { visibility: 'team', category: 'hr', isWaiting: true },
  })
})

test('a waiting choice never widens a meeting that was made private meanwhile', async () => {
  const backend = testBackend(refusing(503))
  const client = backend.signIn()
  await client.queueVisibility(MEETING, team)
  backend.answer = () => undefined
  await client.setVisibility(MEETING, 'participants', null)
  // False means that nothing was left to send: setting the level directly has removed the waiting
  // 'team', which would otherwise have reopened the meeting.
  expect(await client.applyPendingVisibility(MEETING)).toBe(false)
})

test('choices of several meetings made at once are all kept', async () => {
  const backend = testBackend(refusing(404))
  const client = backend.signIn()
  const ids = [2, 3, 4].map(n => MEETING.replace('1', String(n)))
  // The three calls overlap and write to one file. If each read it before the others had written,
  // the last write would lose the other ids.
  await Promise.all(ids.map(id => client.queueVisibility(id, team)))
  expect(Object.keys(JSON.parse(readFileSync(`${backend.folder}/pending-visibility.json`, 'utf8')))).toEqual(
    ids,
  )
})

test('a first upload of many meetings asks once who the member is, and spares a backend that limits it', async () => {
  const ids = [2, 3, 4, 5].map(n => MEETING.replace('1', String(n)))
  const backend = testBackend(refusing(429))
  const client = backend.signIn()
  for (const id of ids) {
    await client.expectMeeting(id, 'ann')
    await client.applyPendingVisibility(id)
  }
  // refusing(429) hits only PUT requests, so 'GET /me' succeeds, and its one answer must serve all
  // four meetings.
  expect(backend.sent.filter(request => request === 'GET /me')).toHaveLength(1)

  // Emptied in place, so that the counts below cover only the new sign-in.
  backend.sent.length = 0
  await backend.signIn().identity.announce()
  const choices = () => backend.sent.filter(request => request.startsWith('PUT'))
  await vi.waitFor(() => expect(choices()).toHaveLength(1))
  // Real time passes so that further requests could show up. A count still at 1 means that the
  // round stopped at the first 429 instead of trying all four.
  await new Promise(resolve => setTimeout(resolve, 50))
  expect(choices()).toHaveLength(1)
})

test('an older backend is asked for fewer columns, and a failing one gives no level', async () => {
  // The query that names suggested_category gets a 400, so a level can come only from a second
  // query without that column. Its level 'private' is read as 'participants'.
  const backend = testBackend(request =>
    request.includes('suggested_category')
      ? refused(400)
      : request.includes('meeting_access')
        ? [{ visibility: 'private' }]
        : undefined,
  )
  const client = backend.signIn()
  expect(await client.visibility(MEETING)).toMatchObject({
    data: { visibility: 'participants', isDefault: false, category: null, participantUserIds: [] },
  })
  // A failure must come back as an error; a made-up level would tell the member something false
  // about who can see the meeting.
  backend.answer = () => refused(500)
  expect(await client.visibility(MEETING)).toEqual({ ok: false, error: 'unavailable' })
})
