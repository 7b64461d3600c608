import { beforeEach, expect, test, vi } from 'vitest'
import type { EncryptionStatus } from '../../bridge/e2ee.ts'
import type { CompanyChatPush } from '../../common/company/chat-events.ts'
import { type CompanyMe, readMe, readNotices } from '../../common/company/identity.ts'
import { useEncryptionStore } from '../accounts/encryption-store.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { useCompanyStore } from './company-store.ts'

const member = (userId: string) => readMe({ enterprise: true, org: {}, userId })
const unreadNotice = readNotices({ unread: 1, notifications: [{ id: 4 }] })

let pushMe: (me: CompanyMe) => void
let pushEvent: (push: CompanyChatPush) => void
const company = {
  me: async () => member('ann'),
  onMeChanged: (listener: typeof pushMe) => (pushMe = listener),
  onVisibilityChanged: () => {},
  onChatEvent: (listener: typeof pushEvent) => (pushEvent = listener),
  onAgenticEvent: () => {},
  chatStart: vi.fn(async () => true),
  chatCancel: async () => {},
  notifications: async () => ({ ok: true, data: unreadNotice }),
  markNotificationsRead: async () => ({ ok: false, error: 'network' }),
}
vi.stubGlobal('pellwyn', { company })

const store = useCompanyStore.getState
const view = () => useMeetingStore.getState().currentView

beforeEach(async () => {
  useCompanyStore.setState(useCompanyStore.getInitialState())
  useMeetingStore.getState().setCurrentView('company')
  await store().loadMe()
})

test('a stopped answer keeps its text and ignores what comes later', () => {
  store().ask(' Why? ')
  store().ask('Ignored while the first one runs')
  const delta = { requestId: store().requestId ?? '', event: { type: 'delta', text: 'So' } } as const
  pushEvent(delta)
  store().stop()
  pushEvent(delta)
  expect(store().turns).toEqual([
    { role: 'user', content: 'Why?' },
    { role: 'assistant', content: 'So', pending: false },
  ])
})

test('an answer that does not start ends as unavailable', async () => {
  company.chatStart.mockRejectedValueOnce(new Error('no handler'))
  store().ask('Why?')
  await vi.waitFor(() =>
    expect(store()).toMatchObject({ requestId: null, turns: [{}, { error: 'unavailable' }] }),
  )
})

test('a conversation outlasts a change of the company, but not one of the role or the membership', () => {
  store().ask('Why?')
  pushMe(member('ann'))
  expect([store().turns.length, view()]).toEqual([2, 'company'])
  pushMe({ ...member('ann'), role: 'owner' } as CompanyMe)
  expect([store().turns, view()]).toEqual([[], 'company'])
  pushMe({ enterprise: false })
  expect(view()).toBe('home')
})

test('the identity is read again when the encryption mode changes', () => {
  const read = vi.spyOn(company, 'me')
  for (const mode of ['e2ee', 'e2ee', 'standard'] as const)
    useEncryptionStore.setState({ status: { mode } as EncryptionStatus })
  expect(read.mock.calls).toEqual([[true]])
})

test('notices that could not be marked are unread again', async () => {
  await store().loadNotices()
  const marking = store().markNoticesRead()
  expect(store().notices?.unread).toBe(0)
  await marking
  expect(store().notices).toEqual(unreadNotice)
})

test('a meeting opened from the viewer returns to where the first was opened', () => {
  store().openSubject('person', 'p1')
  store().openMeeting('first')
  store().openMeeting('second', 3)
  store().closeMeeting()
  expect(view()).toBe('company-person')
  store().backFromSubject()
  expect([view(), store().subject]).toEqual(['company', null])
})

test('the way back finds the meeting from which an account and another meeting were opened', () => {
  store().openMeeting('first', 3)
  store().openSubject('account', 'a1')
  store().openMeeting('second')
  store().closeMeeting()
  store().backFromSubject()
  expect([view(), store().openMeetingId, store().openLine]).toEqual(['company-meeting', 'first', 3])
  store().closeMeeting()
  expect(view()).toBe('company')
})

test('a pushed identity leaves no page open whose subject it has closed', () => {
  store().openSubject('account', 'a1')
  pushMe({ ...member('ann'), role: 'lead' } as CompanyMe)
  expect([view(), store().subject]).toEqual(['company', null])
})
