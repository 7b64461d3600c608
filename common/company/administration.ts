/*
 * Turns untyped data for the company console into typed values: members, invites, access levels,
 * emergency grants, the overview and usage. Larger readers are put together from small field
 * readers, and nested records and lists are read by the same means. Most types are derived from
 * their reader with ReturnType, so a renamed or added field changes both at once. Lists of allowed
 * values are constants, from which unions such as ConsolePage are derived too.
 */
import { isRecord } from '../values.ts'
import { dealFacts } from './deals.ts'
import { readAccountStatus } from './directory.ts'
import { readTeamMembership } from './identity.ts'
import { count, flag, list, oneOf, record, text } from './readers.ts'
import { type AccessLevel, accessLevels, type CompanyRole, companyRoles } from './roles.ts'

/** The pages of the console in the browser. */
export const consolePages = [
  'overview',
  'members',
  'teams',
  'access',
  'audit',
  'security',
  'deals',
  'emergency',
] as const
export type ConsolePage = (typeof consolePages)[number]

/**
 * Shared by members, invites and the access list, so that all three fall back to 'member' alike.
 */
const role = oneOf(companyRoles, 'member')

export const readMember = record({
  user_id: text,
  full_name: text,
  name: text,
  email: text,
  role,
  teams: list(readTeamMembership),
  joined_at: text,
  protected: flag,
})
export type CompanyMember = ReturnType<typeof readMember>

/**
 * Both fields are optional, so a change may carry just one. An empty `teams` list is a different
 * value from a missing one.
 */
export interface MemberChanges {
  role?: CompanyRole
  teams?: Array<{ teamId: string; isLead: boolean }>
}

export const readInvite = record({
  id: text,
  email: text,
  role,
  status: text,
  createdAt: text,
  expiresAt: text,
})
export type CompanyInvite = ReturnType<typeof readInvite>

/** `existing`: the address already had an open invite. */
export const readInviteResult = record({ email: text, inviteUrl: text, existing: flag, emailStatus: text })
export type InviteResult = ReturnType<typeof readInviteResult>

/**
 * Partial, since a role may have no default level.
 */
export type AccessDefaults = Partial<Record<CompanyRole, AccessLevel>>

/**
 * Goes through the known roles and not the keys of the value, so unknown roles are left out. A
 * value that is no record gives an empty object.
 */
function readAccessDefaults(value: unknown): AccessDefaults {
  const defaults: AccessDefaults = {}
  for (const each of companyRoles) {
    // The fallback is null here, so that a missing or unknown level can be told from a real one
    // and its role skipped.
    const level = isRecord(value) && oneOf(accessLevels, null)(value[each])
    if (level) defaults[each] = level
  }
  return defaults
}

/**
 * A member's level falls back to 'own', unlike the defaults above, where an unreadable level is
 * left out.
 */
export const readAccessList = record({
  defaults: readAccessDefaults,
  members: list(
    record({
      userId: text,
      name: text,
      email: text,
      role,
      teams: list(record({ name: text })),
      protected: flag,
      level: oneOf(accessLevels, 'own'),
      extraTeamIds: list(text),
      /** False when the role's default applies. */
      explicit: flag,
    }),
  ),
})
export type AccessList = ReturnType<typeof readAccessList>

export const emergencyActions = ['approve', 'deny', 'revoke'] as const
export type EmergencyAction = (typeof emergencyActions)[number]

/**
 * readEmergencyState reads `reason_type` as plain text and does not check it against this list.
 */
export const emergencyReasonTypes = [
  'harassment_investigation',
  'legal_request',
  'security_incident',
  'other',
] as const

/**
 * The fallback for a status is 'expired', so an unknown one is not shown as pending or active.
 */
export const readEmergencyState = record({
  grants: list(
    record({
      id: text,
      status: oneOf(['pending', 'active', 'denied', 'expired', 'revoked'], 'expired'),
      requester_name: text,
      meeting_owner_name: text,
      reason_type: text,
      reason_text: text,
      requested_at: text,
    }),
  ),
  canDecide: flag,
})
export type EmergencyState = ReturnType<typeof readEmergencyState>
export type EmergencyGrant = EmergencyState['grants'][number]

/**
 * Bare fields and not yet a reader: `notable` wraps them as they are, and `emergency` spreads them
 * and adds `reasonType`. A field added here reaches both lists.
 */
const loggedAction = { id: text, action: text, createdAt: text, actorKind: text, actorName: text }

/**
 * Stage and confidence use the readers from dealFacts, so a deal at risk follows the same rules
 * for these values as deals do there.
 */
export const readOverview = record({
  activity: list(record({ week: text, meetings: count, hours: count, active_people: count })),
  auditHighlights: record({
    last7Days: record({
      meeting_opens: count,
      ai_questions: count,
      ai_connections: count,
      emergency: count,
      admin_changes: count,
      visibility: count,
    }),
    notable: list(record(loggedAction)),
  }),
  topAccounts: list(
    record({
      accountId: text,
      nameJa: text,
      nameEn: text,
      status: readAccountStatus,
      meetings30d: count,
      meetingsTotal: count,
      ownerNameJa: text,
      ownerNameEn: text,
      lastMeetingAt: text,
    }),
  ),
  atRiskDeals: list(
    record({
      dealId: text,
      accountId: text,
      accountName: text,
      accountNameAlt: text,
      stage: dealFacts.stage,
      confidence: dealFacts.confidence,
      reasons: list(text),
      redacted: flag,
      nextStep: text,
    }),
  ),
  emergency: list(record({ ...loggedAction, reasonType: text })),
  directory: record({ people: count, onTavrine: count, accounts: count, contacts: count }),
})
export type AdminOverview = ReturnType<typeof readOverview>

/**
 * Only the count per team is read, for 30 days as the field's name has it.
 */
export const readUsage = record({
  by_team: list(record({ team_id: text, name: text, meetings_30d: count })),
})
export type CompanyUsage = ReturnType<typeof readUsage>
