import type { UseQueryResult } from '@tanstack/react-query'
import type { IpcResult } from '../../../bridge/contract.ts'
import type { Undoable } from '../../../common/memory/edits.ts'
import { invalidate, useBridgeQuery } from '../../bridge/query.ts'
import { resultOf } from '../../bridge/result.ts'
import { showToast, showUndoToast } from '../../kit/toast.ts'
import { refusalText } from '../../texts/refusal.ts'
import { MemoryApi } from './api.ts'

/** Data of the memory. It is loaded again whenever the memory changes or opens. */
export function useMemoryQuery<Data>(
  key: readonly unknown[],
  request: (memory: typeof MemoryApi) => Promise<IpcResult<Data>>,
  options?: Parameters<typeof useBridgeQuery>[2],
): UseQueryResult<Data> {
  return useBridgeQuery(['memory', ...key], () => request(MemoryApi), options)
}

export function reloadMemory(): Promise<void> {
  return invalidate(['memory'])
}

/** Waits for a write, says so when it failed, and reloads what the screens show either way. */
export async function changeMemory<Data>(request: Promise<IpcResult<Data>>): Promise<IpcResult<Data>> {
  const result = await resultOf(request)
  if (!result.success) showToast(saveFailureText(result), 'error')
  await reloadMemory()
  return result
}

/** The same for what a slip of the hand can do: it says what was done, and offers to take it back. */
export async function changeUndoably<Data extends Undoable>(
  request: Promise<IpcResult<Data>>,
  done: string,
): Promise<IpcResult<Data>> {
  const result = await changeMemory(request)
  if (result.success) {
    const { undoToken } = result.data
    showUndoToast(done, () => changeMemory(MemoryApi.undo({ undoToken })))
  }
  return result
}

export function saveFailureText(result: IpcResult<unknown> & { success: false }): string {
  return refusalText('failures.save', result)
}
