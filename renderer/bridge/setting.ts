import type { Settings } from '../../common/settings.ts'
import { bridge } from './pellwyn.ts'
import { resultOf } from './result.ts'

/** Never rejects: undefined when the setting can't be read, as when it was never chosen. */
export async function readSetting<Key extends keyof Settings>(key: Key): Promise<Settings[Key] | undefined> {
  const result = await resultOf(bridge()?.settings.get(key))
  return result.success ? (result.data as Settings[Key] | undefined) : undefined
}
