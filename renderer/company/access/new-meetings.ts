import { ONLY_ME } from '../../../common/company/visibility.ts'
import { askCompany } from '../company-api.ts'
import { useCompanyStore } from '../company-store.ts'

/**
 * For the start of a recording, which neither waits for it nor fails with it. Without a choice made before, the main
 * process takes the member's default.
 */
export async function queueNextVisibility(meetingId: string): Promise<void> {
  const { nextChoice } = useCompanyStore.getState()
  if (!nextChoice) return
  const result = await askCompany(company => company.queueVisibility(meetingId, nextChoice))
  if (!result.ok) await askCompany(company => company.queueVisibility(meetingId, ONLY_ME))
}
