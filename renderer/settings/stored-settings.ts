import { useCallback, useEffect, useState } from 'react'
import type { IpcResult } from '../../bridge/contract.ts'
import type { Settings } from '../../common/settings.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { showAppearance } from './appearance.ts'

export interface StoredSettings {
  values: Settings
  /** Shows the new value at once. When it can't be stored, the stored one comes back. */
  save: <Key extends keyof Settings>(key: Key, value: Settings[Key]) => Promise<IpcResult<unknown>>
  /** For a value that the main process has stored itself. */
  adopt: (values: Partial<Settings>) => void
}

/** Null until they are read. */
export function useStoredSettings(): StoredSettings | null {
  const [values, setValues] = useState<Settings | null>(null)
  useEffect(() => {
    void resultOf(bridge()?.settings.getAll()).then(result => {
      if (result.success && result.data) setValues(result.data)
    })
  }, [])
  useEffect(() => {
    if (values) showAppearance(values)
  }, [values])

  const adopt = useCallback(
    (changed: Partial<Settings>) => setValues(before => before && { ...before, ...changed }),
    [],
  )
  const save: StoredSettings['save'] = useCallback(
    async (key, value) => {
      adopt({ [key]: value })
      const result = await resultOf(bridge()?.settings.set(key, value))
      if (!result.success) {
        const stored = await resultOf(bridge()?.settings.getAll())
        if (stored.success && stored.data) setValues(stored.data)
      }
      return result
    },
    [adopt],
  )
  return values && { values, save, adopt }
}
