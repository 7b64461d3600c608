/*
 * Puts together the operations that one signed-in account has on its company. One transport, bound
 * to the signal of the scope, and one identity are shared through the context by the groups of
 * operations. The identity also drives the queue of visibility choices that wait to be sent: news
 * about the account is pushed to the windows and then drains that queue. What the rest of the
 * application needs beyond the operations is returned beside them.
 */
import { succeeded } from '../../common/company/errors.ts'
import type { MeetingIndexEntry } from '../../common/meeting.ts'
import type { Tables } from '../accounts/backend-client.ts'
import type { AccountScope } from '../basics/account-scope.ts'
import { inBackground } from '../basics/in-background.ts'
import type { Push } from '../basics/push.ts'
import { type AdminDeps, adminOperations } from './admin-operations.ts'
import { consoleLinks } from './console-links.ts'
import type { CompanyContext, CompanyOperations } from './context.ts'
import { directoryOperations } from './directory-operations.ts'
import { CompanyIdentity } from './identity.ts'
import { meetingAccessOperations, readStoredChoices, storedVisibilityReader } from './meeting-access.ts'
import { type MeetingChat, meetingChatOperations } from './meeting-chat.ts'
import { meetingOperations } from './meeting-operations.ts'
import { memberOperations } from './member-operations.ts'
import type { PendingVisibilityFile } from './pending-visibility.ts'
import { recentMeetings } from './recent-meetings.ts'
import { streamOperations } from './streams.ts'
import { CompanyTransport, type TransportDeps } from './transport.ts'
import { visibilityQueue } from './visibility-queue.ts'

export interface CompanyClientDeps extends TransportDeps, AdminDeps {
  tables: (scope: { userId: string; signal: AbortSignal }) => Tables
  pending: PendingVisibilityFile
  /** Null for a meeting that isn't in the library. */
  isUploaded: (meetingId: string) => Promise<boolean | null>
  meetingChat: MeetingChat
  listMeetings: () => Promise<MeetingIndexEntry[]>
  openOutside: (address: string) => unknown
  push: Push
}

/** Everything that one account does with its company. Caches, requests and streams end with the scope. */
export function createCompanyClient(deps: CompanyClientDeps, scope: AccountScope) {
  const api = new CompanyTransport(deps, scope.signal)
  // `queue` is declared further down, so this callback must not run before the function has got
  // there; a call from within the constructor would throw.
  const identity = new CompanyIdentity(api, scope, me => {
    deps.push('company:meChanged', me)
    inBackground('company', 'pending visibility choices failed', queue.drainPendingVisibility)
  })
  // Set after the fact because the identity itself needs the transport. Nobody waits for the
  // refresh: the refused request returns its failure without it.
  api.onRoleRefused = () => void identity.refresh()
  const context: CompanyContext = { scope, api, identity }
  const member = memberOperations(context)
  const meetings = meetingOperations(context)
  // Called anew for each use, so it takes the user id that the scope has at that moment.
  const ownTables = () => deps.tables({ userId: scope.userId ?? '', signal: scope.signal })
  const storedVisibility = storedVisibilityReader(ownTables)
  const queue = visibilityQueue(context, {
    file: deps.pending,
    isUploaded: deps.isUploaded,
    storedVisibility,
    storedChoices: userId => readStoredChoices(ownTables(), userId),
    listMeetings: deps.listMeetings,
    setMyDefault: member.setMyDefault,
  })

  // With the same name in two groups the later one would silently win, so names have to be unique
  // across them.
  const operations = {
    ...member,
    ...meetings.operations,
    ...queue.operations,
    ...meetingAccessOperations(context, storedVisibility, queue.operations.pendingVisibility),
    ...directoryOperations(context),
    ...streamOperations(context, deps.push),
    ...meetingChatOperations(context, meetings.meetingForChat, deps.meetingChat, deps.push),
    ...adminOperations(context, deps),
    ...consoleLinks(context, deps.openOutside),
    // The inner name is the imported function: a property of an object literal isn't in scope in
    // its own body.
    recentMeetings: async () => succeeded(await recentMeetings(deps.listMeetings)),
  } satisfies CompanyOperations

  const { expectMeeting, closeMeetings, applyPendingVisibility } = queue
  return { scope, identity, operations, expectMeeting, closeMeetings, applyPendingVisibility }
}
