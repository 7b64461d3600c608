import type { Accounts } from '../accounts/accounts.ts'
import { json, type Route, routesOf, signedInRoutes } from '../router.ts'

/** Usage counts are accepted and thrown away: without a backend there is nobody to read them. */
export function usageRoutes(accounts: Accounts): Route[] {
  const accept = () => json({ ok: true })
  return [
    ...routesOf({ 'POST /api/analytics/auth-failure': accept, 'POST /api/analytics/install': accept }),
    ...signedInRoutes(accounts, { 'POST /api/analytics/track': accept, 'POST /api/telemetry': accept }),
  ]
}
