import { isRecord } from '../values.ts'
import { isUuid } from './ids.ts'
import { type CompanyRole, isExecutiveRole } from './roles.ts'

/** Who may open a meeting. */
export type VisibilityLevel = 'participants' | 'executive' | 'team' | 'company'

export const visibilityRank: Record<VisibilityLevel, number> = {
  participants: 0,
  executive: 1,
  team: 2,
  company: 3,
}

/** The order of menus and filters. */
export const visibilityLevels = ['participants', 'team', 'company', 'executive'] as const

export interface VisibilityChoice {
  visibility: VisibilityLevel
  participants: string[]
}

export const ONLY_ME: VisibilityChoice = { visibility: 'participants', participants: [] }
export const isOnlyMe = (choice: VisibilityChoice | undefined): boolean =>
  choice?.visibility === 'participants' && choice.participants.length === 0

export interface MeetingVisibility {
  visibility: VisibilityLevel
  teamId: string | null
  /** Nothing is stored for the meeting: this is the company's default. */
  isDefault: boolean
  category: string | null
  suggestedCategory: string | null
  suggestionState: 'pending' | 'confirmed' | 'dismissed' | null
  participantUserIds?: string[]
  /** The backend hasn't confirmed this level yet. */
  isWaiting?: boolean
}

const MAX_PARTICIPANTS = 200

export function normalizeVisibility(value: unknown): VisibilityLevel | null {
  return value === 'private' ? 'participants' : (visibilityLevels.find(level => level === value) ?? null)
}

export function participantIds(ids: unknown): string[] {
  return Array.isArray(ids) ? [...new Set(ids.filter(isUuid))].slice(0, MAX_PARTICIPANTS) : []
}

export function normalizeVisibilityChoice(value: unknown): VisibilityChoice | null {
  if (!isRecord(value)) return null
  const visibility = normalizeVisibility(value.visibility)
  if (!visibility) return null
  return { visibility, participants: visibility === 'participants' ? participantIds(value.participants) : [] }
}

export function visibilityChoicesForRole(role: CompanyRole | null | undefined): VisibilityLevel[] {
  return isExecutiveRole(role)
    ? ['participants', 'team', 'executive', 'company']
    : ['participants', 'team', 'company']
}

/** Who may open a member's new meetings: as they have `chosen` for them, or else by default. */
export function choiceForNewMeetings(
  me: {
    role: CompanyRole | null
    keyMode: string
    myDefault: VisibilityLevel | null
    policy: { default_visibility: VisibilityLevel | null }
  },
  chosen?: VisibilityChoice | null,
): VisibilityChoice {
  const visibility = me.myDefault ?? me.policy.default_visibility ?? 'team'
  const wished = chosen ?? { visibility, participants: [] }
  const allowed = me.keyMode !== 'e2ee' && visibilityChoicesForRole(me.role).includes(wished.visibility)
  return allowed ? wished : ONLY_ME
}

/** `choice`, without anybody whom `limit` leaves out. */
export function limitedBy(limit: VisibilityChoice, choice: VisibilityChoice): VisibilityChoice {
  const isAllowed = (id: string) => limit.visibility !== 'participants' || limit.participants.includes(id)
  return {
    visibility:
      visibilityRank[limit.visibility] < visibilityRank[choice.visibility]
        ? limit.visibility
        : choice.visibility,
    participants: choice.participants.filter(isAllowed),
  }
}

/**
 * For a merged meeting, which opens to nobody who couldn't open all its parts: the choice that they share, else
 * "Private". Null stands for a part about which nothing is known.
 */
export function sharedChoice(parts: ReadonlyArray<VisibilityChoice | null>): VisibilityChoice {
  const [first = ONLY_ME, ...others] = parts.map(part => {
    const { visibility, participants } = part ?? ONLY_ME
    return { visibility, participants: visibility === 'participants' ? participants.toSorted() : [] }
  })
  return others.every(other => JSON.stringify(other) === JSON.stringify(first)) ? first : ONLY_ME
}

/** `categoryRule` is the widest level that the meeting's restricted category allows. */
export function visibilityOptions({
  role,
  current,
  categoryRule,
}: {
  role: CompanyRole | null
  current: VisibilityLevel
  categoryRule: VisibilityLevel | null
}): Array<{ value: VisibilityLevel; locked: boolean }> {
  const offersExecutive = isExecutiveRole(role) || current === 'executive' || categoryRule === 'executive'
  return visibilityLevels
    .filter(value => value !== 'executive' || offersExecutive)
    .map(value => ({
      value,
      locked: categoryRule !== null && visibilityRank[value] > visibilityRank[categoryRule],
    }))
}
