import { useCallback, useEffect, useState } from 'react'
import type { IpcResult } from '../../bridge/contract.ts'
import type { Settings } from '../../common/settings.ts'
import { answerOf } from '../bridge/answer.ts'
import { bridge } from '../bridge/pellwyn.ts'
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
    void answerOf(bridge()?.settings.getAll()).then(answer => {
      if (answer.success && answer.data) setValues(answer.data)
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
      const answer = await answerOf(bridge()?.settings.set(key, value))
      if (!answer.success) {
        const stored = await answerOf(bridge()?.settings.getAll())
        if (stored.success && stored.data) setValues(stored.data)
      }
      return answer
    },
    [adopt],
  )
  return values && { values, save, adopt }
}
