import type { IpcResult } from '../../bridge/contract.ts'

type Answer<T> = Promise<IpcResult<T>>

/** A request that gets no answer at all reads like one that was refused without a reason. */
export function answerOf<T>(request: Answer<T> | undefined): Answer<T> {
  return request?.catch(() => ({ success: false })) ?? Promise.resolve({ success: false })
}

/** Null where no service answers: that part of the application isn't there, and nothing of it is shown. */
export function answerIfOffered<T>(request: Answer<T> | undefined): Promise<IpcResult<T> | null> {
  return request?.catch(() => null) ?? Promise.resolve(null)
}
