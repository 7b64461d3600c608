/*
 * Runs the company's stores against a fake bridge that records calls and hands its listeners out
 * as `pushMe` and `pushEvent`, so a test can play the main process. One part follows an answer
 * from `ask` through stop, failure and clear; the other covers identity, notices and the way back
 * between pages. The stores are shared between tests, so `beforeEach` resets the company store and
 * the chat, and each test starts on the company view.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { EncryptionStatus } from '../../bridge/e2ee.ts'
import type { CompanyChatMessage, CompanyChatPush } from '../../common/company/chat-events.ts'
import { type CompanyMe, readMe, readNotices } from '../../common/company/identity.ts'
import { useEncryptionStore } from '../accounts/encryption-store.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { createChat, useCompanyChat } from './chat-store.ts'
import { useCompanyStore } from './company-store.ts'

const member = (userId: string) => readMe({ enterprise: true, org: {}, userId })
const unreadNotice = readNotices({ unread: 1, notifications: [{ id: 4 }] })

let pushMe: (me: CompanyMe) => void
/**
 * Holds only the listener that subscribed last, so after a scoped chat has asked, pushes go to
 * that chat.
 */
let pushEvent: (push: CompanyChatPush) => void
const unsubscribe = vi.fn()
const company = {
  me: async () => member('ann'),
  onMeChanged: (listener: typeof pushMe) => (pushMe = listener),
  onVisibilityChanged: () => {},
  onChatEvent: (listener: typeof pushEvent) => {
    pushEvent = listener
    return unsubscribe
  },
  chatStart: vi.fn(async (_requestId: string, _messages: CompanyChatMessage[]) => true),
  chatCancel: vi.fn(async () => {}),
  notifications: async () => ({ ok: true, data: unreadNotice }),
  markNotificationsRead: async () => ({ ok: false, error: 'network' }),
}
// Set after the imports have run, which is enough because `companyApi` asks for the bridge at each
// call.
vi.stubGlobal('pellwyn', { company })

const store = useCompanyStore.getState
const chat = useCompanyChat.getState
/**
 * Ids are partly random and made inside `ask`, so the tests read them back from the newest start.
 */
const requestId = () => company.chatStart.mock.lastCall?.[0] ?? ''
/**
 * Aims at the newest request even after it was stopped, which is how a test sends a late event.
 */
const delta = () => pushEvent({ requestId: requestId(), event: { type: 'delta', text: 'So' } })
const view = () => useMeetingStore.getState().currentView

beforeEach(async () => {
  useCompanyStore.setState(useCompanyStore.getInitialState())
  chat().clear()
  useMeetingStore.getState().setCurrentView('company')
  await store().loadMe()
})

test('a stopped answer keeps its text and ignores what comes later', () => {
  chat().ask('Why?')
  chat().ask('Ignored while the first one runs')
  delta()
  chat().stop()
  // `stop` has reset the running id, so this push is dropped and the text stays "So" instead of
  // growing to "SoSo".
  delta()
  expect(chat().turns).toEqual([{ question: 'Why?', content: 'So', pending: false }])
})

test('asking again sends the conversation before the question', () => {
  chat().ask('One?')
  delta()
  chat().stop()
  chat().ask('Two?')
  chat().stop()
  // Cutting the conversation after the first turn keeps the stopped "Two?" out of the history;
  // otherwise the question would be sent twice.
  chat().ask('Two?', chat().turns.slice(0, 1))
  expect(company.chatStart.mock.lastCall?.[1].map(({ content }) => content)).toEqual(['One?', 'So', 'Two?'])
})

test('an answer that does not start ends as unavailable', async () => {
  company.chatStart.mockRejectedValueOnce(new Error('no handler'))
  chat().ask('Why?')
  // The rejection reaches the store only after `ask` has returned, hence the wait.
  await vi.waitFor(() => expect(chat().turns).toMatchObject([{ error: 'unavailable', pending: false }]))
})

test('a chat about one person cancels its answer and listens no more when it ends', () => {
  // A snapshot of the state is enough here: the actions work on the store, though its `turns`
  // would not update.
  const scoped = createChat('chat', { kind: 'person', id: 'p1' }).getState()
  scoped.ask('Why?')
  expect(company.chatStart).toHaveBeenLastCalledWith(requestId(), expect.anything(), {
    kind: 'person',
    id: 'p1',
  })
  // Forgets calls made earlier, since clearing the shared chat in `beforeEach` may already have
  // used the same mock.
  unsubscribe.mockClear()
  scoped.clear()
  expect(company.chatCancel).toHaveBeenLastCalledWith(requestId())
  expect(unsubscribe).toHaveBeenCalledOnce()
})

test('a conversation outlasts a change of the company, but not one of the role or the membership', () => {
  chat().ask('Why?')
  // A new object with the same user and role keeps the conversation. The next push changes only
  // the role and empties it, and the last one ends the membership and leaves the company's pages.
  pushMe(member('ann'))
  expect([chat().turns.length, view()]).toEqual([1, 'company'])
  pushMe({ ...member('ann'), role: 'owner' } as CompanyMe)
  expect([chat().turns, view()]).toEqual([[], 'company'])
  pushMe({ enterprise: false })
  expect(view()).toBe('home')
})

test('the identity is read again when the encryption mode changes', () => {
  const read = vi.spyOn(company, 'me')
  // The second update repeats the mode, and the three together must cause exactly one read.
  for (const mode of ['e2ee', 'e2ee', 'standard'] as const)
    useEncryptionStore.setState({ status: { mode } as EncryptionStatus })
  expect(read.mock.calls).toEqual([[true]])
})

test('notices that could not be marked are unread again', async () => {
  await store().loadNotices()
  // Not awaited yet, so the next check sees the count already at 0 before the failed answer
  // arrives and brings the old notices back.
  const marking = store().markNoticesRead()
  expect(store().notices?.unread).toBe(0)
  await marking
  expect(store().notices).toEqual(unreadNotice)
})

test('a meeting opened from the viewer returns to where the first was opened', () => {
  store().openSubject('person', 'p1')
  store().openMeeting('first')
  // The second meeting takes the first one's place in the viewer, so a single close leads to the
  // person and not to "first".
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
  // The push closes the open account, and the view has to move along, as its page would have no
  // subject left to show.
  pushMe({ ...member('ann'), role: 'lead' } as CompanyMe)
  expect([view(), store().subject]).toEqual(['company', null])
})
