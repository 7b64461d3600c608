import { type Fault, json, type Route, type Router } from './router.ts'

/** For tests: what came in, and what should go wrong. Each service may add scripts of its own. */
export function controlRoutes(router: () => Router): Route[] {
  return [
    { method: 'GET', path: '/control/routes', answer: () => json(router().addresses) },
    { method: 'GET', path: '/control/requests', answer: () => json(router().requests) },
    {
      method: 'POST',
      path: '/control/faults',
      answer: async request => {
        router().faults.push((await request.json()) as Fault)
        return json({})
      },
    },
    {
      method: 'DELETE',
      path: '/control/faults',
      answer: () => {
        router().faults.length = 0
        return json({})
      },
    },
  ]
}
