import { isRecord } from '../../common/values.ts'
import { json, type Route } from '../router.ts'
import { asOwner, Refusal, type TableAccess } from './refusal.ts'

/** A remote procedure. It runs in one transaction for the signed-in account, and may throw a `Refusal`. */
export function procedureRoute(
  access: TableAccess,
  name: string,
  run: (userId: string, args: Record<string, unknown>) => unknown,
): Route {
  const answer = asOwner(access, ({ userId, body }) => {
    if (!isRecord(body)) throw new Refusal(400, 'PGRST102', 'Empty or invalid json')
    const result = run(userId, body)
    return result === undefined ? new Response(null, { status: 204 }) : json(result)
  })
  return { method: 'POST', path: `/backend/rest/v1/rpc/${name}`, answer }
}

/** The hosted service's client takes an empty 404 for a success, so what isn't there has to say so. */
export function unknownDatabaseRoutes(): Route[] {
  const answer: Route['answer'] = (_, { params: { rest = '' } }) => {
    const [code, what] = rest.startsWith('rpc/')
      ? ['PGRST202', `function public.${rest.slice('rpc/'.length)}`]
      : ['PGRST205', `table 'public.${rest}'`]
    throw new Refusal(404, code, `Could not find the ${what} in the schema cache`)
  }
  const methods = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE'] as const
  return methods.map(method => ({ method, path: '/backend/rest/v1/*', answer }))
}
