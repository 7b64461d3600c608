import { withTimeout } from '../../common/timers.ts'
import { messageOf } from '../../common/values.ts'
import type { AccountScope } from './account-scope.ts'
import { inBackground } from './in-background.ts'
import type { Handle } from './requests.ts'

/** A subsystem that hangs must not keep the application from ending for ever. */
const QUIT_LIMIT_MS = 10_000

/**
 * What the shell calls on a subsystem. Hooks run in the order of the list in `shell/services.ts`, `quit` in the
 * reverse order. A hook that fails is logged and does not stop the others. Hooks are called without `this`.
 */
export interface Subsystem {
  registerHandlers?: (handle: Handle) => void
  /** At the start and on every change of user, before the pages hear of it. Switch synchronously. */
  followAccount?: (scope: AccountScope) => void
  /** Just before the main window opens, so keep it short; the returned promise is not awaited. */
  start?: () => unknown
  /** A second after the main window opened: for timers and work that nobody is waiting for. */
  startDeferred?: () => unknown
  /** The main page crashed, reloaded or closed: stop whatever only the page could have stopped. */
  pageLost?: () => unknown
  /** The computer woke from sleep. */
  resume?: () => unknown
  /** Awaited, with a timeout. */
  quit?: () => unknown
}

export function runHook(
  subsystems: readonly Subsystem[],
  hook: 'start' | 'startDeferred' | 'pageLost' | 'resume',
): void {
  for (const subsystem of subsystems) inBackground('main', `${hook} failed`, () => subsystem[hook]?.())
}

/** One after the other, the last of the list first. */
export async function quitAll(subsystems: readonly Subsystem[]): Promise<void> {
  for (const { quit } of subsystems.toReversed()) {
    const done = Promise.resolve().then(quit)
    await withTimeout(QUIT_LIMIT_MS, done, 'it took too long').catch(error =>
      console.warn('[Quit] a last step failed:', messageOf(error)),
    )
  }
}
