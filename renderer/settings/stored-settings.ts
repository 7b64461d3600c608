import { useEffect } from 'react'
import type { IpcResult } from '../../bridge/contract.ts'
import type { Settings } from '../../common/settings.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { invalidate, setQueryData, useBridgeQuery } from '../bridge/query.ts'
import { resultOf } from '../bridge/result.ts'
import { showAppearance } from '../kit/appearance.ts'

const SETTINGS_KEY = ['settings', 'getAll'] as const

export interface StoredSettings {
  values: Settings
  save: typeof save
  adopt: typeof adopt
}

/** Null until they are read. Other screens write settings too, so the values of an earlier visit aren't used. */
export function useStoredSettings(): StoredSettings | null {
  const { data, isFetchedAfterMount } = useBridgeQuery(SETTINGS_KEY, ({ settings }) => settings.getAll())
  const values = isFetchedAfterMount ? data : undefined
  useEffect(() => {
    if (values) showAppearance(values)
  }, [values])
  return values ? { values, save, adopt } : null
}

/** Shows the new value at once. When it can't be stored, the stored one comes back. */
async function save<Key extends keyof Settings>(key: Key, value: Settings[Key]): Promise<IpcResult<unknown>> {
  adopt({ [key]: value })
  const result = await resultOf(bridge()?.settings.set(key, value))
  if (!result.success) await invalidate(SETTINGS_KEY)
  return result
}

/** For a value that the main process has stored itself. */
function adopt(changed: Partial<Settings>): void {
  setQueryData<Settings>(SETTINGS_KEY, before => before && { ...before, ...changed })
}
