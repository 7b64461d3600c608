/*
 * Puts an account into the sample company, creating the company when there is none yet.
 * `joinSampleCompany` looks up the account and opens a transaction, in which `enter` reads the
 * document, replaces or adds the member, settles who is owner, logs the joining and writes
 * everything back. The new company starts with the sample's people as members, stored access for
 * its meetings and one pending emergency request.
 */
import { randomUUID } from 'node:crypto'
import type { CompanyRole } from '../../common/company/roles.ts'
import type { Account, Accounts } from '../accounts/accounts.ts'
import { inTransaction } from '../accounts/database.ts'
import { audit, type Company, CompanyDocument, daysAgo, type Member, makeOwner, notify } from './company.ts'
import { PEOPLE, PRODUCT, SALES, sampleId, samplePeople } from './sample-directory.ts'
import { sampleMeetings } from './sample-meetings.ts'

/**
 * The policy's emergency holder, the requester of the pending grant and the actor of its log entry
 * have to be the same user, so all three use this id.
 */
const HOLDER = sampleId(101)

/** Makes the account a member of the sample company, or changes its role there. False for an unknown address. */
export function joinSampleCompany(accounts: Accounts, email: string, role: CompanyRole): boolean {
  const account = accounts.find(email)
  if (!account) return false
  const document = new CompanyDocument(accounts.database)
  // Reading and writing share one transaction because the whole document is rewritten: a change
  // saved by another process in between would be lost.
  inTransaction(accounts.database, () => enter(document, account, role))
  return true
}

function enter(document: CompanyDocument, { id, email }: Account, role: CompanyRole): void {
  const company = document.read() ?? newSampleCompany()
  // Taking the account out of the list first keeps it from being listed twice when it joins again.
  const others = company.members.filter(({ userId }) => userId !== id)
  const earlier = company.members.find(({ userId }) => userId === id)
  const teamId = company.teams.find(team => team.id === SALES)?.id
  const member = earlier ? { ...earlier, role } : newMember(id, email.replace(/@.*/, ''), email, role, teamId)
  company.members = [...others, member]
  // Unless the account joins as owner, another owner stays, else the first of the others takes
  // over. So when the owner joins again as 'member', `others` has no owner and its first entry
  // becomes one. `member` must already be in the list, as `makeOwner` changes roles in place.
  const owner = role === 'owner' ? member : (others.find(each => each.role === 'owner') ?? others[0])
  if (owner) makeOwner(company, owner)

  audit(company, member, 'member.join', 'user', member.userId)
  // Whoever joins as owner or admin is told of the first request still waiting for approval.
  const request = company.grants.find(({ status }) => status === 'pending')
  if (request && (role === 'owner' || role === 'admin')) {
    const { requester_name, meeting_owner_name, reason_type, reason_text } = request
    const detail = { requester_name, meeting_owner_name, reason_type, reason_text, meeting_date: daysAgo(33) }
    notify(company, member.userId, 'emergency.approval_needed', detail)
  }
  document.write(company)
}

function newMember(userId: string, name: string, email: string, role: CompanyRole, teamId?: string): Member {
  // The role 'lead' makes somebody lead of this one team; other roles join it as plain members.
  const teams = teamId ? [{ teamId, isLead: role === 'lead' }] : []
  return {
    userId,
    name,
    email,
    role,
    teams,
    joinedAt: daysAgo(0),
    level: null,
    extraTeamIds: [],
    myDefault: null,
  }
}

function newSampleCompany(): Company {
  // The empty array makes `flatMap` drop speakers who have no account, so `participants` holds
  // user ids only.
  const userIdOf = (personId: string) => samplePeople.find(({ id }) => id === personId)?.userId || []
  // A meeting that names no team is given that of its first speaker, who is also the one
  // `meetingsOf` takes for its owner.
  const company: Company = {
    name: 'Sample Company',
    teams: [
      { id: SALES, name: 'Sales' },
      { id: PRODUCT, name: 'Product' },
      { id: PEOPLE, name: 'People' },
    ],
    members: samplePeople
      .filter(({ userId }) => userId)
      .map(person =>
        newMember(person.userId, person.nameEn, `${person.id}@sample.example`, person.role, person.teamId),
      ),
    defaults: { owner: 'all', admin: 'all', executive: 'all', lead: 'team_company', member: 'team_company' },
    policy: {
      default_visibility: 'team',
      allow_external_share: true,
      consent_reminder: true,
      retention_days: null,
      mcp_enabled: false,
      require_readable_encryption: false,
      emergency_access_user_ids: [HOLDER],
      emergency_requires_approval: true,
      restricted_categories: [
        {
          id: 'hr_review',
          label_ja: '人事評価',
          label_en: 'HR review',
          keywords: ['review', '評価'],
          visibility: 'participants',
        },
      ],
    },
    invites: [],
    setupToken: randomUUID(),
    access: Object.fromEntries(
      sampleMeetings.map(({ id, visibility, teamId = null, category = null, lines }) => [
        id,
        {
          visibility,
          teamId,
          teamIds: [teamId ?? samplePeople.find(({ id }) => id === lines[0]?.[0])?.teamId ?? []].flat(),
          category,
          suggestionState: null,
          participants: lines.flatMap(([speaker]) => userIdOf(speaker)),
        },
      ]),
    ),
    grants: [
      {
        id: randomUUID(),
        status: 'pending',
        requesterId: HOLDER,
        requester_name: 'Megumi Aoki',
        meetingId: sampleId(306),
        meeting_owner_name: 'Tom Baker',
        reason_type: 'legal_request',
        reason_text: 'A sample request',
        requested_at: daysAgo(0),
      },
    ],
    notices: [],
    audit: [],
  }
  // Runs once if the holder is among the members and otherwise not at all. It needs the finished
  // company, since `audit` appends to its log.
  for (const holder of company.members.filter(({ userId }) => userId === HOLDER)) {
    audit(company, holder, 'emergency.request', 'meeting', sampleId(306))
  }
  return company
}
