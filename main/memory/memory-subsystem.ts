/*
 * Connects the memory host to the rest of the application: recordings feed it meeting events,
 * usage reports go to the open memory, and the vault can wait for it. Page requests pass through
 * the host's guard before the operations, loaded on first use, answer them.
 */
import { memory as requests } from '../../bridge/memory.ts'
import type { UsageReport } from '../ai/llm-usage.ts'
import type { Subsystem } from '../basics/subsystem.ts'
import { MemoryHost, type MemoryHostDeps } from './memory-host.ts'
import type { MemoryOperations, OperationDeps } from './operations.ts'
import type { MemoryService } from './service/memory-service.ts'

export interface MemoryDeps extends Omit<MemoryHostDeps, 'meetings'>, OperationDeps {
  subscribeLlmUsage(listener: (report: UsageReport) => void): void
}

export interface MemorySubsystem extends Subsystem {
  host: MemoryHost
}

/**
 * Operations differ in their parameters, so a lookup by name needs one loose type.
 */
type Operation = (memory: MemoryService, ...args: unknown[]) => unknown

export function createMemorySubsystem(deps: MemoryDeps): MemorySubsystem {
  const { recordings, vault } = deps
  const host = new MemoryHost({
    ...deps,
    meetings: { list: () => recordings.getMeetingsList(), get: id => recordings.getMeetingData(id) },
  })
  recordings.subscribeMeetingEvents((kind, meetingId) => host.onMeetingEvent(kind, meetingId))
  // A report that comes while no memory is open is dropped, unlike meeting events, which the host
  // holds during opening.
  deps.subscribeLlmUsage(report => host.get()?.recordUsage(report))
  // Resolves to the reason when opening failed, and to null when it opened or nobody is signed in.
  vault.whenMemoryOpen = async () => {
    await host.whenOpen()
    return host.failure
  }

  let operations: Promise<MemoryOperations> | undefined
  function answer(name: keyof MemoryOperations, args: unknown[]): Promise<unknown> {
    return host.guardedMemoryCall(async memory => {
      // The promise itself is kept, so requests that arrive together share one import.
      operations ??= import('./operations.ts').then(({ memoryOperations }) => memoryOperations(deps))
      const operation = (await operations)[name] as Operation
      // Only the first argument is passed on. Null becomes undefined, because default parameters
      // apply to undefined alone.
      return operation(memory, args[0] ?? undefined)
    })
  }

  const names = (Object.keys(requests) as Array<keyof typeof requests>).filter(
    (name): name is keyof MemoryOperations => requests[name].kind === 'request',
  )
  return {
    host,
    registerHandlers: handle =>
      handle(
        'memory',
        Object.fromEntries(names.map(name => [name, (...args: unknown[]) => answer(name, args)])),
      ),
    followAccount: scope => host.followAccount(scope),
    startDeferred: () => host.start(),
    quit: () => host.close(),
  }
}
