import { HOUR_MS } from '../common/clock.ts'

type Dispatcher = NonNullable<RequestInit['dispatcher']>

/** Where Node.js keeps what its `fetch` sends requests through, whichever module set it. */
const SENDER = Symbol.for('undici.globalDispatcher.1')

/**
 * For `fetch`, which gives up by itself when nothing comes for five minutes: a model on this computer may think for
 * longer. After an hour it has hung, and what waits behind the request goes on. The caller's signal and a lost
 * connection end it before.
 */
export const unhurried: Pick<RequestInit, 'dispatcher'> = {
  dispatcher: {
    dispatch: (options, handler) =>
      (globalThis as unknown as Record<symbol, Dispatcher>)[SENDER]!.dispatch(
        { ...options, headersTimeout: HOUR_MS, bodyTimeout: HOUR_MS },
        handler,
      ),
  } as Dispatcher,
}
