/*
 * Answers what any member may ask about the company and their own place in it: identity and
 * rights, readable meetings, default visibility, notices, colleagues and teams. Handlers work on
 * the company document inside the call and change it in place. They save nothing themselves,
 * because the route writes the document back after the handler returns. A refusal ends the handler
 * at once, so checks stand before changes.
 */
import { isExecutiveRole } from '../../common/company/roles.ts'
import { normalizeVisibility, type VisibilityLevel } from '../../common/company/visibility.ts'
import { daysAgo, teamsOf } from './company.ts'
import { type Call, type Endpoints, refuse, rights } from './endpoint.ts'
import { levelOf, readable, refusalOf } from './meetings.ts'

export const isHolder = ({ company, me }: Call) =>
  company.policy.emergency_access_user_ids.includes(me.userId)

export function chosenVisibility({ body }: Call): VisibilityLevel {
  return normalizeVisibility(body.visibility) ?? refuse(400, 'invalid_visibility')
}

const noticesOf = ({ company, me }: Call) => company.notices.filter(({ userId }) => userId === me.userId)

export const memberEndpoints: Endpoints = {
  'GET /me': call => {
    const { company, me } = call
    return {
      enterprise: true,
      userId: me.userId,
      role: me.role,
      org: { name: company.name },
      can: { admin: rights.admin(me.role), oversee: rights.oversee(me.role) },
      emergencyHolder: isHolder(call),
      policy: company.policy,
      myDefault: me.myDefault,
      keyMode: call.usesZeroAccess(me.userId) ? 'e2ee' : 'standard',
    }
  },
  'GET /my-access': call => {
    const { company, me } = call
    const mine = readable(call)
    // Owners are compared by object identity, not by id. This works only while `me` and the
    // meetings' owners come from the same reading of the document.
    const others = mine.filter(({ owner }) => owner !== me)
    // `level` is what levelOf works out, while `explicit` tells whether a level is stored on the
    // member. ownMeetings is the remainder: 7 readable with 5 owned by others leaves 2.
    return {
      level: levelOf(company, me),
      explicit: me.level !== null,
      role: me.role,
      teams: teamsOf(company, me),
      extraTeams: company.teams.filter(({ id }) => me.extraTeamIds.includes(id)),
      readableMeetings: mine.length,
      ownMeetings: mine.length - others.length,
      othersMeetings: others.length,
      protectedMeetings: call.meetings.filter(meeting => refusalOf(call, meeting) === 'protected').length,
      restrictions: {
        categories: company.policy.restricted_categories,
        readsExecutive: isExecutiveRole(me.role),
        participantMeetings: others.filter(({ access }) => access.visibility === 'participants').length,
        emergencyHolder: isHolder(call),
        emergencyRequiresApproval: company.policy.emergency_requires_approval,
      },
    }
  },
  'GET /my-default': ({ company, me }) => ({
    visibility: me.myDefault,
    orgDefault: company.policy.default_visibility,
  }),
  'PUT /my-default': call => {
    const visibility = chosenVisibility(call)
    // An unknown visibility has already been refused with 400, so 403 here means a valid choice
    // that this role may not make.
    if (visibility === 'executive' && !isExecutiveRole(call.me.role)) refuse(403, 'executive_role_only')
    call.me.myDefault = visibility
    return { visibility }
  },
  'GET /colleagues': ({ company }) => ({
    colleagues: company.members.map(({ userId, name, email }) => ({ userId, name, email })),
  }),
  'GET /notifications': call => {
    // noticesOf filters into a new array, so reversing it leaves the stored order alone.
    const notifications = noticesOf(call).reverse()
    return { unread: notifications.filter(({ read_at }) => !read_at).length, notifications }
  },
  'POST /notifications': call => {
    const { ids } = call.body
    // Without an array of ids, all unread notices of this member are marked; an empty array marks
    // none. Notices read earlier keep their time and aren't counted: asking for two ids of which
    // one was read gives 1.
    const marked = noticesOf(call).filter(
      ({ id, read_at }) => !read_at && (!Array.isArray(ids) || ids.includes(id)),
    )
    for (const notice of marked) notice.read_at = daysAgo(0)
    return { marked: marked.length }
  },
  'GET /teams': ({ company }) => ({
    teams: company.teams.map(team => ({
      ...team,
      member_count: company.members.filter(({ teams }) => teams.some(({ teamId }) => teamId === team.id))
        .length,
    })),
  }),
}
