/*
 * Serves the oversight console: a summary of activity, usage by team, the audit log, the policy
 * and emergency grants. Reading and changing are exported as separate tables, because the routes
 * ask for a different right for each. The log is stored oldest first and turned round on a copy
 * for display. Changes check the whole request first, then alter the company in the call, then add
 * a log entry.
 */
import { isDeepStrictEqual } from 'node:util'
import { eventFamily } from '../../common/company/audit.ts'
import { findCategory, MAX_CATEGORIES } from '../../common/company/categories.ts'
import { type CompanyPolicy, readPolicy } from '../../common/company/identity.ts'
import { isCategoryId } from '../../common/company/ids.ts'
import { MAX_EMERGENCY_HOLDERS } from '../../common/company/roles.ts'
import { visibilityRank } from '../../common/company/visibility.ts'
import { type AuditEntry, audit, notify } from './company.ts'
import { accountFacts, meetingsWith, peopleOf } from './directory.ts'
import { type Call, type Endpoints, entryOf, memberById, refuse, rights } from './endpoint.ts'
import { ageInDays, weeklyActivity } from './meetings.ts'
import { sampleAccounts, sampleContacts } from './sample-directory.ts'

/**
 * The thirtieth day still counts. An unreadable date would give a comparison with NaN, which is
 * false.
 */
const ofLast30Days = ({ date }: { date: string }) => ageInDays(date) <= 30

function overview(call: Call) {
  // toReversed copies the log; reversing in place would change the order of the stored document,
  // which is written back after the call.
  const log = call.company.audit.toReversed().map(entry => ({
    id: entry.id,
    action: entry.action,
    createdAt: entry.created_at,
    actorKind: entry.actor_kind,
    actorName: entry.actor_name,
  }))
  // Counts by the prefix of the action, with the seventh day included. The patterns carry no g
  // flag, so `test` keeps no position between entries.
  const thisWeek = (pattern: RegExp) =>
    log.filter(({ action, createdAt }) => pattern.test(action) && ageInDays(createdAt) <= 7).length
  const accounts = sampleAccounts.map(account => accountFacts(call, account))
  const people = peopleOf(call)
  return {
    activity: weeklyActivity(call.meetings),
    auditHighlights: {
      last7Days: {
        meeting_opens: thisWeek(/^meeting\.open/),
        ai_questions: thisWeek(/^(company|agentic)\./),
        ai_connections: thisWeek(/^mcp\./),
        emergency: thisWeek(/^emergency\./),
        admin_changes: thisWeek(/^(member|team|access|policy)\./),
        visibility: thisWeek(/^meeting\.visibility/),
      },
      notable: log.filter(({ action }) => !/^(meeting\.open|company\.)/.test(action)).slice(0, 8),
    },
    topAccounts: accounts.map(account => ({
      ...account,
      accountId: account.id,
      meetings30d: meetingsWith(call, account.id).filter(ofLast30Days).length,
      meetingsTotal: meetingsWith(call, account.id).length,
      lastMeetingAt: account.lastReadableMeetingAt,
    })),
    atRiskDeals: accounts
      .filter(({ deal }) => deal.confidence < 50)
      .map(({ id, deal }) => ({
        ...deal,
        dealId: id,
        accountId: id,
        accountName: deal.account_name,
        accountNameAlt: deal.account_name_alt,
        reasons: ['low_confidence'],
        nextStep: deal.next_step,
      })),
    emergency: log.filter(({ action }) => eventFamily(action) === 'emergency'),
    directory: {
      people: people.length,
      onTavrine: people.filter(({ onTavrine }) => onTavrine).length,
      accounts: accounts.length,
      contacts: sampleContacts.length,
    },
  }
}

/**
 * Keyed by the name of a query parameter. Both arguments stay strings as they came from the
 * address, so a filter on a number has to convert its own.
 */
const auditFilters: Record<string, (entry: AuditEntry, wanted: string) => boolean> = {
  action: ({ action }, family) => eventFamily(action) === family,
  actor: ({ actor_id }, userId) => actor_id === userId,
  kind: ({ actor_kind }, kind) => actor_kind === kind,
  // Times are compared as text. That matches their order in time only while both sides use one
  // sortable format, such as ISO 8601 in UTC.
  since: ({ created_at }, time) => created_at >= time,
  until: ({ created_at }, time) => created_at <= time,
  // Strictly smaller, so the last row of one page isn't repeated as the first of the next.
  before: ({ id }, cursor) => id < Number(cursor),
}
const csvColumns = [
  'created_at',
  'actor_name',
  'actor_email',
  'actor_kind',
  'action',
  'target_type',
  'target_id',
  'target_name',
] as const

/** A spreadsheet would run a cell that begins like a formula. Entries of older versions lack the last one. */
const csvCell = (value = '') => `"${value.replace(/^[=+\-@]/, "'$&").replaceAll('"', '""')}"`

function auditLog({ company, url }: Call) {
  const query = url.searchParams
  // An entry must pass all the filters given. Names without a filter, such as `format` and
  // `limit`, count as passed. The filtered array is new, so `reverse` doesn't touch the log.
  const found = company.audit
    .filter(entry => [...query].every(([name, wanted]) => auditFilters[name]?.(entry, wanted) ?? true))
    .reverse()
  // The export is taken before paging, so it holds every match whatever `limit` says.
  if (query.get('format') === 'csv') {
    const lines = [csvColumns, ...found.map(entry => csvColumns.map(column => csvCell(entry[column])))]
    return new Response(lines.map(cells => `${cells.join(',')}\r\n`).join(''), {
      headers: { 'Content-Type': 'text/csv' },
    })
  }
  const rows = found.slice(0, Number(query.get('limit') ?? 100))
  // The cursor is the id of the last row while more remain, to be sent back as `before`. With 250
  // matches and the default limit, two pages of 100 carry a cursor and the last 50 come with null.
  // Paging relies on ids that grow in log order.
  return { rows, nextBefore: rows.length < found.length ? rows.at(-1)?.id : null }
}

/**
 * Applies a partial change to the policy. All checks run on a merged copy, and company.policy is
 * replaced only after the last of them, so the access loop below works with accepted values.
 */
function updatePolicy({ company, me }: Call, patch: Record<string, unknown>): CompanyPolicy {
  const wished = { ...company.policy, ...patch }
  // readPolicy returns the policy as it understands it. The result is compared with the wish
  // below, so a value it would alter or drop is refused instead of being quietly corrected.
  const policy = readPolicy(wished)
  const categories = policy.restricted_categories
  // A null retention_days counts as 1 and passes, while 0 fails. Category ids must be unique:
  // findIndex gives the first place of an id, so a repeat at index 2 of the id at index 0 compares
  // 0 with 2 and fails.
  const isValid =
    Object.keys(patch).every(name => name in company.policy) &&
    isDeepStrictEqual(policy, wished) &&
    policy.default_visibility !== null &&
    (policy.retention_days ?? 1) > 0 &&
    categories.length <= MAX_CATEGORIES &&
    categories.every(({ id }, i) => isCategoryId(id) && categories.findIndex(other => other.id === id) === i)
  if (!isValid) refuse(400, 'invalid_policy')
  // Naming the field is enough to need the owner, even if its value stays the same.
  if ('emergency_requires_approval' in patch && me.role !== 'owner') refuse(403, 'owner_only')
  if (policy.emergency_access_user_ids.length > MAX_EMERGENCY_HOLDERS) refuse(400, 'too_many')
  // The result is dropped; the call is there to refuse an id that belongs to no member.
  for (const userId of policy.emergency_access_user_ids) memberById(company, userId)
  company.policy = policy
  // A category's limit also applies to meetings already filed under it. Access ranked above the
  // limit comes down to it, and lower access stays as it is. The former value is overwritten, so
  // loosening the limit later doesn't bring it back.
  for (const access of Object.values(company.access)) {
    const limit = findCategory(categories, access.category)?.visibility
    if (limit && visibilityRank[access.visibility] > visibilityRank[limit]) access.visibility = limit
  }
  audit(company, me, 'policy.update')
  return policy
}

/**
 * Moves a grant from pending to active or denied, or from active to revoked. Nothing here leads
 * out of denied or revoked, so a repeated decision gets 409.
 */
function decideEmergency(call: Call) {
  const { company, me, meetings, body } = call
  const grant = entryOf(company.grants, call)
  if (body.action === 'revoke') {
    if (grant.status !== 'active') refuse(409, 'not_active')
    grant.status = 'revoked'
  } else if (body.action === 'approve' || body.action === 'deny') {
    if (grant.status !== 'pending') refuse(409, 'not_pending')
    // Applies to both answers: whoever asked can neither approve nor deny the request.
    if (grant.requesterId === me.userId) refuse(403, 'second_admin_required')
    grant.status = body.action === 'approve' ? 'active' : 'denied'
    // Undefined when the meeting isn't among those of the call; the requester is notified all the
    // same.
    const meeting_date = meetings.find(meeting => meeting.id === grant.meetingId)?.date
    notify(
      company,
      grant.requesterId,
      body.action === 'approve' ? 'emergency.approved' : 'emergency.denied',
      { meeting_date },
    )
  } else refuse(400, 'invalid_action')
  // Only the three accepted actions get this far, so the name of the log entry can be built from
  // the request. Its prefix puts it in the emergency counts of the overview.
  audit(company, me, `emergency.${body.action}`, 'meeting', grant.meetingId)
}

/** The overview, the audit log, the policy and emergency access. */
export const oversightEndpoints: Endpoints = {
  'GET /overview': overview,
  'GET /usage': ({ company, meetings }) => ({
    usage: {
      by_team: company.teams.map(({ id, name }) => ({
        team_id: id,
        name,
        meetings_30d: meetings.filter(ofLast30Days).filter(meeting => meeting.access.teamIds.includes(id))
          .length,
      })),
    },
  }),
  'GET /audit': auditLog,
  'GET /policy': ({ company }) => ({ policy: company.policy }),
  'GET /emergency': ({ company, me }) => ({
    grants: company.grants,
    canDecide: rights.admin(me.role),
  }),
}

/**
 * Both policy routes go through updatePolicy, so the encryption switch meets the same checks and
 * log entry as a general change.
 */
export const policyChanges: Endpoints = {
  'PATCH /policy': call => ({ policy: updatePolicy(call, call.body) }),
  'PUT /policy/encryption': call => ({
    required: updatePolicy(call, { require_readable_encryption: call.body.required })
      .require_readable_encryption,
  }),
  'POST /emergency/:id': decideEmergency,
}
