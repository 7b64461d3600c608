/*
 * Gives pages one table for everything about the user's company: identity, shared meetings,
 * directory, chats, administration, access, audit and policy. Members built with `operation`
 * answer a `CompanyResult`, while those built directly with `plainRequest` answer a bare value, so
 * callers must know which kind they hold. Neither kind is wrapped in an `IpcResult`. The listeners
 * carry what the main process pushes unasked, such as a changed identity or pieces of a chat
 * answer. For the chats, the page passes a `requestId` when it starts one and passes the same id
 * to cancel it.
 */
import type {
  AccessDefaults,
  AccessList,
  AdminOverview,
  CompanyInvite,
  CompanyMember,
  CompanyUsage,
  ConsolePage,
  EmergencyAction,
  EmergencyGrant,
  EmergencyState,
  InviteResult,
  MemberChanges,
} from '../common/company/administration.ts'
import type { AuditPage, AuditQuery, AuditRow } from '../common/company/audit.ts'
import type { CompanyChatMessage, CompanyChatPush } from '../common/company/chat-events.ts'
import type { CompanyDeal, DealAccount } from '../common/company/deals.ts'
import type {
  CompanyAccountDetail,
  CompanyContactDetail,
  CompanyPersonDetail,
  CompanyTeam,
  DirectoryAccount,
  DirectoryContact,
  DirectoryPeople,
  OrgChart,
} from '../common/company/directory.ts'
import type { CompanyResult } from '../common/company/errors.ts'
import type {
  Colleague,
  CompanyMe,
  CompanyNoticeList,
  CompanyPolicy,
  MyAccess,
} from '../common/company/identity.ts'
import type { CompanySubjectRef } from '../common/company/ids.ts'
import type {
  CategorySuggestion,
  CompanyMeeting,
  CompanyMeetingFilter,
  CompanyMeetingSummary,
  RecentMeetingGist,
} from '../common/company/meetings.ts'
import type { AccessLevel, CompanyRole } from '../common/company/roles.ts'
import type { MeetingVisibility, VisibilityChoice, VisibilityLevel } from '../common/company/visibility.ts'
import type { UiLanguage } from '../common/text-lookup.ts'
import { type Args, listener, plainRequest } from './contract.ts'

/** A request that answers a `CompanyResult`: pages branch on its code. */
const operation = <A extends Args, Data>(shape?: (...args: A) => A) =>
  plainRequest<A, CompanyResult<Data>>(undefined, shape)

/**
 * Shapes the optional flag into a tuple that holds a real boolean, for `me` and `deals`. `me()`
 * puts `[false]` on the channel and `me(true)` puts `[true]`, so the handler needs no case for a
 * missing argument. The comparison is strict on purpose of the result: any other truthy value, say
 * an event object when the function is handed over directly as a click handler, becomes false, and
 * neither forces anything nor has to cross to the main process. Replacing it with a plain
 * truthiness test would lose that.
 */
const onlyTrue = (force?: boolean): [boolean] => [force === true]

/**
 * Most channels follow from the member's name, so renaming a member renames its channel;
 * `onMeetingChatDelta` names its own, because the derived one would end in `meetingChatDelta`.
 * `operation` takes no channel at all, only a shape. Where a shape is given, it fills omitted
 * trailing arguments: `setAccess(['u1'], null)` crosses as `['u1'], null, []`, with the null level
 * left alone because it has a meaning of its own. `chatStart` and `openEmergency` likewise send
 * null for what is left out. Members without a shape, such as `audit` with its `limit`, pass their
 * arguments on as given.
 */
export const company = {
  me: plainRequest<[force?: boolean], CompanyMe>(undefined, onlyTrue),
  onMeChanged: listener<CompanyMe>(),
  myAccess: operation<[], MyAccess>(),
  colleagues: operation<[], Colleague[]>(),
  notifications: operation<[], CompanyNoticeList>(),
  /** Without ids, all of them. */
  markNotificationsRead: operation<[ids?: number[]], number>(),

  meetings: operation<[filter: CompanyMeetingFilter], CompanyMeetingSummary[]>(),
  meeting: operation<[meetingId: string], CompanyMeeting>(),
  recentMeetings: operation<[], RecentMeetingGist[]>(),
  deals: operation<[force?: boolean], CompanyDeal[]>(onlyTrue),
  accounts: operation<[], DealAccount[]>(),

  visibility: operation<[meetingId: string], MeetingVisibility>(),
  /** What waits for this meeting has changed, or is confirmed. */
  onVisibilityChanged: listener<string>(),
  setVisibility: operation<
    [meetingId: string, visibility: VisibilityLevel, teamId: string | null],
    { visibility: VisibilityLevel; teamId: string | null }
  >(),
  setParticipants: operation<[meetingId: string, userIds: string[]], string[]>(),
  queueVisibility: operation<[meetingId: string, choice: VisibilityChoice], 'applied' | 'queued'>(),
  /** Who may open the meetings that come to be from now on, however they do. */
  newMeetings: operation<[], VisibilityChoice>(),
  /** For this run of the application or, remembered, as the member's default. */
  chooseForNewMeetings: operation<[choice: VisibilityChoice, remember: boolean], VisibilityLevel>(),
  pendingVisibility: plainRequest<[meetingId: string], VisibilityChoice | null>(),
  myDefault: operation<[], { visibility: VisibilityLevel | null; orgDefault: VisibilityLevel }>(),
  setMyDefault: operation<[visibility: VisibilityLevel], VisibilityLevel>(),
  suggestCategory: operation<[meetingId: string], CategorySuggestion>(),
  setCategory: operation<
    [meetingId: string, category: string | null],
    { category: string | null; visibility: VisibilityLevel }
  >(),
  dismissSuggestion: operation<[meetingId: string], true>(),

  people: operation<[], DirectoryPeople>(),
  person: operation<[id: string, options: { lang: UiLanguage; insights: boolean }], CompanyPersonDetail>(),
  orgChart: operation<[], OrgChart>(),
  contacts: operation<[], DirectoryContact[]>(),
  contact: operation<[id: string], CompanyContactDetail>(),
  directoryAccounts: operation<[], DirectoryAccount[]>(),
  directoryAccount: operation<[id: string], CompanyAccountDetail>(),

  chatStart: plainRequest<
    [requestId: string, messages: CompanyChatMessage[], scope?: CompanySubjectRef | null],
    boolean
  >(undefined, (requestId, messages, scope) => [requestId, messages, scope ?? null]),
  /** Stops an agentic search too. */
  chatCancel: plainRequest<[requestId: string]>(),
  onChatEvent: listener<CompanyChatPush>(),
  agenticAvailable: plainRequest<[], boolean>(),
  agenticStart: plainRequest<[requestId: string, messages: CompanyChatMessage[]], boolean>(),
  onAgenticEvent: listener<CompanyChatPush>(),
  meetingChatStart: operation<
    [requestId: string, meetingId: string, question: string, messages: CompanyChatMessage[]],
    string
  >(),
  meetingChatCancel: plainRequest<[requestId: string]>(),
  onMeetingChatDelta: listener<{ requestId: string; delta: string }, 'company:meetingChatEvent'>(
    'company:meetingChatEvent',
  ),

  overview: operation<[], AdminOverview>(),
  usage: operation<[], CompanyUsage>(),
  openConsole: operation<[], true>(),
  openConsolePage: operation<[page: ConsolePage], true>(),

  members: operation<[], CompanyMember[]>(),
  updateMember: operation<[userId: string, changes: MemberChanges], true>(),
  removeMember: operation<[userId: string], true>(),
  transferOwnership: operation<[userId: string], true>(),
  invite: operation<[email: string, role: CompanyRole], InviteResult>(),
  invites: operation<[], CompanyInvite[]>(),
  resendInvite: operation<[inviteId: string], true>(),
  revokeInvite: operation<[inviteId: string], true>(),
  setupLink: operation<[], { setupUrl: string }>(),
  /** Returns the new link. */
  resetInvite: operation<[], string>(),

  teams: operation<[], CompanyTeam[]>(),
  /** Returns the new team's id. */
  createTeam: operation<[name: string], string>(),
  renameTeam: operation<[teamId: string, name: string], true>(),
  deleteTeam: operation<[teamId: string], true>(),

  accessList: operation<[], AccessList>(),
  /** A level of null returns them to their role's default. Answers how many were changed. */
  setAccess: operation<[userIds: string[], level: AccessLevel | null, extraTeamIds?: string[]], number>(
    (userIds, level, extraTeamIds) => [userIds, level, extraTeamIds ?? []],
  ),
  setAccessDefaults: operation<[defaults: AccessDefaults], true>(),

  audit: operation<[limit?: number], AuditRow[]>(),
  auditPage: operation<[query: AuditQuery], AuditPage>(),
  /** Returns the saved file, or null when the user cancelled. */
  exportAudit: operation<[query: AuditQuery], string | null>(),

  policy: operation<[], CompanyPolicy>(),
  updatePolicy: operation<[patch: Partial<CompanyPolicy>], CompanyPolicy | null>(),
  setEncryptionRule: operation<[required: boolean], true>(),
  emergencyGrants: operation<[], EmergencyGrant[]>(),
  emergencyState: operation<[], EmergencyState>(),
  decideEmergency: operation<[grantId: string, action: EmergencyAction], true>(),
  openEmergency: operation<[meetingId?: string | null], true>(meetingId => [meetingId ?? null]),
}
