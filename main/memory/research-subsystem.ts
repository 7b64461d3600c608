/*
 * Exposes the research runner through the handlers of 'research'. They share one helper, which
 * gets the context from the host's guarded call, imports the research module and passes both to
 * the handler's work.
 */
import type { Subsystem } from '../basics/subsystem.ts'
import type { MemoryContext } from './context/context.ts'
import type { MemoryHost } from './memory-host.ts'

/**
 * A type query is erased at build time, so naming the module here doesn't load it early.
 */
type Research = typeof import('./research/research.ts')

export function createResearchSubsystem({
  host,
}: {
  host: Pick<MemoryHost, 'guardedMemoryCall'>
}): Subsystem {
  // loaded with the memory, after the start
  const call = <T>(work: (research: Research, ctx: MemoryContext) => T) =>
    host.guardedMemoryCall(async ctx => work(await import('./research/research.ts'), ctx))
  return {
    registerHandlers: handle =>
      handle('research', {
        start: request => call(({ researchRunner }, ctx) => researchRunner(ctx).start(request)),
        // A caller may leave the filter out; the runner then gets an empty object.
        list: filter => call(({ researchRunner }, ctx) => researchRunner(ctx).list(filter ?? {})),
        get: id => call(({ researchRunner }, ctx) => researchRunner(ctx).get(id)),
        cancel: id => call(({ researchRunner }, ctx) => researchRunner(ctx).cancel(id)),
        remove: id => call(({ researchRunner }, ctx) => researchRunner(ctx).remove(id)),
        pin: (id, pinned) => call(({ researchRunner }, ctx) => researchRunner(ctx).pin(id, Boolean(pinned))),
      }),
  }
}
