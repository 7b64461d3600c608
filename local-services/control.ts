import { type Fault, json, type Route, type Router, routesOf } from './router.ts'

/** For tests: what came in, and what should go wrong. Each service may add scripts of its own. */
export function controlRoutes(router: () => Router): Route[] {
  return routesOf({
    'GET /control/routes': () => json(router().addresses),
    'GET /control/requests': () => json(router().requests),
    'POST /control/faults': async request => {
      router().faults.push((await request.json()) as Fault)
      return json({})
    },
    'DELETE /control/faults': () => {
      router().faults.length = 0
      return json({})
    },
  })
}
