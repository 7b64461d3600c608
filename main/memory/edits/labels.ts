import {
  type BuiltInRelationType,
  type MemoryLanguage,
  RELATION_TYPES,
  type RelationLabel,
  type RelationType,
} from '../../../common/memory/records.ts'
import type { MemoryContext } from '../context/context.ts'
import { newId } from '../db/ids.ts'
import { nowIso } from '../db/times.ts'
import { insertRow } from '../rows/write-row.ts'

const BUILT_IN: Record<BuiltInRelationType, Record<MemoryLanguage, string>> = {
  works_at: { en: 'Works at', ja: '勤務先' },
  client_of: { en: 'Client', ja: '顧客' },
  partner_of: { en: 'Business partner', ja: 'ビジネスパートナー' },
  investor_in: { en: 'Investor', ja: '投資家' },
  friend_of: { en: 'Friend', ja: '友人' },
  colleague_of: { en: 'Colleague', ja: '同僚' },
  reports_to: { en: 'Reports to', ja: '上司' },
  member_of: { en: 'Member', ja: 'メンバー' },
  owner_of: { en: 'Owner', ja: 'オーナー' },
  introduced_by: { en: 'Introduced by', ja: '紹介者' },
  family_of: { en: 'Family', ja: '家族' },
  knows: { en: 'Knows', ja: '知人' },
}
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
      label: BUILT_IN[type][ctx.lang()],
      builtIn: true,
    })),
    ...own.map(label => ({ ...label, builtIn: false })),
  ]
}

export function saveLabel(ctx: MemoryContext, request: { type: RelationType; label: string }): RelationLabel {
  const { type } = request
  const label = request.label.trim().slice(0, LONGEST_LABEL)
  if (!label) throw new Error('label-required')
  let id = ctx.db.scalar<string>('SELECT id FROM labels WHERE type = ? AND label = ?', type, label)
  if (!id) {
    id = newId('lbl')
    insertRow(ctx.db, 'labels', { id, type, label, created_at: nowIso() })
  }
  return { id, type, label, builtIn: false }
}
