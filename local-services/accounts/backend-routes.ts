import { createHash, randomUUID } from 'node:crypto'
import { sameAddress } from '../../common/auth.ts'
import { json, type Route } from '../router.ts'
import type { Account, Accounts } from './accounts.ts'
import { fieldsOf, sendResetLetter } from './auth-routes.ts'
import type { Letters } from './letters.ts'

const HANDOFF_LIFETIME_MS = 10 * 60_000

/** The product's own account routes. */
export function backendRoutes(accounts: Accounts, letters: Letters): Route[] {
  const signedIn = (request: Request, work: (account: Account) => Promise<Response> | Response) => {
    const account = accounts.accountOf(request)
    return account ? work(account) : json({ error: 'unauthorized' }, 401)
  }
  return [
    {
      method: 'POST',
      path: '/api/auth/reset-email',
      answer: async (request, { url }) => {
        // a foreign web site can only send other types without asking first
        if (!request.headers.get('content-type')?.startsWith('application/json')) return json({}, 415)
        const { email = '', lang } = await fieldsOf(request)
        sendResetLetter(accounts, letters, email, url.origin, lang === 'ja' ? 'ja' : 'en')
        return json({ ok: true })
      },
    },
    {
      method: 'POST',
      path: '/api/auth/desktop-handoff/code',
      answer: request =>
        signedIn(request, async account => {
          const { state, challenge, wrapped_mk, mk_check } = await fieldsOf(request)
          if (!state || !challenge || !wrapped_mk || !mk_check) return json({ error: 'incomplete' }, 400)
          const handoff = { state, challenge, wrapped_mk, mk_check }
          return json({ code: accounts.issueToken(account, 'handoff', HANDOFF_LIFETIME_MS, handoff) })
        }),
    },
    {
      method: 'POST',
      path: '/api/auth/desktop-handoff/redeem',
      answer: async request => {
        const { code = '', verifier = '' } = await fieldsOf(request)
        const redeemed = accounts.redeemToken(code, 'handoff')
        const challenge = createHash('sha256').update(verifier).digest('base64url')
        if (!redeemed || redeemed.data.challenge !== challenge) return json({ error: 'expired' }, 400)
        const { state, wrapped_mk, mk_check } = redeemed.data
        const token_hash = accounts.issueToken(redeemed.account, 'magiclink', HANDOFF_LIFETIME_MS)
        return json({ token_hash, wrapped_mk, mk_check, state, email: redeemed.account.email })
      },
    },
    {
      method: 'POST',
      path: '/api/account/delete',
      answer: request =>
        signedIn(request, async account => {
          const { email = '' } = await fieldsOf(request)
          if (sameAddress(email) !== account.email) return json({ reason: 'email_mismatch' }, 400)
          accounts.delete(account)
          return json({ ok: true, status: 'deleted' })
        }),
    },
    {
      method: 'POST',
      path: '/api/support/ticket',
      answer: request =>
        signedIn(request, async account => {
          const ticket = await request.text()
          const ticketId = randomUUID()
          accounts.database
            .prepare('INSERT INTO support_tickets VALUES (?, ?, ?, ?)')
            .run(ticketId, account.id, ticket, new Date().toISOString())
          return json({ ok: true, ticketId })
        }),
    },
    {
      method: 'POST',
      path: '/backend/rest/v1/rpc/client_flags',
      answer: request => signedIn(request, () => json({ live_speakers: true })),
    },
  ]
}
