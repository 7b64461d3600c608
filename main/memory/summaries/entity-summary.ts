import { SELF_ID } from '../../../common/identity/vault-store.ts'
import { hash64 } from '../../../common/memory/hash64.ts'
import { isRefusal } from '../../ai/llm-answer.ts'
import type { MemoryContext } from '../context/context.ts'
import { getMeta, setMeta } from '../db/meta.ts'
import { nowIso } from '../db/times.ts'
import { buildEntitySummaryPrompt, entitySummaryPromptVersion } from '../prompts/entity-summary-prompt.ts'
import { nameAliasKey, nameWithAliases, type OwnerIdentity } from '../prompts/self-references.ts'
import { getEntityRow } from '../rows/entities.ts'
import { insertRow } from '../rows/write-row.ts'
import { entitySummaryFacts } from './summary-facts.ts'

const VERSION_KEY = 'entity_summary_prompt_version'

export function ownerIdentity(ctx: MemoryContext): OwnerIdentity | null {
  const self = ctx.identity.store.entities[SELF_ID]
  return nameWithAliases(ctx.ownerDisplayName(), self ? [...self.aliases, self.name] : [])
}

export function queueEntitySummary(
  ctx: MemoryContext,
  entityId: string,
  priority: number,
  delayMs = 0,
): void {
  ctx.jobs.enqueue('entity-summary', `esum:${entityId}`, { entityId }, priority, delayMs)
}

/** Has the model write an entity's summary, unless the facts behind the stored one are unchanged. */
export async function runEntitySummary(ctx: MemoryContext, entityId: string): Promise<void> {
  const { db } = ctx
  const entity = getEntityRow(db, entityId)
  if (!entity || entity.archived || ctx.settings.paused) return
  const owner = ownerIdentity(ctx)
  const facts = entitySummaryFacts(db, entityId, ctx.names(), owner)
  const hash = hash64([`esum-v${entitySummaryPromptVersion}`, nameAliasKey(owner), ...facts].join('\n'))
  if (
    facts.length === 0 ||
    hash === db.scalar<string>('SELECT inputs_hash FROM entity_summaries WHERE entity_id = ?', entityId)
  )
    return
  const reply = await ctx.llm.complete({
    ...buildEntitySummaryPrompt(entity.name, entity.kind, facts, owner),
    task: 'consolidation',
    ref: entityId,
    maxTokens: 400,
    effort: 'low',
    signal: ctx.signal,
  })
  const text = plainSentences(reply.text).slice(0, 1_200)
  if (!text || isRefusal(text) || !db.isOpen || !getEntityRow(db, entityId)) return
  // What the user deleted while the model wrote must not live on in the summary.
  const current = entitySummaryFacts(db, entityId, ctx.names(), owner)
  if (!facts.every(fact => current.includes(fact))) return queueEntitySummary(ctx, entityId, 70)
  const summary = { entity_id: entityId, text, inputs_hash: hash, updated_at: nowIso() }
  insertRow(db, 'entity_summaries', summary, 'OR REPLACE')
  ctx.emitChanged([entityId])
}

/** Without marks, an introduction or dashes. "2019–2021" and "Berlin–Oslo" keep theirs, which join instead of parting. */
function plainSentences(text: string): string {
  return text
    .replace(/\*\*|^#+ .*\n/gm, '')
    .trim()
    .replace(/^[^\n]*:\n+/, '')
    .replace(/(?<=\d)—(?=\d)|(?<=[\p{L}\p{N}])–(?=[\p{L}\p{N}])/gu, '-')
    .replace(/[ \t]*[—–]+[ \t]*/g, ', ')
    .replace(/^, |(?<=\n), /g, '')
}

export function refreshSummariesForPromptVersion(ctx: MemoryContext): void {
  const version = String(entitySummaryPromptVersion)
  if (getMeta(ctx.db, VERSION_KEY) === version) return
  for (const id of ctx.db.column('SELECT entity_id FROM entity_summaries')) {
    if (id !== SELF_ID && !id.startsWith('project:')) queueEntitySummary(ctx, id, 80)
  }
  setMeta(ctx.db, VERSION_KEY, version)
}
