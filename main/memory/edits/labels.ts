/*
 * Lists the relation labels on offer and stores the ones the user types. Built-in labels are made
 * up on each call in the current language, while the user's own come from the labels table. The
 * builtIn flag is added to both here, as it isn't stored.
 */
import { RELATION_TYPES, type RelationLabel, type RelationType } from '../../../common/memory/records.ts'
import { relationName } from '../../../common/memory/relation-names.ts'
import type { MemoryContext } from '../context/context.ts'
import { newId } from '../db/ids.ts'
import { nowIso } from '../db/times.ts'
import { insertRow } from '../rows/write-row.ts'

const LONGEST_LABEL = 60

/** What is offered when a relation is typed by hand: the built-in labels, then the user's own. */
export function listLabels(ctx: MemoryContext): RelationLabel[] {
  const own = ctx.db.all<Omit<RelationLabel, 'builtIn'>>(
    'SELECT id, type, label FROM labels ORDER BY created_at, id',
  )
  return [
    ...RELATION_TYPES.map(type => ({
      id: `builtin:${type}`,
      type,
      label: relationName(type, ctx.lang()),
      builtIn: true,
    })),
    ...own.map(label => ({ ...label, builtIn: false })),
  ]
}

export function saveLabel(ctx: MemoryContext, request: { type: RelationType; label: string }): RelationLabel {
  const { type } = request
  const label = request.label.trim().slice(0, LONGEST_LABEL)
  if (!label) throw new Error('label-required')
  // The lookup uses the trimmed text cut to 60 characters, the same form that is stored. Saving a
  // label twice for one type therefore returns the existing id instead of adding a row.
  let id = ctx.db.scalar<string>('SELECT id FROM labels WHERE type = ? AND label = ?', type, label)
  if (!id) {
    id = newId('lbl')
    insertRow(ctx.db, 'labels', { id, type, label, created_at: nowIso() })
  }
  return { id, type, label, builtIn: false }
}
