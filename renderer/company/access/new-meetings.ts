import {
  defaultVisibilityChoice,
  normalizeVisibility,
  type VisibilityChoice,
} from '../../../common/company/visibility.ts'
import { useAccountId } from '../../bridge/account.ts'
import { readStored, writeStored } from '../../kit/page-storage.ts'
import { askCompany } from '../company-api.ts'
import { useCompanyStore } from '../company-store.ts'

// A meeting that reaches the cloud without a choice gets the company's default, however private its owner's is.

const LAST_DEFAULT_KEY = 'tavrine.accessDefault.v1.'
const ONLY_ME: VisibilityChoice = { visibility: 'participants', participants: [] }

useCompanyStore.subscribe(({ me }, before) => {
  if (me?.enterprise && me !== before.me)
    writeStored(LAST_DEFAULT_KEY + me.userId, defaultVisibilityChoice(me).visibility)
})

/** Null outside a company. After a start without network a member looks like none, so the last known one counts. */
function ownDefault(): VisibilityChoice | null {
  const { me } = useCompanyStore.getState()
  if (me?.enterprise) return defaultVisibilityChoice(me)
  const visibility = normalizeVisibility(readStored(LAST_DEFAULT_KEY + useAccountId.getState()))
  return visibility && { visibility, participants: [] }
}

async function queue(meetingId: string, choice: VisibilityChoice | null): Promise<void> {
  if (!choice) return
  const result = await askCompany(company => company.queueVisibility(meetingId, choice))
  if (!result.ok && result.error === 'executive_role_only')
    await askCompany(company => company.queueVisibility(meetingId, ONLY_ME))
}

/** For the start of a recording, which neither waits for it nor fails with it. */
export function queueNextVisibility(meetingId: string): void {
  void queue(meetingId, useCompanyStore.getState().nextChoice ?? ownDefault())
}

export function queueImportedVisibility(meetingId: string): void {
  void queue(meetingId, ownDefault())
}

/** A merged meeting opens to nobody who couldn't open all its parts: it gets the choice they share, else "Private". */
export async function queueMergedVisibility(meetingId: string, partIds: readonly string[]): Promise<void> {
  if (!ownDefault()) return
  const [first = ONLY_ME, ...others] = await Promise.all(partIds.map(choiceOf))
  const isShared = others.every(other => JSON.stringify(other) === JSON.stringify(first))
  await queue(meetingId, isShared ? first : ONLY_ME)
}

async function choiceOf(meetingId: string): Promise<VisibilityChoice> {
  const answer = await askCompany(company => company.visibility(meetingId))
  // a read that failed also answers the default
  if (!answer.ok || answer.data.isDefault) return ONLY_ME
  const { visibility, participantUserIds = [] } = answer.data
  return { visibility, participants: visibility === 'participants' ? participantUserIds.toSorted() : [] }
}
