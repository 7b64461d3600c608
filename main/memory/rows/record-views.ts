/** Item and relation rows as the records that pages and prompts work with. */
import { predicateLabel } from '../../../common/memory/predicates.ts'
import type { ProposedItem } from '../../../common/memory/proposals.ts'
import type {
  CommitmentState,
  MemoryItem,
  MemoryLanguage,
  MemoryRelation,
} from '../../../common/memory/records.ts'
import { lastDayOf } from '../../../common/memory/validity.ts'
import { labelIn } from '../../../common/speakers/speaker-labels.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { ItemRow, RelationRow } from '../db/row-types.ts'
import { today } from '../db/times.ts'
import { evidenceForTarget, evidenceViews } from './evidence.ts'
import { roleIn } from './jobs.ts'
import type { NameResolver } from './names.ts'
import { pendingCompletionIds } from './proposals.ts'

/**
 * The first rule that matches wins, so a stored outcome outranks the due date. `likelyDone` is
 * tested before the date, which keeps an active commitment with a waiting completion from showing
 * as overdue.
 */
export function commitmentStateOf(
  { kind, status, due_date: due }: Pick<ItemRow, 'kind' | 'status' | 'due_date'>,
  likelyDone = false,
): CommitmentState | null {
  if (kind !== 'commitment') return null
  if (status === 'completed') return 'done'
  if (status === 'cancelled' || status === 'retracted' || status === 'superseded') return 'cancelled'
  if (likelyDone && status === 'active') return 'likely_done'
  // Only the shapes 2024-05 and 2024-05-31 go on to the comparison. Free text such as "next week",
  // or a bare year, leaves the commitment open.
  if (!due || !/^\d{4}-\d{2}(?:-\d{2})?$/.test(due)) return 'open'
  // The comparison is strict: if today is 2024-06-01, a last day of 2024-05-31 is overdue, but one
  // of 2024-06-01 is still open.
  return lastDayOf(due) < today() ? 'overdue' : 'open'
}

/** What an item says, without its name, its history and its state. */
export function proposedItemOf(row: ItemRow) {
  // `satisfies` checks these fields against `ProposedItem` and still leaves the callers the
  // narrower inferred type.
  return {
    kind: row.kind,
    epistemic: row.epistemic,
    subjectId: row.subject_id,
    predicate: row.predicate,
    statement: row.statement,
    objectText: row.object_text,
    objectEntityId: row.object_entity_id,
    contextProjectId: row.context_project_id,
    contextOrgId: row.context_org_id,
    validFrom: row.valid_from,
    ownerId: row.owner_id,
    counterpartyId: row.counterparty_id,
    confidence: row.confidence,
  } satisfies ProposedItem
}

/** Statements are stored with English keys and speakers, so that they compare whatever the language of the window. */
export function shownStatement(
  { predicate, object_text, statement }: Pick<ItemRow, 'predicate' | 'object_text' | 'statement'>,
  lang: MemoryLanguage,
): string {
  // Called without a language, `predicateLabel` gives the wording to compare with the stored one.
  // If the label is "Budget" and the object text "10k", then "Budget: 10k" is a pair and gets its
  // label translated, while "The budget is 10k" is a sentence and goes through `labelIn`.
  const isPair = statement === `${predicateLabel(predicate)}: ${object_text}`
  return isPair ? `${predicateLabel(predicate, lang)}: ${object_text}` : labelIn(lang, statement)
}

/**
 * `name` is called apart from its resolver. That works because `nameResolver` keeps its state in a
 * closure; an implementation that used `this` would break here.
 */
function shownName({ lang, name }: NameResolver, id: string): string {
  return labelIn(lang, name(id))
}

export function itemView(db: MemoryDb, row: ItemRow, names: NameResolver): MemoryItem {
  // The kind is tested first, so that other items don't set off the scan of the proposals.
  const likelyDone = row.kind === 'commitment' && pendingCompletionIds(db).has(row.id)
  // `statement` has to follow the spread, which also brings the stored wording; in the other order
  // that wording would win.
  return {
    ...proposedItemOf(row),
    statement: shownStatement(row, names.lang),
    id: row.id,
    origin: row.origin,
    status: row.status,
    subjectName: shownName(names, row.subject_id),
    validTo: row.valid_to,
    observedAt: row.observed_at,
    supersededBy: row.superseded_by,
    supersedes: row.supersedes,
    conflictGroup: row.conflict_group,
    sticky: Boolean(row.sticky),
    ownerName: row.owner_id ? shownName(names, row.owner_id) : null,
    counterpartyName: row.counterparty_id ? shownName(names, row.counterparty_id) : null,
    dueDate: row.due_date,
    commitmentState: commitmentStateOf(row, likelyDone),
    evidence: evidenceViews(db, evidenceForTarget(db, 'item', row.id)),
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  }
}

export function relationView(db: MemoryDb, row: RelationRow, names: NameResolver): MemoryRelation {
  // The role comes from `roleIn` instead of straight from the row. The context's name is taken
  // from the resolver as it is, without the `labelIn` step that both ends go through.
  return {
    id: row.id,
    fromId: row.from_id,
    fromName: shownName(names, row.from_id),
    toId: row.to_id,
    toName: shownName(names, row.to_id),
    type: row.type,
    label: row.label,
    role: roleIn(db, row),
    contextId: row.context_id,
    contextName: row.context_id ? names.name(row.context_id) : null,
    validFrom: row.valid_from,
    validTo: row.valid_to,
    status: row.status,
    origin: row.origin,
    sticky: Boolean(row.sticky),
    confidence: row.confidence,
    evidence: evidenceViews(db, evidenceForTarget(db, 'relation', row.id)),
    updatedAt: row.updated_at,
  }
}
