/*
 * Works out what the caller may learn about people, contacts and accounts from the company's
 * meetings. `meetingsWith` collects a subject's meetings, `readable` then drops those closed to
 * the caller, and the fact builders derive counts, dates and links from what remains. They rely on
 * `call.meetings` being newest first: the first entry of a filtered list is the latest meeting and
 * the last one the earliest. Two callers can therefore get different facts about the same subject.
 */
import { teamsOf } from './company.ts'
import type { Call } from './endpoint.ts'
import { graphNames } from './meeting-endpoints.ts'
import { attends, type Meeting, meetingSummary, personIdOf, readable } from './meetings.ts'
import {
  type SampleAccount,
  type SampleContact,
  type SamplePerson,
  sampleAccounts,
  sampleContacts,
  samplePeople,
} from './sample-directory.ts'

/**
 * The id may be that of an account, a person or a contact. The result still has meetings the
 * caller may not open.
 */
export const meetingsWith = (call: Call, id: string) =>
  call.meetings.filter(meeting => meeting.accountId === id || attends(meeting, id))

/** What the caller may see of a subject's meetings. */
export function meetingFacts(call: Call, all: Meeting[]) {
  // With five meetings of which three are readable, two are reported as hidden, without a word on
  // which they are.
  const open = readable(call, all)
  return {
    readableMeetings: open.length,
    hiddenMeetings: all.length - open.length,
    meetings: open.map(meeting => meetingSummary(call, meeting)),
  }
}

/** The sample's people, and the accounts that joined. */
export function peopleOf(call: Call) {
  const { company } = call
  // `personIdOf` falls back to the user id for members who match no sample person, so this picks
  // the accounts that joined. The fixed manager gives them a place in the org chart.
  const joined = company.members
    .filter(member => personIdOf(member) === member.userId)
    .map(
      ({ userId, name, role }): SamplePerson => ({
        id: userId,
        userId,
        nameJa: '',
        nameEn: name,
        titleJa: '',
        titleEn: '',
        role,
        managerId: 'chiba',
      }),
    )
  return [...samplePeople, ...joined].map(person => {
    const member = company.members.find(({ userId }) => userId === person.userId)
    // A member's present teams win over the sample's team, even when the member has none left.
    // With several, the first in the company's order is shown.
    const team = member ? teamsOf(company, member)[0] : company.teams.find(({ id }) => id === person.teamId)
    const open = readable(call, meetingsWith(call, person.id))
    // The spread comes first so that the live values replace the sample's. Somebody who is no
    // member ends up with an undefined role, which JSON leaves out.
    return {
      ...person,
      role: member?.role,
      email: member?.email,
      onTavrine: Boolean(member),
      teamId: team?.id,
      teamName: team?.name,
      readableMeetings: open.length,
      lastActive: open[0]?.date,
    }
  })
}

/**
 * Without an account or a matching owner all three fields are undefined.
 */
function ownerFacts(account?: SampleAccount) {
  const owner = samplePeople.find(({ id }) => id === account?.ownerPersonId)
  return { ownerPersonId: owner?.id, ownerNameJa: owner?.nameJa, ownerNameEn: owner?.nameEn }
}

export function contactFacts(call: Call, contact: SampleContact) {
  const account = sampleAccounts.find(({ id }) => id === contact.accountId)
  // First and last met are dates of readable meetings, so an earlier meeting that is closed to the
  // caller doesn't show in them.
  const open = readable(call, meetingsWith(call, contact.id))
  return {
    ...contact,
    ...ownerFacts(account),
    accountNameJa: account?.nameJa,
    accountNameEn: account?.nameEn,
    email: `${contact.id}@${account?.domain}`,
    readableMeetings: open.length,
    firstMet: open.at(-1)?.date,
    lastMet: open[0]?.date,
  }
}

export function accountFacts(call: Call, account: SampleAccount) {
  const all = meetingsWith(call, account.id)
  const open = readable(call, all)
  // One closed meeting is enough: with three of four readable, the next step, the risks and the
  // summary are withheld. An account without meetings isn't redacted.
  const redacted = open.length < all.length
  // Taken out here so that `...deal` can't carry them into a redacted answer. For the same reason
  // the new `deal` must come after `...account`, which still has the full one.
  const { next_step, risks, ...deal } = account.deal
  return {
    ...account,
    ...ownerFacts(account),
    contactCount: sampleContacts.filter(({ accountId }) => accountId === account.id).length,
    readableMeetings: open.length,
    lastReadableMeetingAt: open[0]?.date,
    deal: {
      ...deal,
      ...(redacted ? {} : { next_step, risks, summary: open[0]?.summary }),
      redacted,
      account_name: account.nameEn,
      account_name_alt: account.nameJa,
      owner_name: ownerFacts(account).ownerNameEn,
      meeting_ids: open.map(({ id }) => id),
      last_meeting_id: open[0]?.id,
      last_meeting_at: open[0]?.date,
    },
  }
}

/** Those of `candidates` who share readable meetings with the subject, most first. */
export function metWith<Other extends { id: string }>(call: Call, subjectId: string, candidates: Other[]) {
  const open = readable(call, meetingsWith(call, subjectId))
  // The subject is never paired with itself. Candidates with equal counts keep their order, as the
  // sort is stable.
  return candidates
    .map(other => ({
      other,
      together: open.filter(meeting => other.id !== subjectId && attends(meeting, other.id)),
    }))
    .filter(({ together }) => together.length > 0)
    .sort((a, b) => b.together.length - a.together.length)
}

export function graphAround(call: Call, subjectId: string) {
  // Nodes and the owner, role and reporting edges are the same for any subject; only the
  // 'met_with' edges depend on the subject and the caller. A contact with two roles gets two edges
  // to the account.
  return {
    nodes: [
      ...samplePeople.map(person => ({ ...graphNames(person), type: 'person' })),
      ...sampleContacts.map(contact => ({ ...graphNames(contact), type: 'contact' })),
      ...sampleAccounts.map(account => ({ ...graphNames(account), type: 'account' })),
    ],
    edges: [
      ...sampleAccounts.map(({ id, ownerPersonId }) => ({
        from: ownerPersonId,
        to: id,
        kind: 'owns_account',
      })),
      ...sampleContacts.flatMap(({ id, accountId, roles, reportsToId }) => [
        ...roles.map(role => ({ from: id, to: accountId, kind: role === 'user' ? 'works_at' : role })),
        ...(reportsToId ? [{ from: id, to: reportsToId, kind: 'reports_to' }] : []),
      ]),
      ...metWith(call, subjectId, samplePeople).map(({ other, together }) => ({
        from: subjectId,
        to: other.id,
        kind: 'met_with',
        weight: together.length,
      })),
    ],
  }
}
