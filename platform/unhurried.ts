type Dispatcher = NonNullable<RequestInit['dispatcher']>

/** Where Node.js keeps what its `fetch` sends requests through, whichever module set it. */
const SENDER = Symbol.for('undici.globalDispatcher.1')

/**
 * For `fetch`, which gives up by itself when nothing comes for five minutes: a model on this computer may think for
 * longer. The caller's signal still ends the request, and so does a lost connection.
 */
export const unhurried: Pick<RequestInit, 'dispatcher'> = {
  dispatcher: {
    dispatch: (options, handler) =>
      (globalThis as unknown as Record<symbol, Dispatcher>)[SENDER]!.dispatch(
        { ...options, headersTimeout: 0, bodyTimeout: 0 },
        handler,
      ),
  } as Dispatcher,
}
