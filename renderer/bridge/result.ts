import type { IpcResult } from '../../bridge/contract.ts'

type Reply<T> = Promise<IpcResult<T>>

/** Never rejects: a request that can't be delivered becomes a failure without a reason. */
export function resultOf<T>(request: Reply<T> | undefined): Reply<T> {
  return request?.catch(() => ({ success: false })) ?? Promise.resolve({ success: false })
}

/** Never rejects: null when the request can't be delivered or has no handler. */
export function resultOrNull<T>(request: Reply<T> | undefined): Promise<IpcResult<T> | null> {
  return request?.catch(() => null) ?? Promise.resolve(null)
}

/** A failed request as an exception. Branch on `code`; the message is for people. */
export class RequestError extends Error {
  readonly code: string | undefined

  constructor({ error, code }: { error?: string; code?: string }) {
    super(error ?? code ?? '')
    this.code = code
  }
}

/** The data of a request, or a `RequestError`. */
export async function dataOf<T>(request: Reply<T> | undefined): Promise<T> {
  const result = await resultOf(request)
  if (!result.success) throw new RequestError(result)
  return result.data as T
}
