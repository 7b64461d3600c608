import type { Accounts } from '../accounts/accounts.ts'
import { json, type Route } from '../router.ts'

/** Usage counts are accepted and thrown away: without a backend there is nobody to read them. */
export function usageRoutes(accounts: Accounts): Route[] {
  const accept = (path: string, needsAccount: boolean): Route => ({
    method: 'POST',
    path,
    answer: request => {
      if (needsAccount) accounts.requireAccount(request)
      return json({ ok: true })
    },
  })
  return [
    accept('/api/analytics/track', true),
    accept('/api/analytics/auth-failure', false),
    accept('/api/analytics/install', false),
    accept('/api/telemetry', true),
  ]
}
