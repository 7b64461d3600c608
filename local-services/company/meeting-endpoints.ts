/*
 * Lists and opens meetings for the caller, and lets owners change who may read theirs. Reading
 * asks `refusalOf` first and then shapes the answer; changes go through `ownAccess`, which yields
 * the stored access object, so that editing it edits the company document in memory. Visibility
 * and category limit each other: a category caps how far a meeting may be opened, and setting one
 * narrows a meeting that is open too far.
 */
import { findCategory } from '../../common/company/categories.ts'
import { isExecutiveRole } from '../../common/company/roles.ts'
import { participantIds, visibilityRank } from '../../common/company/visibility.ts'
import { audit, type MeetingAccess } from './company.ts'
import { type Call, type Endpoints, entryOf, refuse, rights, teamById } from './endpoint.ts'
import { type Meeting, meetingSummary, refusalOf } from './meetings.ts'
import { chosenVisibility, isHolder } from './member-endpoints.ts'
import { sampleAccounts, sampleContacts } from './sample-directory.ts'

/** The stored access of one of the caller's own meetings, ready to be changed. */
function ownAccess(call: Call): MeetingAccess {
  const meeting = entryOf(call.meetings, call)
  // Compares objects, not ids, so `call.me` must be the very entry of `company.members` that the
  // meetings were built from.
  if (meeting.owner !== call.me) refuse(403, 'forbidden')
  // The access of a meeting from before its owner joined isn't stored yet; without this line a
  // change to it would be lost.
  call.company.access[meeting.id] = meeting.access
  return meeting.access
}

/**
 * A list of one or none, so callers can use `some` and `map` without checking for a missing
 * account.
 */
const accountOf = (meeting: Meeting) => sampleAccounts.filter(({ id }) => id === meeting.accountId)

/**
 * In lower case, so whatever is searched for must be lowered as well.
 */
const contentOf = ({ title, summary, lines }: Meeting) =>
  [title, summary, ...lines.map(({ text }) => text)].join('\n').toLowerCase()

const filters: Record<string, (meeting: Meeting, wanted: string) => boolean> = {
  person: ({ owner }, userId) => owner.userId === userId,
  team: (meeting, teamId) => meeting.access.teamIds.includes(teamId),
  account: (meeting, name) => accountOf(meeting).some(({ nameEn }) => nameEn === name),
  visibility: ({ access }, level) => access.visibility === level,
  // Times are compared as text: '2030-01-10T08:00' counts as since '2030-01-10', because a longer
  // string sorts after its own beginning.
  since: ({ date }, time) => date >= time,
  until: ({ date }, time) => date <= time,
  q: (meeting, words) => contentOf(meeting).includes(words.toLowerCase()),
}

export const meetingEndpoints: Endpoints = {
  'GET /meetings': call => {
    const query = call.url.searchParams
    // Protected meetings stay in the list, with title and preview blanked by `meetingSummary`,
    // while restricted and forbidden ones are left out. All given filters must match; a parameter
    // without a filter, such as `limit`, passes.
    const listed = call.meetings
      .filter(meeting => [null, 'protected'].includes(refusalOf(call, meeting)))
      .filter(meeting => [...query].every(([name, wanted]) => filters[name]?.(meeting, wanted) ?? true))
    return {
      meetings: listed
        .slice(0, Number(query.get('limit') ?? 100))
        .map(meeting => meetingSummary(call, meeting)),
    }
  },
  'GET /meetings/:id': call => {
    const meeting = entryOf(call.meetings, call)
    const refusal = refusalOf(call, meeting)
    // Logged before the refusals below throw, so that a denied attempt gets its entry too. Owners
    // opening their own meetings aren't logged.
    if (meeting.owner !== call.me)
      audit(call.company, call.me, refusal ? 'meeting.denied' : 'meeting.open', 'meeting', meeting.id)
    if (refusal === 'restricted')
      refuse(403, refusal, { category: meeting.access.category, emergencyAvailable: isHolder(call) })
    if (refusal) refuse(403, refusal)
    // Comes after the refusals: only those who may read the meeting learn that there is no key for
    // it.
    if (meeting.sealed) refuse(409, 'no_key')
    const contacts = sampleContacts.filter(({ id }) =>
      meeting.lines.some(({ speakerId }) => speakerId === id),
    )
    return {
      meeting: {
        ...meetingSummary(call, meeting),
        summary: meeting.summary,
        lines: meeting.lines,
        accounts: accountOf(meeting).map(graphNames),
        contacts: contacts.map(contact => ({
          ...graphNames(contact),
          title_ja: contact.titleJa,
          title_en: contact.titleEn,
        })),
      },
    }
  },
  'PUT /meetings/:id/visibility': call => {
    const { company, me, body } = call
    const access = ownAccess(call)
    const visibility = chosenVisibility(call)
    // The category's visibility is the widest the meeting may have; undefined when it has no
    // category or the category is no longer in the policy.
    const limit = findCategory(company.policy.restricted_categories, access.category)?.visibility
    if (limit && visibilityRank[visibility] > visibilityRank[limit]) {
      refuse(403, 'category_restricted', { category: access.category, max_visibility: limit })
    }
    // Choosing 'executive' takes an executive role, except where the category's own limit is
    // 'executive'.
    if (visibility === 'executive' && limit !== 'executive' && !isExecutiveRole(me.role))
      refuse(403, 'executive_role_only')
    // An unknown team is refused here, before anything is assigned, so a refused request leaves
    // the settings as they were.
    const teamId = body.teamId ? teamById(company, body.teamId).id : null
    // "Private" after "Specific people" must not keep them in; their list follows in a request of its own
    Object.assign(access, {
      visibility,
      teamId,
      teamIds: teamId ? [teamId] : me.teams.map(team => team.teamId),
      participants: [],
    })
    audit(company, me, 'meeting.visibility', 'meeting', call.id)
    return { visibility, teamId: access.teamId }
  },
  'PUT /meetings/:id/participants': call => {
    const access = ownAccess(call)
    // the owner's list may still have somebody who has left the company
    access.participants = participantIds(call.body.userIds).filter(id =>
      call.company.members.some(({ userId }) => userId === id),
    )
    // The list as kept, which can be shorter than the one sent: ids of non-members are dropped
    // without an error.
    return { participantUserIds: access.participants }
  },
  'POST /meetings/:id/category': call => {
    const meeting = entryOf(call.meetings, call)
    if (call.body.action === 'dismiss') {
      ownAccess(call).suggestionState = 'dismissed'
      return {}
    }
    if (call.body.action !== 'suggest') refuse(400, 'invalid_action')
    // Checked here and not through `ownAccess`, which would store the access although a suggestion
    // changes nothing.
    if (meeting.owner !== call.me) refuse(403, 'forbidden')
    // The first category in the policy's order with a matching keyword wins. Keywords match inside
    // words, so 'review' also finds 'Reviewed'; a sealed meeting has no text to match.
    const suggestion = call.company.policy.restricted_categories.find(({ keywords }) =>
      keywords.some(keyword => contentOf(meeting).includes(keyword.toLowerCase())),
    )
    return { suggestion: suggestion ?? null, method: 'keywords', alreadyTagged: meeting.access.category }
  },
  'PUT /meetings/:id/category': call => {
    const { company, me, body } = call
    const access = ownAccess(call)
    // An owner can tag an untagged meeting, but changing or removing a tag also takes an admin's
    // rights.
    if (access.category && !rights.admin(me.role)) refuse(403, 'admin_only')
    // Null removes the category; any other value must be the id of one in the policy.
    const category =
      body.category === null
        ? null
        : (findCategory(company.policy.restricted_categories, String(body.category)) ??
          refuse(400, 'invalid_category'))
    access.category = category?.id ?? null
    if (category) access.suggestionState = 'confirmed'
    // Only ever narrows: a meeting already closer than the category allows keeps its visibility,
    // and removing the category doesn't widen it again.
    if (category && visibilityRank[access.visibility] > visibilityRank[category.visibility])
      access.visibility = category.visibility
    audit(company, me, 'meeting.visibility', 'meeting', call.id)
    return { category: access.category, visibility: access.visibility }
  },
}

/** The names as graphs and charts spell their fields. */
export function graphNames({ id, nameJa, nameEn }: { id: string; nameJa: string; nameEn: string }) {
  return { id, name_ja: nameJa, name_en: nameEn }
}
