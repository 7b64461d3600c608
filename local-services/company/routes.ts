/*
 * Turns the endpoint tables into HTTP routes and is where their changes get saved. Each call
 * passes sign-in, membership and role in that order, then runs on a freshly read company document
 * inside one transaction. An endpoint may return plain data, a ready Response or nothing, or throw
 * a Refusal. Beside these routes stand a list of access rows for the account's own meetings, a
 * text in place of the console, and the check for public share links.
 */
import type { CompanyRole } from '../../common/company/roles.ts'
import { fieldsOf, parseJson } from '../../common/values.ts'
import type { Accounts } from '../accounts/accounts.ts'
import { inTransaction } from '../accounts/database.ts'
import { json, type Route } from '../router.ts'
import { answerEndpoints } from './answer-endpoints.ts'
import { CompanyDocument } from './company.ts'
import { directoryEndpoints } from './directory-endpoints.ts'
import { type Answer, Refusal, rights } from './endpoint.ts'
import { meetingEndpoints } from './meeting-endpoints.ts'
import { meetingsOf } from './meetings.ts'
import { memberEndpoints } from './member-endpoints.ts'
import { oversightEndpoints, policyChanges } from './oversight-endpoints.ts'
import { staffChanges, staffLists } from './staff-endpoints.ts'

/**
 * The right of a group guards every endpoint in it, so moving an endpoint to another table changes
 * who may call it. Within a group, a later table would replace an earlier entry with the same
 * address.
 */
const endpointsFor = [
  {
    mayAsk: rights.member,
    endpoints: { ...memberEndpoints, ...meetingEndpoints, ...directoryEndpoints, ...answerEndpoints },
  },
  { mayAsk: rights.oversee, endpoints: { ...oversightEndpoints, ...staffLists } },
  { mayAsk: rights.admin, endpoints: { ...staffChanges, ...policyChanges } },
]

const NO_CONSOLE =
  'The sample company has no console in the browser, and its links join nobody.\n' +
  'To add an account, run: npm run sample-company -- EMAIL ROLE\n'

/** One sample company. Roles and visibility are enforced; an account that hasn't joined sees nothing of it. */
export function companyRoutes(accounts: Accounts): Route[] {
  const { database, accountOf } = accounts
  const document = new CompanyDocument(database)
  // Asked anew at each use, so a changed mode counts at once. An account without a row gives
  // undefined and so false.
  const usesZeroAccess = (userId: string) =>
    database.prepare('SELECT mode FROM user_keys WHERE user_id = ?').get(userId)?.mode === 'e2ee'

  const routeOf = (mayAsk: (role: CompanyRole) => boolean, address: string, answer: Answer): Route => {
    // 'POST /emergency/:id' becomes the method POST and the path '/api/enterprise/emergency/:id',
    // whose `id` reaches the endpoint through `params`.
    const [method, path] = address.split(' ') as [Route['method'], string]
    const respond: Route['answer'] = async (request, { params, url }) => {
      const account = accountOf(request)
      if (!account) return json({ error: 'sign_in_required' }, 401)
      // The body is awaited before the transaction opens. The callback can then run without a
      // pause, and no other request of this process gets in between reading and writing the
      // document.
      const given = parseJson(await request.text())
      return inTransaction(database, () => {
        const company = document.read()
        const me = company?.members.find(({ userId }) => userId === account.id)
        // '/me' answers normally here, so a client can find out whether the account belongs to a
        // company without handling an error.
        if (!company || !me)
          return path === '/me' ? json({ enterprise: false }) : json({ error: 'not_enterprise' }, 403)
        if (!mayAsk(me.role)) return json({ error: 'admin_only' }, 403)
        const meetings = meetingsOf(company, database, usesZeroAccess)
        try {
          const result = answer({
            company,
            me,
            meetings,
            usesZeroAccess,
            url,
            id: params.id ?? '',
            body: fieldsOf(given),
          })
          // Written after every successful answer, reads included, so endpoints can change the
          // document or add to its log without saving. A Response is passed on unchanged, and no
          // result becomes an empty object.
          document.write(company)
          return result instanceof Response ? result : json(result ?? {})
        } catch (error) {
          // Other errors leave the callback for inTransaction to see. A Refusal is handled inside
          // it, so that the log can still be written. Reading the document again drops whatever
          // the endpoint had half changed; only the audit list is carried over.
          if (!(error instanceof Refusal)) throw error
          // a refusal changes nothing but the log, which records the attempt
          document.write({ ...(document.read() ?? company), audit: company.audit })
          return json(error.body, error.status)
        }
      })
    }
    return { method, path: `/api/enterprise${path}`, answer: respond }
  }

  const ownAccessRows: Route['answer'] = (request, { url }) => {
    const account = accountOf(request)
    if (!account) return json({ code: 'PGRST301', message: 'JWT expired' }, 401)
    const query = url.searchParams
    // 'eq.abc' gives 'abc'. Without a filter of this form the id is null, and coalesce then
    // compares each id with itself, which selects all meetings of the account.
    const id = query.get('meeting_id')?.match(/^eq\.(.+)/)?.[1] ?? null
    const own = database
      .prepare('SELECT id FROM meetings WHERE user_id = ? AND id = coalesce(?, id) ORDER BY id')
      .all(account.id, id)
    const stored = document.read()?.access ?? {}
    // An empty array adds nothing in flatMap, so meetings without stored access are left out.
    const rows = own.flatMap(({ id }) => {
      const access = stored[String(id)]
      if (!access) return []
      return {
        meeting_id: id,
        visibility: access.visibility,
        team_id: access.teamId,
        owner_user_id: account.id,
        category: access.category,
        suggested_category: null,
        suggestion_state: access.suggestionState,
        participant_user_ids: access.participants,
      }
    })
    // A missing offset is null, which Number turns into 0. With 5 rows, offset 2 and limit 2
    // return the third and fourth.
    const first = Number(query.get('offset'))
    return json(rows.slice(first, first + Number(query.get('limit') ?? rows.length)))
  }

  return [
    ...endpointsFor.flatMap(({ mayAsk, endpoints }) =>
      Object.entries(endpoints).map(([address, answer]) => routeOf(mayAsk, address, answer)),
    ),
    { method: 'GET', path: '/backend/rest/v1/meeting_access', answer: ownAccessRows },
    ...['/enterprise', '/enterprise/*'].map(
      (path): Route => ({ method: 'GET', path, answer: () => new Response(NO_CONSOLE, { status: 501 }) }),
    ),
  ]
}

/** False for a member while the company's policy forbids public share links. */
export function mayShareOutside(accounts: Accounts, userId: string): boolean {
  const company = new CompanyDocument(accounts.database).read()
  // Without a company, or for an account outside it, the first half is already true and the policy
  // isn't consulted.
  return !company?.members.some(member => member.userId === userId) || company.policy.allow_external_share
}
