/*
 * Builds the company's meetings and decides who may open which. `meetingsOf` joins sample meetings
 * and uploads, gives each its owner and its settled access, and sorts them newest first.
 * `refusalOf` then judges a meeting for one member, and `readable` and `meetingSummary` build on
 * that verdict. Building the list can add access entries to the company, so the document has to be
 * written afterwards for them to last.
 */
import type { DatabaseSync } from 'node:sqlite'
import { DAY_MS } from '../../common/clock.ts'
import { isExecutiveRole } from '../../common/company/roles.ts'
import { type Company, daysAgo, type MeetingAccess, type Member } from './company.ts'
import type { Call } from './endpoint.ts'
import { sampleContacts, samplePeople } from './sample-directory.ts'
import { PROTECTED_MEETING, sampleMeetings } from './sample-meetings.ts'

export interface Meeting {
  id: string
  title: string
  date: string
  durationSeconds: number
  owner: Member
  access: MeetingAccess
  protected: boolean
  /** A real account's meeting: it arrives sealed, and this stand-in opens nobody's keys. */
  sealed: boolean
  accountId?: string
  summary: string
  lines: Array<{ line: number; speakerId: string; speaker: string; text: string; start: number }>
}

/** The sample's meetings and those that members have uploaded. A meeting leaves the company with its owner. */
export function meetingsOf(
  company: Company,
  database: DatabaseSync,
  usesZeroAccess: Call['usesZeroAccess'],
): Meeting[] {
  const speakers = [...samplePeople, ...sampleContacts]
  // Prepared once and run for each member; deleted meetings are skipped.
  const uploadsOf = database.prepare(
    'SELECT id, date, duration_seconds FROM meetings WHERE user_id = ? AND deleted_at IS NULL',
  )

  // A sample meeting belongs to whoever speaks its first line. Each line counts as 600 seconds, so
  // three lines start at 0, 600 and 1200 and make 1800 in all. The sort at the end lets other code
  // take the first entry as the latest.
  return company.members
    .flatMap((owner): Meeting[] => [
      ...sampleMeetings
        .filter(({ lines }) => lines[0]?.[0] === personIdOf(owner))
        .map(({ id, title, accountId, summary, ...sample }) => ({
          id,
          title,
          accountId,
          summary,
          owner,
          date: daysAgo(sample.daysAgo),
          durationSeconds: sample.lines.length * 600,
          access: settledAccess(company, owner, id, owner.joinedAt),
          protected: id === PROTECTED_MEETING,
          sealed: false,
          lines: sample.lines.map(([speakerId, text], i) => ({
            line: i + 1,
            speakerId,
            text,
            start: i * 600,
            speaker: speakers.find(each => each.id === speakerId)?.nameEn ?? '',
          })),
        })),
      ...uploadsOf.all(owner.userId).map(row => ({
        id: String(row.id),
        title: '',
        summary: '',
        lines: [],
        owner,
        date: String(row.date),
        durationSeconds: Number(row.duration_seconds),
        access: settledAccess(company, owner, String(row.id), String(row.date)),
        protected: usesZeroAccess(owner.userId),
        sealed: true,
      })),
    ])
    .sort((a, b) => b.date.localeCompare(a.date))
}

/**
 * Without a choice of the owner's, the company's default at the meeting's first sight counts. It is stored, so that no
 * later default opens the meeting to more people. What was recorded before its owner joined opens to nobody.
 */
function settledAccess(company: Company, owner: Member, id: string, date: string): MeetingAccess {
  const teamIds = owner.teams.map(({ teamId }) => teamId)
  // The stored object itself is returned, not a copy, so edits to a meeting's access reach the
  // company.
  const stored = company.access[id]
  // stored by a version that didn't keep the teams
  if (stored) return Object.assign(stored, { teamIds: stored.teamIds ?? [stored.teamId ?? teamIds].flat() })
  // Sample meetings are passed their owner's own joining time and so never count as earlier; this
  // concerns uploads.
  const isFromBefore = Date.parse(date) < Date.parse(owner.joinedAt)
  // 'participants' with an empty list closes the meeting to all but its owner and holders of an
  // active grant.
  const access: MeetingAccess = {
    visibility: isFromBefore ? 'participants' : (company.policy.default_visibility ?? 'team'),
    teamId: null,
    teamIds,
    category: null,
    suggestionState: null,
    participants: [],
  }
  // Access from before isn't stored, so it is worked out anew until the owner makes a choice.
  if (!isFromBefore) company.access[id] = access
  return access
}

/** A member's id in the directory. */
export const personIdOf = (member: Member) =>
  samplePeople.find(({ userId }) => userId === member.userId)?.id ?? member.userId

/**
 * A level set for the member goes before the default of their role.
 */
export const levelOf = (company: Company, member: Member) => member.level ?? company.defaults[member.role]

/**
 * A sealed meeting has no lines, so only its owner counts as attending.
 */
export const attends = (meeting: Meeting, id: string) =>
  personIdOf(meeting.owner) === id || meeting.lines.some(({ speakerId }) => speakerId === id)

/** Why the member may not open the meeting; null when they may. */
export function refusalOf(
  { company, me }: Pick<Call, 'company' | 'me'>,
  meeting: Meeting,
): 'protected' | 'restricted' | 'forbidden' | null {
  // Owners pass before any other check, even when the meeting is protected.
  if (meeting.owner.userId === me.userId) return null
  // Visibility is judged first, so 'protected' goes only to members who could otherwise read the
  // meeting.
  const refusal = refusalByVisibility(company, me, meeting)
  return refusal ?? (meeting.protected ? 'protected' : null)
}

function refusalByVisibility(
  company: Company,
  me: Member,
  meeting: Meeting,
): 'restricted' | 'forbidden' | null {
  const { visibility, participants } = meeting.access
  // A grant opens one meeting to one requester, and only while its status is 'active'.
  const granted = company.grants.some(
    grant => grant.status === 'active' && grant.requesterId === me.userId && grant.meetingId === meeting.id,
  )
  if (granted || participants.includes(me.userId)) return null
  // These two admit by name or by role, so not even the level 'all' helps here.
  if (visibility === 'participants' || (visibility === 'executive' && !isExecutiveRole(me.role)))
    return 'restricted'

  const level = levelOf(company, me)
  const myTeams = [
    ...me.teams.map(({ teamId }) => teamId),
    ...(level === 'teams_plus' ? me.extraTeamIds : []),
  ]
  const ofMyTeams = meeting.access.teamIds.some(id => myTeams.includes(id))
  // For a 'company' meeting of another team, 'team_company' reads it and 'team' gets 'forbidden'.
  // An 'executive' meeting reaches this point only for executive roles, who read it unless their
  // level is 'own'.
  const reads =
    level === 'all' ||
    (level !== 'own' &&
      (ofMyTeams || visibility === 'executive' || (visibility === 'company' && level !== 'team')))
  return reads ? null : 'forbidden'
}

export const readable = (call: Call, meetings = call.meetings) =>
  meetings.filter(meeting => !refusalOf(call, meeting))

export function meetingSummary(call: Call, meeting: Meeting) {
  const { id, date, durationSeconds, owner, access } = meeting
  // The result's `protected` says that this caller can't open the meeting, for whatever reason; an
  // owner sees false even on a protected one. Date, owner and category are sent either way.
  const isClosed = refusalOf(call, meeting) !== null
  return {
    id,
    date,
    durationSeconds,
    title: isClosed ? '' : meeting.title,
    summaryPreview: isClosed ? '' : meeting.summary,
    ownerUserId: owner.userId,
    ownerName: owner.name,
    visibility: access.visibility,
    teamId: access.teamId,
    category: access.category,
    protected: isClosed,
    access: access.participants.includes(call.me.userId) ? 'participant' : 'level',
  }
}

export const ageInDays = (time: string) => (Date.now() - Date.parse(time)) / DAY_MS

/** The last eight weeks, oldest first. */
export function weeklyActivity(meetings: Meeting[]) {
  // A meeting 9.5 days old falls into week 1, as 9.5 / 7 rounds down to 1. Those of 56 days or
  // more give 8 or higher and drop out, as do future ones with a negative week.
  return [7, 6, 5, 4, 3, 2, 1, 0].map(weeksAgo => {
    const held = meetings.filter(({ date }) => Math.floor(ageInDays(date) / 7) === weeksAgo)
    // `week` marks the first day of the span: six days ago for the current week, thirteen for the
    // one before. People are counted by owner, and the set works because an owner's meetings share
    // one member object.
    return {
      week: daysAgo(weeksAgo * 7 + 6),
      meetings: held.length,
      hours: held.reduce((sum, { durationSeconds }) => sum + durationSeconds / 3600, 0),
      active_people: new Set(held.map(({ owner }) => owner)).size,
    }
  })
}
