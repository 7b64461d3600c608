/*
 * Builds the readers that turn the backend's directory answers into typed values, for the list
 * entries and the detail pages of people, contacts and accounts. Shared sets of fields are plain
 * objects spread into several records, so a field added to one reaches each record that spreads
 * it. The object types are inferred from the readers, except the org chart entry, which is written
 * out because it contains itself.
 */
import { dealFacts } from './deals.ts'
import { subjectKinds } from './ids.ts'
import { readMeetingSummary } from './meetings.ts'
import { count, flag, list, oneOf, orNull, type Reader, record, text } from './readers.ts'
import { companyRoles } from './roles.ts'

/** Every contact is at least a "user"; these four say more. */
export const contactRoleEdgeKinds = ['champion', 'decision_maker', 'influencer', 'blocker'] as const
const contactRoles = [...contactRoleEdgeKinds, 'user'] as const
export type ContactRole = (typeof contactRoles)[number]

export const accountStatuses = ['prospect', 'pilot', 'customer', 'stalled', 'lost'] as const
export type AccountStatus = (typeof accountStatuses)[number]
/**
 * Shared by a person's owned accounts, the account list and the account page, so a new status is
 * added in `accountStatuses` alone.
 */
export const readAccountStatus = oneOf(accountStatuses, null)

const strengths = ['strong', 'medium', 'weak'] as const
export type Strength = (typeof strengths)[number]

const named = { id: text, nameJa: text, nameEn: text }
const titled = { ...named, titleJa: text, titleEn: text }
const owned = { ownerPersonId: text, ownerNameJa: text, ownerNameEn: text }
/**
 * The snake-case twin of `named`, for the org chart, collaborators and graph nodes. The two can't
 * be swapped, because the keys are also the property names of the result.
 */
const graphNamed = { id: text, name_ja: text, name_en: text }
/**
 * The detail pages carry both numbers, the list entries only the readable one.
 */
const meetingCounts = { readableMeetings: count, hiddenMeetings: count }

export const readTeam = record({ id: text, name: text, member_count: count })
export type CompanyTeam = ReturnType<typeof readTeam>

const personFacts = {
  ...titled,
  kana: text,
  teamName: text,
  email: text,
  locationJa: text,
  locationEn: text,
  onTavrine: flag,
}
const readPerson = record({
  ...personFacts,
  userId: text,
  teamId: text,
  readableMeetings: count,
  lastActive: text,
})
export type DirectoryPerson = ReturnType<typeof readPerson>

export const readPeople = record({ people: list(readPerson), teams: list(readTeam) })
export type DirectoryPeople = ReturnType<typeof readPeople>

export interface OrgChartEntry {
  id: string
  name_ja: string
  name_en: string
  title_ja: string
  title_en: string
  team_name: string
  on_tavrine: boolean
  children: OrgChartEntry[]
}
/**
 * The type must be stated, since inferring it from its own initializer would be circular. The
 * arrow puts off the lookup of the constant until an entry is read; passing `readOrgChartEntry`
 * itself would touch it before it is initialized.
 */
const readOrgChartEntry: Reader<OrgChartEntry> = record({
  ...graphNamed,
  title_ja: text,
  title_en: text,
  team_name: text,
  on_tavrine: flag,
  children: list(child => readOrgChartEntry(child)),
})
export const readOrgChart = record({ count, depth: count, roots: list(readOrgChartEntry) })
export type OrgChart = ReturnType<typeof readOrgChart>

const readCollaborator = record({
  ...graphNamed,
  type: oneOf(subjectKinds, 'person'),
  title_ja: text,
  title_en: text,
  company_ja: text,
  company_en: text,
  meetings: count,
  lastMet: text,
})
export type Collaborator = ReturnType<typeof readCollaborator>

/** Without a line it is the meeting's summary. */
const moment = { meetingId: text, line: orNull(count), start: count }
/**
 * A citation has just the moment, while an action item spreads it next to its own text and dates.
 */
const readInsights = record({
  topics: list(record({ label: text, detail: text, citations: list(record(moment)) })),
  actionItems: list(
    record({ ...moment, text, due: text, overdue: flag, meetingTitle: text, meetingDate: text }),
  ),
  meetingsUsed: count,
})

export const readPersonDetail = record({
  person: record({
    ...personFacts,
    role: oneOf(companyRoles, null),
    startDate: text,
    bioJa: text,
    bioEn: text,
  }),
  manager: orNull(record(named)),
  directReports: list(record(named)),
  activity: list(record({ week: text, meetings: count, hours: count })),
  lastActive: text,
  ...meetingCounts,
  meetings: list(readMeetingSummary),
  accountsOwned: list(record({ ...named, status: readAccountStatus })),
  collaborators: record({ employees: list(readCollaborator), contacts: list(readCollaborator) }),
  insights: orNull(readInsights),
  // A plain function serves as a field reader too. Whatever the error was, only whether there was
  // one is kept.
  insightsError: (value): boolean => Boolean(value),
})
export type CompanyPersonDetail = ReturnType<typeof readPersonDetail>

/**
 * `kind` is read as free text, so it isn't limited to `contactRoleEdgeKinds`.
 */
const readGraph = record({
  nodes: list(record({ ...graphNamed, type: oneOf(subjectKinds, 'contact') })),
  edges: list(record({ from: text, to: text, kind: text, weight: count })),
})
export type SubjectGraph = ReturnType<typeof readGraph>

/**
 * Kept apart from its reader so that `contactFacts` can spread it; the reader itself serves
 * colleagues and an account's contacts.
 */
const contactBrief = { ...titled, roles: list(oneOf(contactRoles, 'user')), readableMeetings: count }
const readContactBrief = record(contactBrief)
export type ContactBrief = ReturnType<typeof readContactBrief>

const contactFacts = {
  ...contactBrief,
  kana: text,
  accountId: text,
  accountNameJa: text,
  accountNameEn: text,
  departmentJa: text,
  departmentEn: text,
  email: text,
  // An empty value stays null and doesn't reach `oneOf`, so a contact without a rating isn't taken
  // for a 'weak' one.
  strength: (value: unknown): Strength | null => (value ? oneOf(strengths, 'weak')(value) : null),
}
export const readContact = record(contactFacts)
export type DirectoryContact = ReturnType<typeof readContact>

export const readContactDetail = record({
  contact: record({
    ...contactFacts,
    ...owned,
    status: text,
    firstMet: text,
    lastMet: text,
    phone: text,
    notesJa: text,
    notesEn: text,
  }),
  reportsTo: orNull(record(named)),
  graph: readGraph,
  ...meetingCounts,
  meetings: list(readMeetingSummary),
  colleagues: list(readContactBrief),
})
export type CompanyContactDetail = ReturnType<typeof readContactDetail>

const accountFacts = {
  ...named,
  kana: text,
  industryJa: text,
  industryEn: text,
  hqCityJa: text,
  hqCityEn: text,
  domain: text,
  status: readAccountStatus,
  contactCount: count,
}
/**
 * A list entry gets just the deal's stage; the detail page reads all of `dealFacts`.
 */
export const readAccount = record({
  ...accountFacts,
  deal: orNull(record({ stage: dealFacts.stage })),
  readableMeetings: count,
  lastReadableMeetingAt: text,
})
export type DirectoryAccount = ReturnType<typeof readAccount>

/**
 * `risks` may come as one text or as a list: wrapping and flattening turns 'late' into ['late']
 * and leaves ['late', 'cost'] as it is. Empty texts are then dropped.
 */
export const readAccountDetail = record({
  account: record({
    ...accountFacts,
    ...owned,
    employees: count,
    customerSince: text,
    summaryJa: text,
    summaryEn: text,
  }),
  deal: orNull(
    record({ ...dealFacts, summary: text, risks: risks => list(text)([risks].flat()).filter(Boolean) }),
  ),
  graph: readGraph,
  ...meetingCounts,
  timeline: list(readMeetingSummary),
  contacts: list(readContactBrief),
})
export type CompanyAccountDetail = ReturnType<typeof readAccountDetail>
