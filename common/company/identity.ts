/*
 * Reads what the backend says about the signed-in user: membership with the company's policy,
 * access to meetings, colleagues and notices. `readMe` first decides whether there is a membership
 * at all, and only then runs `readMember`. The result is a union told apart by `enterprise`, so
 * code has to check that before it touches the role or the policy.
 */
import { isRecord } from '../values.ts'
import { readCategory } from './categories.ts'
import { count, flag, list, oneOf, orNull, record, text } from './readers.ts'
import { accessLevels, companyRoles } from './roles.ts'
import { normalizeVisibility } from './visibility.ts'

export const readPolicy = record({
  default_visibility: normalizeVisibility,
  allow_external_share: flag,
  consent_reminder: flag,
  retention_days: orNull(count),
  mcp_enabled: flag,
  require_readable_encryption: flag,
  emergency_access_user_ids: list(text),
  emergency_requires_approval: flag,
  restricted_categories: list(readCategory),
})
export type CompanyPolicy = ReturnType<typeof readPolicy>

/** Null keeps meetings forever. */
export const retentionChoices = [null, 365, 730, 1095, 1825] as const

const readMember = record({
  // The literal type lets `enterprise` tell the union's members apart. The answer's value isn't
  // used, as `readMe` has already checked it.
  enterprise: () => true as const,
  userId: text,
  role: oneOf(companyRoles, null),
  org: record({ name: text }),
  can: record({ admin: flag, oversee: flag }),
  emergencyHolder: flag,
  policy: readPolicy,
  myDefault: normalizeVisibility,
  /** "e2ee" when nobody else can open this member's meetings, whatever their visibility. */
  keyMode: text,
})
export type MemberMe = ReturnType<typeof readMember>

/** The signed-in user as the company knows them. */
export type CompanyMe = MemberMe | { enterprise: false }

/**
 * One shared object is returned for each non-member, so it must not be changed in place.
 */
export const NOT_A_MEMBER: CompanyMe = { enterprise: false }

export function readMe(answer: unknown): CompanyMe {
  // `enterprise` must be exactly true and `org` present; 1, 'true' or a member without an
  // organisation gives `NOT_A_MEMBER`.
  return isRecord(answer) && answer.enterprise === true && answer.org ? readMember(answer) : NOT_A_MEMBER
}

export const readTeamMembership = record({ id: text, name: text, is_lead: flag })

export const readMyAccess = record({
  level: oneOf(accessLevels, 'own'),
  explicit: flag,
  role: oneOf(companyRoles, 'member'),
  teams: list(readTeamMembership),
  extraTeams: list(record({ id: text, name: text })),
  readableMeetings: count,
  ownMeetings: count,
  othersMeetings: count,
  protectedMeetings: count,
  restrictions: orNull(
    record({
      categories: list(readCategory),
      readsExecutive: flag,
      participantMeetings: count,
      emergencyHolder: flag,
      emergencyRequiresApproval: flag,
    }),
  ),
})
export type MyAccess = ReturnType<typeof readMyAccess>

export const readColleague = record({ userId: text, name: text, email: text })
export type Colleague = ReturnType<typeof readColleague>

/**
 * `id` is read as a number here, unlike the text ids of teams and categories.
 */
const readNotice = record({
  id: count,
  kind: text,
  detail: record({
    meeting_date: text,
    requester_name: text,
    reason_type: text,
    reason_text: text,
    category: text,
    meeting_owner_name: text,
    expires_at: text,
  }),
  email_status: text,
  read_at: orNull(text),
  created_at: text,
})
export type CompanyNotice = ReturnType<typeof readNotice>

export const readNotices = record({ unread: count, notifications: list(readNotice) })
export type CompanyNoticeList = ReturnType<typeof readNotices>
