/*
 * Answers the sign-in requests under /backend/auth/v1, from password and refresh grants to
 * one-time tokens and the provider form. The JSON handlers read their body through textsIn, leave
 * accounts and sessions to Accounts, and turn a failed step into an error answer through refuse. A
 * reset begins in sendResetLetter, whose recovery token the verify route exchanges for a session.
 * The provider form ends in a redirect instead, which carries the session to an address that
 * returnAddress has let through.
 */
import { APP_URL_SCHEME } from '../../common/auth.ts'
import { fieldsIn, json, type Route, routesOf } from '../router.ts'
import type { Account, Accounts } from './accounts.ts'
import { authorizePage, refusalPage } from './pages.ts'
import { redeemTicket } from './tickets.ts'

const RESET_LIFETIME_MS = 60 * 60_000
/**
 * Keyed by the codes that refusalOf returns, so a new code there needs its sentence here.
 */
const tokenRefusals = {
  bad_jwt: 'invalid JWT: unable to parse or verify signature, or token is expired',
  user_not_found: 'User from sub claim in JWT does not exist',
  session_not_found: 'Session from session_id claim in JWT does not exist',
}
/**
 * Asks only for one @ with something other than spaces on both sides: ann@localhost passes, a@b@c
 * does not.
 */
const ADDRESS = /^[^\s@]+@[^\s@]+$/

export interface Letter {
  to: string
  link: string
}

export type SendLetter = (letter: Letter) => unknown

/** The hosted accounts: the protocol that the application's sign-in speaks. */
export function authRoutes(accounts: Accounts, send: SendLetter): Route[] {
  // Runs the work only with the account of the request's session; otherwise refusalOf says why
  // there is none, and the answer is 403.
  const signedIn = async (request: Request, work: (account: Account) => Promise<Response> | Response) => {
    const account = accounts.accountOf(request)
    if (account) return work(account)
    const code = accounts.refusalOf(request)
    return refuse(403, code, tokenRefusals[code])
  }
  const routes = routesOf({
    'POST /backend/auth/v1/token': async (request, { url }) => {
      const { email, password, refresh_token } = await textsIn(request)
      // Any other grant type, or none, is taken as a sign-in with a password.
      if (url.searchParams.get('grant_type') === 'refresh_token') {
        const session = refresh_token && accounts.renewSession(refresh_token)
        return session
          ? json(session)
          : refuse(400, 'refresh_token_not_found', 'Invalid Refresh Token: Refresh Token Not Found')
      }
      const account = email && password && (await accounts.withPassword(email, password))
      return account
        ? json(accounts.openSession(account))
        : refuse(400, 'invalid_credentials', 'Invalid login credentials')
    },
    'POST /backend/auth/v1/signup': async request => {
      const { email = '', password = '' } = await textsIn(request)
      if (!ADDRESS.test(email.trim())) {
        return refuse(400, 'validation_failed', 'Unable to validate email address: invalid format')
      }
      if (password.length < 6) {
        return refuse(422, 'weak_password', 'Password should be at least 6 characters.')
      }
      const account = await accounts.create(email, 'email', password)
      return account
        ? json(accounts.openSession(account))
        : refuse(422, 'user_already_exists', 'User already registered')
    },
    'GET /backend/auth/v1/user': request => signedIn(request, ({ id }) => json(accounts.userAnswer(id))),
    'PUT /backend/auth/v1/user': request =>
      signedIn(request, async account => {
        // A body without a password, or with an empty one, changes nothing and still gets the user
        // back.
        const { password } = await textsIn(request)
        if (password) await accounts.setPassword(account, password, request)
        return json(accounts.userAnswer(account.id))
      }),
    'POST /backend/auth/v1/logout': request => {
      accounts.closeSession(request)
      return new Response(null, { status: 204 })
    },
    'POST /backend/auth/v1/verify': async request => {
      const { type, token_hash } = await textsIn(request)
      // the other purposes prove less than who somebody is
      const opensSession = type === 'recovery' || type === 'magiclink'
      // The type goes along to redeemToken, and a handoff token cannot be named here: it has to go
      // through its own redeem route.
      const redeemed = opensSession && token_hash && accounts.redeemToken(token_hash, type)
      return redeemed
        ? json(accounts.openSession(redeemed.account))
        : refuse(403, 'otp_expired', 'Email link is invalid or has expired')
    },
    'POST /backend/auth/v1/recover': async (request, { url }) => {
      sendResetLetter(accounts, send, (await textsIn(request)).email ?? '', url.origin, 'en')
      return json({})
    },
  })
  // The authorize routes stay outside demandKey, because a browser that opens a page or posts a
  // plain form cannot add an apikey header.
  return [...routes.map(demandKey), ...authorizeRoutes(accounts)]
}

/** The same answer whether the address has an account or not: nobody learns who has one. */
export function sendResetLetter(
  accounts: Accounts,
  send: SendLetter,
  email: string,
  origin: string,
  lang: 'en' | 'ja',
): void {
  const account = accounts.find(email)
  if (!account) return
  const token = accounts.issueToken(account, 'recovery', RESET_LIFETIME_MS)
  // The token stands after the #, which browsers do not send to the server; lang stands in the
  // query, where languageOf reads it.
  send({ to: account.email, link: `${origin}/reset?lang=${lang}#token=${token}` })
}

/** What stands for the pages of Google and Apple: whoever brings a ticket types an address and is in. */
function authorizeRoutes(accounts: Accounts): Route[] {
  return routesOf({
    'GET /backend/auth/v1/authorize': (request, { url }) =>
      returnAddress(url)
        ? authorizePage(request, url)
        : new Response('Unknown return address', { status: 400 }),
    'POST /backend/auth/v1/authorize': async (request, { url }) => {
      const back = returnAddress(url)
      const email = String((await request.formData()).get('email') ?? '')
      if (!back || !ADDRESS.test(email.trim())) return new Response('Incomplete request', { status: 400 })
      // Comes after the checks of the form, so a mistyped address is answered before the ticket is
      // touched.
      if (!redeemTicket(accounts.ticketFolder, url.searchParams.get('ticket'))) {
        return refusalPage(request, 'incomplete')
      }
      const provider = url.searchParams.get('provider') === 'apple' ? 'apple' : 'google'
      // If create gives null although find saw no account, the answer is 409 and the person can
      // try again.
      const account = accounts.find(email) ?? (await accounts.create(email, provider))
      if (!account) return new Response('Try again', { status: 409 })
      // An address keeps the provider it was registered with: a Google account that arrives with
      // provider=apple gets the refusal page and no session.
      if (accounts.userAnswer(account.id).app_metadata.provider !== provider)
        return refusalPage(request, 'otherKind')
      const { access_token, refresh_token, expires_in, token_type } = accounts.openSession(account)
      // URLSearchParams takes texts, hence the String around the number of seconds.
      const session = { access_token, refresh_token, expires_in: String(expires_in), token_type }
      // 303 makes the browser fetch the return address with GET instead of posting the form again.
      return new Response(null, {
        status: 303,
        headers: { Location: `${back}#${new URLSearchParams(session)}` },
      })
    },
  })
}

/** The session goes only to the application or to our own page, whatever the address asks for. */
function returnAddress(url: URL): string | null {
  const back = url.searchParams.get('redirect_to') ?? ''
  // The application's address must match exactly, while our page may carry any query. The closing
  // question mark is part of the prefix, so /app/desktop-link without a query gives null.
  const allowed =
    back === `${APP_URL_SCHEME}://auth-callback` || back.startsWith(`${url.origin}/app/desktop-link?`)
  return allowed ? back : null
}

function demandKey(route: Route): Route {
  return {
    ...route,
    answer: (request, context) =>
      request.headers.has('apikey')
        ? route.answer(request, context)
        : json({ message: 'No API key found in request' }, 401),
  }
}

function refuse(status: number, errorCode: string, message: string): Response {
  return json({ code: status, error_code: errorCode, msg: message }, status)
}

/** The texts of a JSON body; anything else in it is left out. */
export async function textsIn(request: Request): Promise<Record<string, string | undefined>> {
  // A field of another type looks like a missing one to the callers: { email: 'a@b', lang: 1 }
  // becomes { email: 'a@b' }, and their defaults apply.
  const fields = Object.entries(await fieldsIn(request))
  return Object.fromEntries(
    fields.flatMap(([name, value]) => (typeof value === 'string' ? [[name, value]] : [])),
  )
}
