/*
 * Builds the clients for two bridge namespaces from their member descriptions. Each member becomes
 * a function that finds the real bridge function when called. Listeners go through `subscribe`,
 * which hands back a function to unsubscribe; the others go through `request`, which turns a
 * missing function, an unexpected reply or a thrown error into a failed result.
 */
import { type IpcResult, isMember, type Members } from '../../../bridge/contract.ts'
import { memory } from '../../../bridge/memory.ts'
import type { Pellwyn } from '../../../bridge/pellwyn.ts'
import { research } from '../../../bridge/research.ts'
import { isRecord, messageOf } from '../../../common/values.ts'
import { bridge } from '../../bridge/pellwyn.ts'

/** The memory's requests. They never reject: while the memory can't be reached they fail with "not-ready". */
export const MemoryApi = tolerantClient('memory', memory)
export const ResearchApi = tolerantClient('research', research)

const NOT_READY = { success: false, error: 'not-ready' } as const

/** Whether to show that the memory is getting ready, rather than an error. Takes a result or a query's error. */
export function isMemoryUnavailable(outcome: IpcResult<unknown> | Error | null | undefined): boolean {
  // No outcome yet counts as unavailable too. A successful result gives the reason `false`, which
  // matches neither code.
  if (!outcome) return true
  const reason = outcome instanceof Error ? outcome.message : !outcome.success && outcome.error
  return reason === 'not-ready' || reason === 'signed-out'
}

type Call = (...args: unknown[]) => unknown

function tolerantClient<Name extends 'memory' | 'research'>(
  namespace: Name,
  members: Members,
): Pellwyn[Name] {
  const entries = Object.entries(members).map(([name, member]) => {
    // Looked up at each call rather than once, so a client built before the bridge is there works
    // as soon as it appears.
    const find = () => {
      const found = (bridge()?.[namespace] as Record<string, unknown> | undefined)?.[name]
      return typeof found === 'function' ? (found as Call) : undefined
    }
    const tolerant = isMember(member) && member.kind === 'listener' ? subscribe : request
    return [name, (...args: unknown[]) => tolerant(() => find()?.(...args))]
  })
  return Object.fromEntries(entries)
}

async function request(call: () => unknown): Promise<IpcResult<unknown>> {
  try {
    // A missing bridge function gives undefined here, which is no result and so becomes
    // "not-ready". The await has to stay inside the try, or rejections would escape it.
    const reply = await call()
    return isRecord(reply) && typeof reply.success === 'boolean' ? (reply as IpcResult<unknown>) : NOT_READY
  } catch (error) {
    const message = messageOf(error)
    return !message || /no handler registered/i.test(message) ? NOT_READY : { success: false, error: message }
  }
}

function subscribe(call: () => unknown): () => void {
  try {
    const unsubscribe = call()
    if (typeof unsubscribe === 'function') return unsubscribe as () => void
  } catch {
    // a window without these events
  }
  return () => {}
}
