/*
 * Turns what a page asks of the company's administration into requests to the backend, and the
 * answers into typed results. Arguments are cut to size or replaced by a default first, and a
 * reader then shapes the answer; requests whose answer carries nothing of interest share one
 * helper. An argument that can't be used gives a failure before anything is sent. Nothing is kept
 * here between calls: account, transport and identity come with the context, the language of
 * letters and the file dialog with the dependencies.
 */
import {
  emergencyActions,
  readAccessList,
  readEmergencyState,
  readInvite,
  readInviteResult,
  readMember,
  readOverview,
  readUsage,
} from '../../common/company/administration.ts'
import { readAuditPage } from '../../common/company/audit.ts'
import { readTeam } from '../../common/company/directory.ts'
import { failed, succeeded } from '../../common/company/errors.ts'
import { readPolicy } from '../../common/company/identity.ts'
import { count, field, flag, list, orNull, record, text } from '../../common/company/readers.ts'
import { grantableRoles } from '../../common/company/roles.ts'
import type { UiLanguage } from '../../common/text-lookup.ts'
import { isRecord } from '../../common/values.ts'
import { replaceFile } from '../basics/atomic-file.ts'
import { logError } from '../basics/error-log.ts'
import { objectOf, pathSegment, shortText, shortTexts } from './arguments.ts'
import { type CompanyContext, type CompanyOperations, refreshingMe } from './context.ts'
import { auditQuery, wholeBetween } from './queries.ts'
import { done, mapResult, type RequestOptions } from './transport.ts'

/**
 * Counts ids as given, blank ones included, because the list is cut before the blanks are dropped.
 */
const MAX_ACCESS_BATCH = 500
const DEFAULT_AUDIT_ROWS = 60

export interface AdminDeps {
  /** Of invites. */
  letterLanguage: () => UiLanguage
  /** Proposes the file name to the user; null when they cancel. */
  chooseCsvPath: (fileName: string) => Promise<string | null>
}

/** Members, invites, teams, access levels, the audit log, the policy and emergency access. */
export function adminOperations(context: CompanyContext, { letterLanguage, chooseCsvPath }: AdminDeps) {
  const { api } = context
  const change = (method: RequestOptions['method'], path: string, body?: object) =>
    api.request(path, done, { method, body })
  // For ids that become part of the path. One that `pathSegment` turns down, such as "..", would
  // lead to another route, so it fails as not found and no request is made.
  const withId = async (id: string, send: (segment: string) => ReturnType<typeof change>) => {
    const segment = pathSegment(id)
    return segment ? send(segment) : failed('not_found', 404)
  }
  // For ids in a query, where "." and ".." can't change the route and encoding is enough.
  const encoded = (id: string) => encodeURIComponent(shortText(id))
  const emergencyState = () => api.request('/emergency', readEmergencyState)

  return {
    overview: () => api.request('/overview', readOverview),
    // The figures may come wrapped in `usage` or as the answer itself; both forms are read.
    usage: () =>
      api.request('/usage', answer => readUsage(isRecord(answer) && answer.usage ? answer.usage : answer)),

    members: () => api.request('/members', field('members', list(readMember))),
    updateMember: (userId, changes) => {
      const { role, teams } = objectOf(changes)
      // Without a list this stays undefined and drops out of the JSON body, so a change of role
      // alone says nothing about teams. An empty list is sent as such.
      const memberships = Array.isArray(teams)
        ? teams.map(objectOf).map(team => ({ teamId: shortText(team.teamId), isLead: flag(team.isLead) }))
        : undefined
      return refreshingMe(
        context,
        change('PATCH', '/members', { userId: shortText(userId), role, teams: memberships }),
      )
    },
    removeMember: userId => change('DELETE', `/members?userId=${encoded(userId)}`),
    transferOwnership: userId =>
      refreshingMe(context, change('POST', '/owner/transfer', { userId: shortText(userId) })),

    // The role is checked against what an owner may grant, whoever invites. Anything else becomes
    // "member", even "owner" itself.
    invite: (email, role) =>
      api.request('/members/invite', readInviteResult, {
        method: 'POST',
        body: {
          email: shortText(email).trim(),
          role: grantableRoles('owner').includes(role) ? role : 'member',
          lang: letterLanguage(),
        },
      }),
    invites: () => api.request('/members/invites', field('invites', list(readInvite))),
    resendInvite: inviteId =>
      withId(inviteId, id => change('POST', `/members/invites/${id}/resend`, { lang: letterLanguage() })),
    revokeInvite: inviteId => withId(inviteId, id => change('DELETE', `/members/invites/${id}`)),
    // Reads from the same route that `invite` posts to.
    setupLink: () => api.request('/members/invite', record({ setupUrl: text })),
    resetInvite: () => api.request('/members/invite/reset', field('inviteUrl', text), { method: 'POST' }),

    teams: () => api.request('/teams', field('teams', list(readTeam))),
    createTeam: name =>
      api.request('/teams', field('id', text), { method: 'POST', body: { name: shortText(name).trim() } }),
    renameTeam: (teamId, name) =>
      change('PATCH', '/teams', { id: shortText(teamId), name: shortText(name).trim() }),
    deleteTeam: teamId => change('DELETE', `/teams?id=${encoded(teamId)}`),

    accessList: () => api.request('/access', readAccessList),
    setAccess: async (given, level, extraTeamIds) => {
      const userIds = shortTexts(given).slice(0, MAX_ACCESS_BATCH).filter(Boolean)
      if (userIds.length === 0) return failed('invalid_user')
      // An undefined level would vanish from the JSON body; null is sent in so many words.
      const access = { level: level ?? null, extraTeamIds: shortTexts(extraTeamIds) }
      // The route takes one person by PUT with `userId` and several by POST with `userIds`. Of
      // "a", "" and "b" two are left, so that goes out as a POST.
      const options: RequestOptions =
        userIds.length === 1
          ? { method: 'PUT', body: { userId: userIds[0], ...access } }
          : { method: 'POST', body: { userIds, ...access } }
      // Where the answer has no readable count, the number of people sent stands in for it.
      const updated = field('updated', value => orNull(count)(value) ?? userIds.length)
      return refreshingMe(context, api.request('/access', updated, options))
    },
    setAccessDefaults: defaults =>
      refreshingMe(context, change('PUT', '/access/defaults', { defaults: objectOf(defaults) })),

    // A limit of 0.5 is cut to 0 and so becomes the default of 60, while 1000 is held at 200.
    audit: limit =>
      api.request(
        `/audit?limit=${wholeBetween(Math.trunc(count(limit)) || DEFAULT_AUDIT_ROWS, 1, 200)}`,
        page => readAuditPage(page).rows,
      ),
    auditPage: query => api.request(`/audit${auditQuery(objectOf(query))}`, readAuditPage),
    // The log is fetched before the dialog opens, so a refused request never asks the user for a
    // file name. The date in the name is that of UTC, which near midnight can differ from the
    // local day.
    exportAudit: async query => {
      const csv = await api.requestText(`/audit${auditQuery(objectOf(query), 'csv')}`)
      if (!csv.ok) return csv
      try {
        const path = await chooseCsvPath(`tavrine-audit-${new Date().toISOString().slice(0, 10)}.csv`)
        // A cancelled dialog writes nothing and still succeeds, with null as its data; a saved
        // file gives its path.
        if (path) await replaceFile(path, csv.data)
        return succeeded(path)
      } catch (error) {
        logError('company', 'the audit log could not be saved', error)
        return failed('unavailable')
      }
    },

    policy: () => api.request('/policy', field('policy', readPolicy)),
    updatePolicy: patch =>
      refreshingMe(
        context,
        api.request('/policy', field('policy', orNull(readPolicy)), {
          method: 'PATCH',
          body: objectOf(patch),
        }),
      ),
    setEncryptionRule: required => change('PUT', '/policy/encryption', { required: flag(required) }),

    emergencyState,
    emergencyGrants: async () => mapResult(await emergencyState(), ({ grants }) => grants),
    // The action is checked before the id, and either one can fail without a request.
    decideEmergency: async (grantId, action) =>
      emergencyActions.includes(action)
        ? withId(grantId, id => change('POST', `/emergency/${id}`, { action }))
        : failed('invalid_action'),
  } satisfies CompanyOperations
}
