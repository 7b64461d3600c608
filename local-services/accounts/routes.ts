import { openOutside } from '../../platform/outside.ts'
import { json, type Route, routesOf } from '../router.ts'
import type { Accounts } from './accounts.ts'
import { authRoutes, type Letter } from './auth-routes.ts'
import { backendRoutes } from './backend-routes.ts'
import { pageRoutes } from './pages.ts'

/**
 * There is no mail on the way to this computer, so the link that a letter would have brought opens in the
 * browser. Under test it waits to be fetched instead.
 */
export function accountRoutes(accounts: Accounts, underTest = false): Route[] {
  const waiting: Letter[] = []
  const send = (letter: Letter): unknown => (underTest ? waiting.push(letter) : openOutside(letter.link))
  return [
    ...authRoutes(accounts, send),
    ...backendRoutes(accounts, send),
    ...pageRoutes(),
    ...(underTest ? routesOf({ 'GET /control/letters': () => json(waiting) }) : []),
  ]
}
