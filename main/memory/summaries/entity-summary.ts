import { SELF_ID } from '../../../common/identity/vault-store.ts'
import { hash64 } from '../../../common/memory/hash64.ts'
import { isRefusal } from '../../ai/llm-answer.ts'
import type { MemoryContext } from '../context/context.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import { getMeta, setMeta } from '../db/meta.ts'
import type { EntityRow } from '../db/row-types.ts'
import { nowIso } from '../db/times.ts'
import { buildEntitySummaryPrompt, entitySummaryPromptVersion } from '../prompts/entity-summary-prompt.ts'
import { nameAliasKey, nameWithAliases, type OwnerIdentity } from '../prompts/self-references.ts'
import { getEntityRow, rowAliases } from '../rows/entities.ts'
import { insertRow } from '../rows/write-row.ts'
import { entitySummaryFacts } from './summary-facts.ts'

const VERSION_KEY = 'entity_summary_prompt_version'
const EDIT_PAUSE_MS = 10_000

export function ownerIdentity(ctx: MemoryContext): OwnerIdentity | null {
  const self = ctx.identity.store.entities[SELF_ID]
  return nameWithAliases(ctx.ownerDisplayName(), self ? [...self.aliases, self.name] : [])
}

export function queueEntitySummary(
  ctx: MemoryContext,
  entityId: string,
  priority: number,
  delayMs = 0,
  options: { debounce?: boolean } = {},
): void {
  ctx.jobs.enqueue('entity-summary', `esum:${entityId}`, { entityId }, priority, delayMs, options)
}

export function isSummaryQueued(db: MemoryDb, entityId: string): boolean {
  return Boolean(db.get(`SELECT 1 FROM jobs WHERE key = ? AND state <> 'failed'`, `esum:${entityId}`))
}

/**
 * After the user changed something about these entities. A summary goes at once when anything that it was written from
 * is gone, so that no page and no answer repeats it. The new one is written when the edits pause.
 */
export function renewSummaries(ctx: MemoryContext, entityIds: Iterable<string>): void {
  const { db } = ctx
  const owner = ownerIdentity(ctx)
  for (const id of entityIds) {
    const entity = getEntityRow(db, id)
    if (!entity || entity.archived) continue
    const facts = entitySummaryFacts(db, id, ctx.names(), owner)
    const inputs = hashInputs(entity, facts, owner)
    const stored = storedInputs(db, id)
    if ([inputs, formerInputs(facts, owner)].includes(stored ?? '')) continue
    const known = hashInputs(
      entity,
      withFormerWords(entitySummaryFacts(db, id, ctx.names(), owner, 2)),
      owner,
    )
    if (facts.length === 0 || stored?.split(' ').some(input => !known.includes(input))) dropSummary(db, id)
    if (facts.length > 0 && (stored || entity.kind !== 'project'))
      queueEntitySummary(ctx, id, 15, EDIT_PAUSE_MS, { debounce: true })
  }
}

/** Whose summary speaks of somebody. */
export function summariesNaming(db: MemoryDb, name: string): string[] {
  return db.column('SELECT entity_id FROM entity_summaries WHERE instr(text, ?)', name)
}

/** An earlier version didn't store for which name a summary was written. */
export function outdateSummary(db: MemoryDb, entityId: string): void {
  db.run(`UPDATE entity_summaries SET inputs_hash = 'renamed' WHERE entity_id = ?`, entityId)
}

/** One hash for each thing that a summary is written from. */
function hashInputs({ name }: EntityRow, facts: readonly string[], owner: OwnerIdentity | null): string {
  return [`esum-v${entitySummaryPromptVersion}`, nameAliasKey(owner), name, ...facts].map(hash64).join(' ')
}

/** Earlier versions didn't tell who promised what, and their summaries stay until new ones are written. */
const inFormerWords = (fact: string) => fact.replace(/, promised by .*(?=, commitment \w+\)$)/, '')
const withFormerWords = (facts: readonly string[]) => facts.flatMap(fact => [fact, inFormerWords(fact)])

/** What earlier versions store, also on another device. */
function formerInputs(facts: readonly string[], owner: OwnerIdentity | null): string {
  const former = [`esum-v${entitySummaryPromptVersion}`, nameAliasKey(owner), ...facts.map(inFormerWords)]
  return hash64(former.join('\n'))
}

function storedInputs(db: MemoryDb, entityId: string): string | undefined {
  return db.scalar<string>('SELECT inputs_hash FROM entity_summaries WHERE entity_id = ?', entityId)
}

function dropSummary(db: MemoryDb, entityId: string): boolean {
  return db.run('DELETE FROM entity_summaries WHERE entity_id = ?', entityId).changes > 0
}

/** Has the model write an entity's summary, unless the facts behind the stored one are unchanged. */
export async function runEntitySummary(ctx: MemoryContext, entityId: string): Promise<void> {
  const { db } = ctx
  const entity = getEntityRow(db, entityId)
  if (!entity || entity.archived || ctx.settings.paused) return
  const owner = ownerIdentity(ctx)
  const facts = entitySummaryFacts(db, entityId, ctx.names(), owner)
  if (facts.length === 0) {
    if (dropSummary(db, entityId)) ctx.emitChanged([entityId])
    return
  }
  const inputs = hashInputs(entity, facts, owner)
  const stored = storedInputs(db, entityId) ?? ''
  if ([inputs, formerInputs(facts, owner)].includes(stored)) return
  // the model may be away for days; after the version and the names come the facts
  const known = withFormerWords(entitySummaryFacts(db, entityId, ctx.names(), owner, 2)).map(hash64)
  const isAnyGone = stored.split(' ').some((input, i) => i > 2 && !known.includes(input))
  if (isAnyGone && dropSummary(db, entityId)) ctx.emitChanged([entityId])
  const aliases = entityId === SELF_ID ? [] : rowAliases(entity)
  const called = aliases.length > 0 ? `${entity.name} (also called ${aliases.join(', ')})` : entity.name
  const reply = await ctx.llm.complete({
    ...buildEntitySummaryPrompt(called, entity.kind, facts, owner),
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
  const summary = { entity_id: entityId, text, inputs_hash: inputs, updated_at: nowIso() }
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

/** What the model was away for too long to write. The summaries that these replace may be gone already. */
export function queueFailedSummaries(ctx: MemoryContext): void {
  const failed = ctx.db.column(
    `SELECT payload_json ->> 'entityId' FROM jobs WHERE kind = 'entity-summary' AND state = 'failed'`,
  )
  for (const id of failed) queueEntitySummary(ctx, id, 80)
}

export function refreshSummariesForPromptVersion(ctx: MemoryContext): void {
  const version = String(entitySummaryPromptVersion)
  if (getMeta(ctx.db, VERSION_KEY) === version) return
  for (const id of ctx.db.column('SELECT entity_id FROM entity_summaries')) {
    if (id !== SELF_ID && !id.startsWith('project:')) queueEntitySummary(ctx, id, 80)
  }
  setMeta(ctx.db, VERSION_KEY, version)
}
