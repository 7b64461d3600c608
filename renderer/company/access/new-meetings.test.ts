/*
 * Checks which visibility is queued for a new recording and for a merged one, by comparing the
 * calls that reach a mocked queueVisibility. Storage and the pellwyn bridge are replaced by
 * in-memory fakes, and before each test the recorded calls are cleared and ann is set up again
 * with a private default.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { readMe } from '../../../common/company/identity.ts'
import { setAccountId } from '../../bridge/account.ts'
import { useCompanyStore } from '../company-store.ts'
import { queueMergedVisibility, queueNextVisibility } from './new-meetings.ts'

const records: Record<string, object> = {
  team: { visibility: 'team' },
  company: { visibility: 'company' },
  unread: { visibility: 'team', isDefault: true },
  withKen: { visibility: 'participants', participantUserIds: ['ken'] },
  withAya: { visibility: 'participants', participantUserIds: ['aya'] },
}
/**
 * Answers ok, so queueNextVisibility doesn't go on to its second call with ONLY_ME.
 */
const queueVisibility = vi.fn(async () => ({ ok: true }))
const stored = new Map<string, string>()
vi.stubGlobal('localStorage', { getItem: stored.get.bind(stored), setItem: stored.set.bind(stored) })
vi.stubGlobal('pellwyn', {
  company: { queueVisibility, visibility: async (id: string) => ({ ok: true, data: records[id] }) },
})

beforeEach(() => {
  queueVisibility.mockClear()
  setAccountId('ann')
  useCompanyStore.getState().setMe(readMe({ enterprise: true, org: {}, userId: 'ann', myDefault: 'private' }))
})

// Just one call is expected: after the switch to bob, ann's default must not be used.
test('a recording made before the company has answered gets the last known default of that account', () => {
  useCompanyStore.getState().setMe({ enterprise: false })
  queueNextVisibility('offline')
  setAccountId('bob')
  queueNextVisibility('of another account')
  expect(queueVisibility.mock.calls).toEqual([['offline', { visibility: 'participants', participants: [] }]])
})

// Equal choices are kept, differing ones become "participants" with nobody. In the last row both
// parts say "team", yet isDefault on one of them is enough for the narrow result.
test.each([
  [['team', 'team'], 'team', []],
  [['withKen', 'withKen'], 'participants', ['ken']],
  [['company', 'withKen'], 'participants', []],
  [['withKen', 'withAya'], 'participants', []],
  [['team', 'unread'], 'participants', []],
])('%j merge into %s %j', async (parts, visibility, participants) => {
  await queueMergedVisibility('merged', parts)
  expect(queueVisibility.mock.calls).toEqual([['merged', { visibility, participants }]])
})
