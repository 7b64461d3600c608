import { AsyncLocalStorage } from 'node:async_hooks'

const byItself = new AsyncLocalStorage<true>()

/**
 * For work that nobody asked for at that moment. What it writes, also later, doesn't count as the user's: where the
 * user changed the same thing on another device, that stays.
 */
export function automatically<T>(work: () => T): T {
  return byItself.run(true, work)
}

export function isAutomatic(): boolean {
  return byItself.getStore() === true
}
