/*
 * Keeps the memory's settings as one JSON value in the meta table. Loading lays the stored value
 * over the defaults, and a change lays a patch over the settings in the context, both through the
 * same merge. A change is stored and put into the context before work is queued and the status
 * goes out, so these find the new settings.
 */
import { DEFAULT_MEMORY_SETTINGS, type MemoryServiceSettings } from '../../../common/memory/status.ts'
import { fieldsOf, parseJson } from '../../../common/values.ts'
import type { MemoryContext } from '../context/context.ts'
import { queueReconcile, queueRetentionSweep } from '../context/queue-work.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import { getMeta, setMeta } from '../db/meta.ts'
import { nowIso } from '../db/times.ts'

export function loadSettings(db: MemoryDb): MemoryServiceSettings {
  return patched(DEFAULT_MEMORY_SETTINGS, fieldsOf(parseJson(getMeta(db, 'settings') ?? '')))
}

export function setSettings(
  ctx: MemoryContext,
  patch: Partial<MemoryServiceSettings> = {},
): MemoryServiceSettings {
  const settings = patched(ctx.settings, patch)
  setMeta(ctx.db, 'settings', JSON.stringify(settings))
  ctx.settings = settings
  // Asks for the key, not for its value, since `null` is a valid number of days too and would fail
  // a test for truth.
  if ('retentionDays' in patch) queueRetentionSweep(ctx, nowIso())
  if (patch.paused === false || patch.semanticIndex === true) queueReconcile(ctx)
  ctx.emitStatus(true)
  return settings
}

/** A value of the wrong kind is ignored. */
function patched(settings: MemoryServiceSettings, patch: Record<string, unknown>): MemoryServiceSettings {
  const flag = (key: Exclude<keyof MemoryServiceSettings, 'retentionDays'>) =>
    typeof patch[key] === 'boolean' ? patch[key] : settings[key]
  // With 30 days set, a patch of 0, -5 or "7" leaves 30, while `null` replaces it.
  const days = patch.retentionDays
  return {
    retentionDays: days === null || (typeof days === 'number' && days > 0) ? days : settings.retentionDays,
    paused: flag('paused'),
    autoApplyLowRisk: flag('autoApplyLowRisk'),
    semanticIndex: flag('semanticIndex'),
  }
}
