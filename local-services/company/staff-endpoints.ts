/*
 * Lets admins manage members, invites, teams and access levels, and lists members with their
 * access for those who oversee. Handlers look up and check what the request names, then change the
 * company in the call and log it; the route saves the result. Since other parts of the document
 * refer to members and teams by id, removing one also clears references to it.
 */
import { randomUUID } from 'node:crypto'
import { flag, list, oneOf, record, text } from '../../common/company/readers.ts'
import { accessLevels, type CompanyRole, companyRoles, grantableRoles } from '../../common/company/roles.ts'
import { isRecord } from '../../common/values.ts'
import { audit, daysAgo, type Member, makeOwner, teamsOf } from './company.ts'
import { type Call, type Endpoints, entryOf, memberById, refuse, teamById } from './endpoint.ts'
import { levelOf } from './meetings.ts'

const INVITE_DAYS = 14

/**
 * Checks against the owner's grantable roles first, then the caller's. So a role nobody can grant
 * gives 400, and one that only the owner can grant gives 403 to an admin.
 */
function grantedRole({ me, body }: Call): CompanyRole {
  const role = oneOf(grantableRoles('owner'), null)(body.role) ?? refuse(400, 'invalid_role')
  return grantableRoles(me.role).includes(role) ? role : refuse(403, 'owner_only')
}

/**
 * Protects admins from each other: only the owner may change or remove one. The owner's own entry
 * isn't covered here, so callers refuse that case first.
 */
function requireRankAbove({ me }: Call, member: Member): void {
  if (member.role === 'admin' && me.role !== 'owner') refuse(403, 'owner_only')
}

function teamName({ company, body }: Call): string {
  const name = text(body.name).trim() || refuse(400, 'invalid_name')
  // Case doesn't tell names apart. The team being renamed is skipped, so 'Sales' can become
  // 'sales', while a second team called 'SALES' is refused.
  const isTaken = company.teams.some(
    team => team.id !== body.id && team.name.toLowerCase() === name.toLowerCase(),
  )
  return isTaken ? refuse(409, 'duplicate_name') : name
}

const joinUrl = ({ url }: Call, token: string) => `${url.origin}/enterprise/join/${token}`

/**
 * Sets one level for several members, all or none. Every id is looked up and checked before the
 * first change, so one unknown member or an owner in the list refuses the whole request.
 */
function setAccess(call: Call, userIds: unknown[]) {
  const { company, me, body } = call
  // Null is a valid wish that clears the member's own level. It is tested apart because oneOf also
  // gives null for a value it doesn't know.
  const level =
    body.level === null ? null : (oneOf(accessLevels, null)(body.level) ?? refuse(400, 'invalid_level'))
  // Extra teams belong to 'teams_plus' alone; setting another level empties the list, and they
  // don't return with a later change back.
  const extraTeamIds = level === 'teams_plus' ? list(id => teamById(company, id).id)(body.extraTeamIds) : []
  const members = userIds.map(id => memberById(company, id))
  if (members.some(({ role }) => role === 'owner')) refuse(403, 'forbidden')
  for (const member of members) {
    Object.assign(member, { level, extraTeamIds })
    audit(company, me, 'access.set', 'user', member.userId)
  }
  return { updated: members.length }
}

/**
 * The member is spread first so that the entries after it win: `teams` and `level` become the
 * worked-out values, while `explicit` still looks at the stored level.
 */
const membersOf = ({ company, usesZeroAccess }: Call) =>
  company.members.map(member => ({
    ...member,
    user_id: member.userId,
    joined_at: member.joinedAt,
    teams: teamsOf(company, member),
    protected: usesZeroAccess(member.userId),
    level: levelOf(company, member),
    explicit: member.level !== null,
  }))

export const staffLists: Endpoints = {
  'GET /members': call => ({ members: membersOf(call) }),
  'GET /access': call => ({ defaults: call.company.defaults, members: membersOf(call) }),
}

/** Members, invites, teams and access levels. */
export const staffChanges: Endpoints = {
  'PATCH /members': call => {
    const { company, me, body } = call
    const member = memberById(company, body.userId)
    if (member.role === 'owner') refuse(400, 'owner_role_fixed')
    requireRankAbove(call, member)
    // A missing role keeps the present one and skips the grant check, so an admin can change
    // somebody's teams alone.
    const role = body.role === undefined ? member.role : grantedRole(call)
    // Stored teams take the same path as sent ones. This works because deleting a team also takes
    // it out of every member; a leftover id would be refused here.
    const teams = list(record({ teamId: id => teamById(company, id).id, isLead: flag }))(
      body.teams ?? member.teams,
    )
    Object.assign(member, { role, teams })
    audit(company, me, 'member.update', 'user', member.userId)
  },
  'DELETE /members': call => {
    const { company, me, url } = call
    const member = memberById(company, url.searchParams.get('userId'))
    if (member.role === 'owner') refuse(400, 'cannot_remove_owner')
    if (member === me) refuse(400, 'cannot_remove_self')
    requireRankAbove(call, member)
    // The log call gets only an id, so it is made while the member can still be found in the
    // company.
    audit(company, me, 'member.remove', 'user', member.userId)
    company.members = company.members.filter(each => each !== member)
    // An id left behind would block later policy changes, since updatePolicy looks up every
    // emergency holder among the members.
    company.policy.emergency_access_user_ids = company.policy.emergency_access_user_ids.filter(
      id => id !== member.userId,
    )
  },
  'POST /owner/transfer': ({ company, me, body }) => {
    // The route lets admins through, so the stricter rule has to stand here.
    if (me.role !== 'owner') refuse(403, 'owner_only')
    const next = memberById(company, body.userId)
    makeOwner(company, next)
    audit(company, me, 'member.owner_transfer', 'user', next.userId)
  },
  'POST /members/invite': call => {
    const { company, me, body } = call
    const email = text(body.email).toLowerCase()
    if (!/^[^@\s]+@[^@\s]+\.[^@\s]+$/.test(email)) refuse(400, 'invalid_email')
    const role = grantedRole(call)
    // Addresses are put in lower case before they are stored and compared, so a second invite to
    // the same one finds the first. It is then reused with its id, and the link stays the same.
    const existing = company.invites.find(invite => invite.email === email)
    // daysAgo with a negative number lies ahead: -14 sets the expiry two weeks from now.
    const invite = existing ?? {
      id: randomUUID(),
      email,
      role,
      createdAt: daysAgo(0),
      expiresAt: daysAgo(-INVITE_DAYS),
    }
    if (!existing) company.invites.push(invite)
    // Has to come before the role is overwritten below. Inviting a member again as lead is logged;
    // repeating the same role isn't.
    if (!existing || existing.role !== role) audit(company, me, 'member.invite', 'invite', invite.id)
    invite.role = role
    return {
      email,
      inviteUrl: joinUrl(call, invite.id),
      existing: Boolean(existing),
      emailStatus: 'no_mail_path',
    }
  },
  'GET /members/invites': ({ company }) => ({
    invites: company.invites.map(invite => ({
      ...invite,
      status: invite.expiresAt < daysAgo(0) ? 'expired' : 'pending',
    })),
  }),
  // there is no mail service to send it with
  'POST /members/invites/:id/resend': call =>
    entryOf(call.company.invites, call) && refuse(503, 'server_not_configured'),
  'DELETE /members/invites/:id': call => {
    const revoked = entryOf(call.company.invites, call)
    audit(call.company, call.me, 'member.invite_revoke', 'invite', call.id)
    call.company.invites = call.company.invites.filter(invite => invite !== revoked)
  },
  'GET /members/invite': call => ({ setupUrl: joinUrl(call, call.company.setupToken) }),
  'POST /members/invite/reset': call => {
    // The link is built from this token, so the one handed out before no longer matches the
    // company.
    call.company.setupToken = randomUUID()
    audit(call.company, call.me, 'member.setup_link_reset')
    return { inviteUrl: joinUrl(call, call.company.setupToken) }
  },
  'POST /teams': call => {
    const team = { id: randomUUID(), name: teamName(call) }
    call.company.teams.push(team)
    audit(call.company, call.me, 'team.create', 'team', team.id)
    return { id: team.id }
  },
  'PATCH /teams': call => {
    const team = teamById(call.company, call.body.id)
    // The new name is checked before it is assigned; a refusal leaves the old one in place.
    team.name = teamName(call)
    audit(call.company, call.me, 'team.rename', 'team', team.id)
  },
  'DELETE /teams': ({ company, me, url }) => {
    const { id } = teamById(company, url.searchParams.get('id'))
    audit(company, me, 'team.delete', 'team', id)
    company.teams = company.teams.filter(team => team.id !== id)
    // Members keep team ids in two places, as their own teams and as extra ones to read, and both
    // must be cleared.
    for (const member of company.members) {
      member.teams = member.teams.filter(({ teamId }) => teamId !== id)
      member.extraTeamIds = member.extraTeamIds.filter(teamId => teamId !== id)
    }
    for (const access of Object.values(company.access)) {
      // a removed member's may come from a version that didn't store them
      if (!access.teamIds?.includes(id)) continue
      access.teamId = null
      access.teamIds = access.teamIds.filter(teamId => teamId !== id)
      // With teams A and B, deleting A leaves the meeting to B. If A was the only one, it narrows
      // to participants with an empty list instead of pointing to no team.
      if (access.visibility === 'team' && access.teamIds.length === 0)
        Object.assign(access, { visibility: 'participants', participants: [] })
    }
  },
  'PUT /access': call => setAccess(call, [call.body.userId]),
  'POST /access': call => setAccess(call, list(text)(call.body.userIds)),
  'PUT /access/defaults': ({ company, me, body }) => {
    const given = isRecord(body.defaults) ? body.defaults : {}
    // Goes through the known roles, not the sent keys. All roles therefore need a valid level in
    // one request, unknown keys are ignored, and the defaults are replaced as a whole.
    const levels = companyRoles.map(role => [
      role,
      oneOf(accessLevels, null)(given[role]) ?? refuse(400, 'invalid_defaults'),
    ])
    company.defaults = Object.fromEntries(levels)
    audit(company, me, 'access.defaults')
  },
}
