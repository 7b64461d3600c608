/*
 * Checks the member's role, then builds a console address from the backend's base URL and hands it
 * to the system browser. A refusal comes back as a failed result with a status, and nothing is
 * opened.
 */
import { type ConsolePage, consolePages } from '../../common/company/administration.ts'
import { type CompanyResult, failed, succeeded } from '../../common/company/errors.ts'
import { isUuid } from '../../common/company/ids.ts'
import type { CompanyContext, CompanyOperations } from './context.ts'

const adminOnlyPages: ConsolePage[] = ['security', 'emergency']

/** Opens the pages of the company's console in the system browser. */
export function consoleLinks({ api, identity }: CompanyContext, openOutside: (address: string) => unknown) {
  // Reports success once the address is handed over; the result of `openOutside` isn't awaited.
  const open = (path: string) => {
    openOutside(`${api.baseUrl}/enterprise${path}`)
    return succeeded(true as const)
  }

  async function openConsolePage(page: ConsolePage): Promise<CompanyResult<true>> {
    // The type doesn't hold at run time, so this keeps unlisted text out of the path.
    if (!consolePages.includes(page)) return failed('not_found', 404)
    const me = await identity.getMe()
    if (!me.enterprise) return failed('not_enterprise', 403)
    // Someone who may oversee but isn't an admin gets `overview`, but not `security`.
    const allowed = me.can.admin || (me.can.oversee && !adminOnlyPages.includes(page))
    return allowed ? open(page === 'overview' ? '' : `/${page}`) : failed('admin_only', 403)
  }

  return {
    openConsolePage,
    openConsole: () => openConsolePage('overview'),
    openEmergency: async meetingId => {
      const me = await identity.getMe()
      if (!me.enterprise || !(me.emergencyHolder || me.can.admin)) return failed('not_holder', 403)
      // Without a valid meeting id the general emergency page opens instead.
      return open(isUuid(meetingId) ? `/meetings/${meetingId}` : '/emergency')
    },
  } satisfies CompanyOperations
}
