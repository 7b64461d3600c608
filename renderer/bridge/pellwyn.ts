import type { Pellwyn } from '../../bridge/pellwyn.ts'

/** The way to the main process; missing only where a page runs outside the application. */
export function bridge(): Pellwyn | undefined {
  return (globalThis as { pellwyn?: Pellwyn }).pellwyn
}
