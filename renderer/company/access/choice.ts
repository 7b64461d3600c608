/*
 * Translates between the levels that the picker shows and the choice that is stored, and handles
 * the choice for new meetings and the limit on prompting for it. The stored form has the one level
 * "participants" for both "private" and "people"; whether its list is empty tells them apart. The
 * prompt count is kept in page storage under a key for each user.
 */
import type { CompanyMe } from '../../../common/company/identity.ts'
import type { CompanyRole } from '../../../common/company/roles.ts'
import { type VisibilityChoice, visibilityChoicesForRole } from '../../../common/company/visibility.ts'
import { readStored, writeStored } from '../../kit/page-storage.ts'
import { askCompany } from '../company-api.ts'
import { useCompanyMember } from '../company-store.ts'
import { useCompanyQuery } from '../controls/requests.ts'

const MAX_PROMPTS = 3
const PROMPT_COUNT_KEY = 'tavrine.accessPrompt.v1.'

/** "private" and "people" are the one visibility "participants", without and with colleagues. */
export type PickerLevel = 'private' | 'people' | 'team' | 'executive' | 'company'

export function pickerLevelOf({ visibility, participants }: VisibilityChoice): PickerLevel {
  if (visibility !== 'participants') return visibility
  return participants.length > 0 ? 'people' : 'private'
}

/**
 * A role allowed "participants" and "team" gets "private", "people" and "team", in that order.
 */
export function pickerLevelsForRole(role: CompanyRole | null): PickerLevel[] {
  return visibilityChoicesForRole(role).flatMap((level): PickerLevel[] =>
    level === 'participants' ? ['private', 'people'] : [level],
  )
}

/**
 * Drops the participants for any level but "people". "people" with an empty list comes back from
 * pickerLevelOf as "private".
 */
export function choiceOfLevel(level: PickerLevel, participants: string[]): VisibilityChoice {
  if (level === 'people') return { visibility: 'participants', participants }
  return { visibility: level === 'private' ? 'participants' : level, participants: [] }
}

/** Who may open the next meetings; null outside a company. */
export function useNextVisibilityChoice(): VisibilityChoice | null {
  const me = useCompanyMember()
  const { data } = useCompanyQuery(['newMeetings'], company => company.newMeetings(), me !== null)
  // Also null until the query has answered.
  return (me && data) ?? null
}

export const applyAccessChoice = (choice: VisibilityChoice, remember: boolean) =>
  askCompany(company => company.chooseForNewMeetings(choice, remember))

function accessPromptCount(userId: string): number {
  // without storage it could never be counted, and would ask for ever
  return Number(readStored(PROMPT_COUNT_KEY + userId, String(MAX_PROMPTS))) || 0
}

export function recordAccessPromptConfirmed(userId: string): void {
  writeStored(PROMPT_COUNT_KEY + userId, String(accessPromptCount(userId) + 1))
}

/**
 * Counts of 0, 1 and 2 still prompt, 3 doesn't. Asking here changes nothing;
 * recordAccessPromptConfirmed is what raises the count.
 */
export function shouldPromptAccess(me: CompanyMe | null): boolean {
  return me?.enterprise === true && me.userId !== '' && accessPromptCount(me.userId) < MAX_PROMPTS
}
