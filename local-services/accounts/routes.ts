import type { Route } from '../router.ts'
import type { Accounts } from './accounts.ts'
import { authRoutes } from './auth-routes.ts'
import { backendRoutes } from './backend-routes.ts'
import { Letters } from './letters.ts'
import { pageRoutes } from './pages.ts'

export function accountRoutes(accounts: Accounts, underTest = false): Route[] {
  const letters = new Letters(underTest)
  return [
    ...authRoutes(accounts, letters),
    ...backendRoutes(accounts, letters),
    ...pageRoutes(),
    ...letters.routes(),
  ]
}
