/*
 * Keeps the sample company as one JSON document in an SQLite row and offers small helpers that
 * work on it in memory. A caller reads the document, lets helpers such as `audit` or `makeOwner`
 * change the object in place, and then passes that same object to `write`. Until then nothing is
 * saved, so a change made to a copy, or after the write, is lost.
 */
import type { DatabaseSync } from 'node:sqlite'
import { DAY_MS } from '../../common/clock.ts'
import type { CompanyInvite, EmergencyGrant } from '../../common/company/administration.ts'
import type { CompanyNotice, CompanyPolicy } from '../../common/company/identity.ts'
import type { AccessLevel, CompanyRole } from '../../common/company/roles.ts'
import type { VisibilityLevel } from '../../common/company/visibility.ts'

export interface Member {
  userId: string
  name: string
  email: string
  role: CompanyRole
  teams: Array<{ teamId: string; isLead: boolean }>
  joinedAt: string
  /** Null while the role's default applies. */
  level: AccessLevel | null
  /**
   * Counts only while the member's level is 'teams_plus'.
   */
  extraTeamIds: string[]
  myDefault: VisibilityLevel | null
}

export interface MeetingAccess {
  visibility: VisibilityLevel
  /** As the owner named it. */
  teamId: string | null
  /** That team, else the owner's teams when they chose: whoever joins another takes no meeting along. */
  teamIds: string[]
  category: string | null
  suggestionState: 'pending' | 'confirmed' | 'dismissed' | null
  /**
   * User ids that may read whatever the visibility says, unless the meeting is protected.
   */
  participants: string[]
}

export interface AuditEntry {
  id: number
  created_at: string
  actor_id: string
  actor_name: string
  actor_email: string
  actor_kind: 'user' | 'ai' | 'system'
  action: string
  target_type: string
  target_id: string
  /** As it was called then: who was removed stands in no list any more. */
  target_name: string
}

/** Everything of the sample company that can be changed. */
export interface Company {
  name: string
  teams: Array<{ id: string; name: string }>
  members: Member[]
  /**
   * The level for each role, used for members whose own `level` is null.
   */
  defaults: Record<CompanyRole, AccessLevel>
  policy: CompanyPolicy
  invites: Array<Omit<CompanyInvite, 'status'>>
  setupToken: string
  /** By meeting id. */
  access: Record<string, MeetingAccess>
  grants: Array<EmergencyGrant & { requesterId: string; meetingId: string }>
  notices: Array<Omit<CompanyNotice, 'detail'> & { userId: string; detail: Partial<CompanyNotice['detail']> }>
  /** Oldest first. */
  audit: AuditEntry[]
}

/** One document, read anew for each request: the command that joins an account writes it from another process. */
export class CompanyDocument {
  readonly #database: DatabaseSync

  constructor(database: DatabaseSync) {
    this.#database = database
    database.exec(
      'CREATE TABLE IF NOT EXISTS sample_company (id INTEGER PRIMARY KEY, document TEXT NOT NULL)',
    )
  }

  /** Null until somebody has joined. */
  read(): Company | null {
    const row = this.#database.prepare('SELECT document FROM sample_company').get()
    return row ? JSON.parse(String(row.document)) : null
  }

  write(company: Company): void {
    // The whole document is replaced, so a read and the write based on it belong in one
    // transaction. The fixed id 1 keeps the table at a single row, and an unchanged text leaves
    // that row alone.
    const document = JSON.stringify(company)
    this.#database
      .prepare(
        'INSERT INTO sample_company VALUES (1, ?1) ON CONFLICT DO UPDATE SET document = ?1 WHERE document != ?1',
      )
      .run(document)
  }
}

/**
 * ISO strings in UTC sort as text in order of time, which the meeting list relies on; `daysAgo(0)`
 * is now.
 */
export const daysAgo = (days: number) => new Date(Date.now() - days * DAY_MS).toISOString()

/**
 * The target's name is looked up at the moment of the call, so a removal has to be logged while
 * the target is still in its list. A target that is no member, team or invite, such as a meeting,
 * gets ''.
 */
export function audit(company: Company, actor: Member, action: string, targetType = '', targetId = ''): void {
  company.audit.push({
    id: company.audit.length + 1,
    created_at: daysAgo(0),
    actor_id: actor.userId,
    actor_name: actor.name,
    actor_email: actor.email,
    actor_kind: 'user',
    action,
    target_type: targetType,
    target_id: targetId,
    target_name:
      company.members.find(({ userId }) => userId === targetId)?.name ??
      company.teams.find(({ id }) => id === targetId)?.name ??
      company.invites.find(({ id }) => id === targetId)?.email ??
      '',
  })
}

export function notify(
  company: Company,
  userId: string,
  kind: string,
  detail: Company['notices'][number]['detail'],
): void {
  // Ids count up from 1 and stay unique as long as entries are only appended.
  const id = company.notices.length + 1
  company.notices.push({
    id,
    userId,
    kind,
    detail,
    email_status: 'no_mail_path',
    read_at: null,
    created_at: daysAgo(0),
  })
}

/**
 * The result follows the order of the company's teams, not the member's, and drops memberships of
 * teams that no longer exist.
 */
export function teamsOf(company: Company, member: Member) {
  return company.teams.flatMap(team => {
    const membership = member.teams.find(({ teamId }) => teamId === team.id)
    return membership ? { ...team, is_lead: membership.isLead } : []
  })
}

export function makeOwner(company: Company, next: Member): void {
  // Demoting comes first: if `next` already is the owner, they become admin here and owner again
  // below. `next` must be the object in `members`, as it is changed in place.
  for (const member of company.members) if (member.role === 'owner') member.role = 'admin'
  Object.assign(next, { role: 'owner', level: null })
}
