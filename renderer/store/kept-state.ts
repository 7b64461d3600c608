import { create } from 'zustand'
import { resetOnAccountChange, useAccountId } from '../bridge/account.ts'

const useKept = create<Record<string, unknown>>(() => ({}))
resetOnAccountChange(useKept)

/** `useState` for what the user types: it is still there after a look at another page. */
export function useKeptState<Value>(
  name: string,
  initial: Value,
): [value: Value, set: (next: Value | ((now: Value) => Value)) => void] {
  // an answer that comes after the account has changed must not reach the next one's fields
  const key = `${useAccountId()} ${name}`
  const read = (kept: Record<string, unknown>) => (key in kept ? kept[key] : initial) as Value
  const value = useKept(read)
  const set = (next: Value | ((now: Value) => Value)) =>
    useKept.setState(kept => ({ [key]: next instanceof Function ? next(read(kept)) : next }))
  return [value, set]
}
