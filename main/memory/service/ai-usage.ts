/*
 * Keeps account of what the AI calls cost. Each reported call becomes one row in `ai_usage`, and
 * some also count towards the spend of an open back-fill. The report reads the same rows back,
 * grouped by task, and derives its totals from those groups.
 */
import type { MemoryUsageReport } from '../../../common/memory/status.ts'
import type { UsageReport } from '../../ai/llm-usage.ts'
import { BACKFILL_OPEN, recordBackfillSpend } from '../context/backfill.ts'
import type { MemoryContext } from '../context/context.ts'
import { newId } from '../db/ids.ts'
import { getMeta } from '../db/meta.ts'
import { addDays, nowIso } from '../db/times.ts'
import { insertRow } from '../rows/write-row.ts'

/** One entry for every call of the language model or the embedding service. */
export function recordUsage(ctx: MemoryContext, { task, ref, usage }: UsageReport): void {
  const { db } = ctx
  // A back-fill's extractions add their own cost; these calls can't tell whom they serve.
  if (
    (task === 'consolidation' || task === 'embedding') &&
    usage.usd > 0 &&
    getMeta(db, BACKFILL_OPEN) === '1'
  )
    recordBackfillSpend(db, usage.usd)
  // The row is written whether or not the cost also went to the back-fill.
  insertRow(db, 'ai_usage', {
    id: newId('use'),
    at: nowIso(),
    task,
    ref,
    tier: usage.tier,
    input_tokens: usage.inputTokens,
    output_tokens: usage.outputTokens,
    cached_tokens: usage.cachedInputTokens,
    usd: usage.usd,
    ttft_ms: usage.ttftMs,
    total_ms: usage.totalMs,
  })
}

export function usageReport(ctx: MemoryContext, sinceIso = addDays(nowIso(), -30)): MemoryUsageReport {
  // `ORDER BY 3` means the third column, the cost, so the most expensive task comes first.
  // Reordering the columns would change the sorting.
  const byTask = ctx.db.all<MemoryUsageReport['byTask'][number]>(
    `SELECT task, COUNT(*) AS calls, round(SUM(usd), 6) AS usd, SUM(input_tokens) AS inputTokens, SUM(output_tokens) AS outputTokens
     FROM ai_usage WHERE at >= ? GROUP BY task ORDER BY 3 DESC`,
    sinceIso,
  )
  // Adding floats can leave a tail, such as 0.1 + 0.2 = 0.30000000000000004; `toFixed(6)` cuts it
  // to 0.3. Without rows in the period, both totals are 0.
  return {
    sinceIso,
    byTask,
    totalUsd: Number(byTask.reduce((sum, { usd }) => sum + usd, 0).toFixed(6)),
    totalCalls: byTask.reduce((sum, { calls }) => sum + calls, 0),
  }
}
