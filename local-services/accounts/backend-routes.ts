/*
 * Serves the account routes beside the sign-in protocol: reset letters, the handoff of a sign-in
 * to the desktop, deletion and support tickets. In a handoff, a signed-in request stores its
 * state, challenge and wrapped key under a code. Whoever redeems that code with the matching
 * verifier gets them back, without the challenge, along with a magiclink token that the verify
 * route in auth-routes.ts turns into a session.
 */
import { createHash, randomUUID } from 'node:crypto'
import { sameAddress } from '../../common/auth.ts'
import { json, type Route, routesOf, signedInRoutes } from '../router.ts'
import type { Accounts } from './accounts.ts'
import { type SendLetter, sendResetLetter, textsIn } from './auth-routes.ts'

const HANDOFF_LIFETIME_MS = 10 * 60_000

/** Usage counts are thrown away: without a backend there is nobody to read them. */
const acceptCounts = () => json({ ok: true })

/** The product's own account routes. */
export function backendRoutes(accounts: Accounts, send: SendLetter): Route[] {
  return [
    ...routesOf({
      'POST /api/analytics/auth-failure': acceptCounts,
      'POST /api/analytics/install': acceptCounts,
      'POST /api/auth/reset-email': async (request, { url }) => {
        // a foreign web site can only send other types without asking first
        if (!request.headers.get('content-type')?.startsWith('application/json')) return json({}, 415)
        const { email = '', lang } = await textsIn(request)
        sendResetLetter(accounts, send, email, url.origin, lang === 'ja' ? 'ja' : 'en')
        return json({ ok: true })
      },
      'POST /api/auth/desktop-handoff/redeem': async request => {
        const { code = '', verifier = '' } = await textsIn(request)
        const redeemed = accounts.redeemToken(code, 'handoff')
        // The challenge stored with the code must be the base64url SHA-256 of the verifier, so the
        // code alone is not enough. A wrong verifier and an unknown code get the same answer.
        const challenge = createHash('sha256').update(verifier).digest('base64url')
        if (!redeemed || redeemed.data.challenge !== challenge) return json({ error: 'expired' }, 400)
        const { state, wrapped_mk, mk_check } = redeemed.data
        const token_hash = accounts.issueToken(redeemed.account, 'magiclink', HANDOFF_LIFETIME_MS)
        return json({ token_hash, wrapped_mk, mk_check, state, email: redeemed.account.email })
      },
    }),
    ...signedInRoutes(accounts, {
      'POST /api/analytics/track': acceptCounts,
      'POST /api/telemetry': acceptCounts,
      'POST /api/auth/desktop-handoff/code': async (request, { account }) => {
        const { state, challenge, wrapped_mk, mk_check } = await textsIn(request)
        // Redeeming needs all four: it compares the challenge and hands out the other three.
        if (!state || !challenge || !wrapped_mk || !mk_check) return json({ error: 'incomplete' }, 400)
        const handoff = { state, challenge, wrapped_mk, mk_check }
        return json({ code: accounts.issueToken(account, 'handoff', HANDOFF_LIFETIME_MS, handoff) })
      },
      'POST /api/account/delete': async (request, { account }) => {
        const { email = '' } = await textsIn(request)
        // The typed address goes through sameAddress before it is compared with the stored one;
        // without a match nothing is deleted.
        if (sameAddress(email) !== account.email) return json({ reason: 'email_mismatch' }, 400)
        accounts.delete(account)
        return json({ ok: true, status: 'deleted' })
      },
      'POST /api/support/ticket': async (request, { account }) => {
        // The body is stored as the text that arrived, without being parsed.
        const ticket = await request.text()
        const ticketId = randomUUID()
        accounts.database
          .prepare('INSERT INTO support_tickets VALUES (?, ?, ?, ?)')
          .run(ticketId, account.id, ticket, new Date().toISOString())
        return json({ ok: true, ticketId })
      },
      'POST /backend/rest/v1/rpc/client_flags': () => json({ live_speakers: true }),
    }),
  ]
}
