/** What the host loads when a memory is first opened, and with it nearly all of the memory's code. */

import type { MemoryContext } from './context/context.ts'
import { researchRunner } from './research/research.ts'
import { refreshSummariesForPromptVersion } from './summaries/entity-summary.ts'

export { openMemoryDb } from './db/open.ts'
export { MemoryService } from './service/memory-service.ts'
export { vaultBridge } from './service/vault-bridge.ts'

/** Picks up what an earlier run, or an earlier version, left to do. */
export function resumeWork(ctx: MemoryContext): void {
  researchRunner(ctx).recover()
  refreshSummariesForPromptVersion(ctx)
}
