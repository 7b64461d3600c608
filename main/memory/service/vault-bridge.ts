/*
 * Lets the identity store reach the memory through plain functions that hold on to one open
 * memory. Most of them pass the call on; a change of identity also finds out who was renamed, so
 * that summaries with the old name are renewed.
 */
import type { MemoryBridge } from '../../identity/ports.ts'
import { answerHomeQuestion } from '../answers/home-answer.ts'
import { enqueueMeeting } from '../context/queue-work.ts'
import { rebuild } from '../jobs/rebuild.ts'
import { researchRunner } from '../research/research.ts'
import { tombstoneKeys } from '../rows/tombstones.ts'
import { outdateSummary, summariesNaming } from '../summaries/entity-summary.ts'
import { applyLegacyMemoryOps } from '../vault/apply-ops.ts'
import { projectStore } from '../vault/project-store.ts'
import type { MemoryService } from './memory-service.ts'

/** An open memory as the identity store sees it. */
export function vaultBridge(memory: MemoryService): MemoryBridge {
  return {
    ready: userId => userId === memory.userId && memory.db.isOpen && memory.migrated,
    project: (store, options) => projectStore(memory.db, store, options),
    applyLegacyMemoryOps: (store, ops, source) => applyLegacyMemoryOps(memory, store, ops, source),
    identityChanged(store, ops) {
      // Read before `follow`, because the old names are needed below.
      const before = memory.identity.store
      memory.identity.follow(store)
      memory.sync?.noteIdentity(store)
      const ids = ops.map(op => ('entity' in op && typeof op.entity === 'string' ? op.entity : null))
      const renamed = Object.values(before.entities).filter(
        ({ id, name }) => store.entities[id] && store.entities[id].name !== name,
      )
      // An earlier version's hash holds no name and would still match after a rename. The mark
      // matches no input, so the summary counts as outdated.
      for (const { id } of renamed) if (ids.includes(id)) outdateSummary(memory.db, id)
      // Searches for the old name, which is the one that the stored texts still use.
      memory.emitChanged([...ids, ...renamed.flatMap(({ name }) => summariesNaming(memory.db, name))])
    },
    enqueueMeeting: meetingId => enqueueMeeting(memory, meetingId),
    rebuildAll: async () => rebuild(memory, { scope: 'all', dryRun: false }),
    isNameTombstoned: name =>
      memory.db.get(
        `SELECT 1 FROM tombstones WHERE name_key IN (?, ?) AND kind = 'name'`,
        ...tombstoneKeys(name),
      ) !== undefined,
    async answerHome(request, onDelta, signal) {
      if (!request.forceResearch) return answerHomeQuestion(memory, request, onDelta, signal)
      const { question, requestId } = request
      // The research goes on as a task, so the answer returns empty at once, with the id to follow
      // it by.
      const task = researchRunner(memory).start({ question, origin: 'home', originRequestId: requestId })
      return { full: '', extras: { researchTaskId: task.id, citations: [] }, material: '' }
    },
  }
}
