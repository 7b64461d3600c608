/*
 * Builds the rows of the contact list, which the hub uses for its recent people too. `entityList`
 * filters, sorts and cuts the bare entity rows first, and `entityListRow` then runs the costlier
 * queries just for those that remain. Both read the map from `attendance`, which is kept under one
 * key on the database, so the order of the list and the meeting counts come from the same place. A
 * search looks at names and aliases and also at the active items about an entity.
 */
import { searchKey, searchText } from '../../../common/identity/name-key.ts'
import { SELF_ID } from '../../../common/identity/vault-store.ts'
import type { EntityKind } from '../../../common/memory/proposals.ts'
import type { MemoryLanguage, RelationType } from '../../../common/memory/records.ts'
import { relationName } from '../../../common/memory/relation-names.ts'
import type { EntityFilter, EntityOverview } from '../../../common/memory/views.ts'
import type { ReadContext } from '../context/context.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { EntityRow, RelationRow } from '../db/row-types.ts'
import { timeSlices } from '../db/time-slices.ts'
import { newestFirst } from '../db/times.ts'
import { listEntityRows, rowAliases } from '../rows/entities.ts'
import { roleDisambiguator } from '../search/names/role-line.ts'
import { heldBetween } from './item-lists.ts'
import { projectStatus } from './projects.ts'
import { pendingProposalCountOf } from './waiting-proposals.ts'

const SLICE_MS = 10

/**
 * `last` is the date of the newest meeting attended. An entity that attended none has no entry at
 * all, so readers must supply 0 or null themselves.
 */
type Attendance = { entity_id: string; count: number; last: string }

type Words = Record<MemoryLanguage, string>

/** What the other is to the user, where the name of the relation doesn't say it. */
const WORDS_TO_USER: Partial<Record<RelationType, Words>> = {
  reports_to: { en: 'Reports to you', ja: '部下' },
  introduced_by: { en: 'Introduced by you', ja: 'あなたが紹介' },
  knows: { en: 'Knows you', ja: '知人' },
  works_at: { en: 'Works with you', ja: '仕事仲間' },
}

/** The same where the relation runs from the user to the other. */
const WORDS_FROM_USER: Partial<Record<RelationType, Words>> = {
  client_of: { en: 'You are a client', ja: 'あなたが顧客' },
  investor_in: { en: 'You invest here', ja: '出資先' },
  reports_to: { en: 'Manager', ja: '上司' },
  member_of: { en: 'You are a member', ja: '所属先' },
  owner_of: { en: 'You are the owner', ja: 'あなたが所有' },
  introduced_by: { en: 'Introduced you', ja: '紹介者' },
  knows: { en: 'Contact', ja: '知人' },
  works_at: { en: 'Your employer', ja: '勤務先' },
}

/**
 * Shared because a sort compares many pairs, and setting up a collation for each of them would be
 * slow.
 */
const byName = new Intl.Collator()

/**
 * A tool is shown as a person. Code that must tell them apart has to test the `kind` of the row,
 * as `hubRecentPeople` does.
 */
export function entityKindOf({ kind }: Pick<EntityRow, 'kind'>): EntityKind {
  return kind === 'tool' ? 'person' : kind
}

/** Last met first. Only the rows that are returned are built, and others are answered meanwhile. */
export async function entityList(
  ctx: ReadContext,
  { kind, includeArchived, includeSelf, query = '', limit = 500 }: EntityFilter,
): Promise<EntityOverview[]> {
  // Read once here, as the sort below looks up two entries per comparison.
  const met = attendance(ctx.db)
  // The cut comes last, so `limit` counts matches and keeps those met most recently. `heldBetween`
  // turns 0 into 1 and 5000 into 2000.
  const rows = listEntityRows(ctx.db, { kind, includeArchived })
    .filter(row => includeSelf || row.id !== SELF_ID)
    .filter(matching(ctx.db, query.trim()))
    .sort((a, b) => newestFirst(met.get(a.id)?.last, met.get(b.id)?.last) || byName.compare(a.name, b.name))
    .slice(0, heldBetween(limit, 2_000))
  const nextSlice = timeSlices(ctx.db, SLICE_MS)
  const list: EntityOverview[] = []
  for (const row of rows) {
    // Other work can run during this wait. The names and archived flags are those read before the
    // loop, while the counts are queried when the turn of the row comes.
    await nextSlice()
    list.push(entityListRow(ctx, row))
  }
  return list
}

/**
 * For a project the subtitle is its status and there is no relation to the user. For the other
 * kinds the subtitle is the line about their role.
 */
export function entityListRow(ctx: ReadContext, row: EntityRow): EntityOverview {
  const { db, names } = ctx
  const isProject = row.kind === 'project'
  const met = attendance(db).get(row.id)
  return {
    id: row.id,
    kind: entityKindOf(row),
    name: row.name,
    aliases: rowAliases(row),
    subtitle: (isProject ? projectStatus(ctx, row.id) : roleDisambiguator(db, row.id, names)) ?? null,
    relationSummary: isProject ? null : relationToSelfSummary(ctx, row.id),
    meetingCount: met?.count ?? 0,
    lastMeetingAt: met?.last ?? null,
    openCommitments: openCommitmentCount(db, row.id),
    pendingProposals: pendingProposalCountOf(db, row.id),
    archived: Boolean(row.archived),
  }
}

/** The meetings that each entity attended, without those excluded from memory. */
export function attendance(db: MemoryDb): ReadonlyMap<string, Attendance> {
  // Grouping the attendance of everybody for each list row would repeat the same work, so the
  // result is kept under this key. Callers share one Map, which is why it is handed out as
  // read-only.
  return db.memo('attendance', () => {
    const rows = db.all<Attendance>(
      `SELECT e.entity_id, COUNT(*) AS count, MAX(m.date) AS last
       FROM meeting_entities e JOIN meetings m ON m.id = e.meeting_id
       WHERE e.role = 'attendee' AND m.excluded = 0 GROUP BY e.entity_id`,
    )
    return new Map(rows.map(row => [row.entity_id, row]))
  })
}

/**
 * One WHERE with OR counts an item once, even if the entity is both its subject and its owner.
 * COUNT returns a row also when nothing matches, which is what the `!` rests on.
 */
function openCommitmentCount(db: MemoryDb, entityId: string): number {
  // The "+" keeps the planner off the index of kinds, which leads through everybody's commitments.
  return db.scalar<number>(
    `SELECT COUNT(*) FROM items
     WHERE +kind = 'commitment' AND status = 'active' AND (subject_id = ?1 OR owner_id = ?1 OR counterparty_id = ?1)`,
    entityId,
  )!
}

function relationToSelfSummary({ db, lang }: ReadContext, entityId: string): string | null {
  // The "+" keeps the planner off the user's side of the indexes, where nearly all relations are.
  const relations = db.all<Pick<RelationRow, 'type' | 'label' | 'from_id'>>(
    `SELECT type, label, from_id FROM relations
     WHERE status = 'active' AND ((from_id = ?1 AND +to_id = ?2) OR (to_id = ?1 AND +from_id = ?2))
     ORDER BY sticky DESC, updated_at DESC`,
    entityId,
    SELF_ID,
  )
  // The direction picks the table: `reports_to` from the user makes the other the "Manager", and
  // towards the user it reads "Reports to you".
  const words = relations.map(({ type, label, from_id }) => {
    const words = from_id === SELF_ID ? WORDS_FROM_USER : WORDS_TO_USER
    // With `||` an empty label falls through as a null one does. `relationName` covers the types
    // that a table leaves out, such as `client_of` towards the user.
    return label || (words[type]?.[lang] ?? relationName(type, lang))
  })
  // Two relations can give the same words: `knows` in both directions is 知人 twice in Japanese and
  // is shown once, while English gives "Knows you · Contact" in the order of the query. No
  // relation gives an empty string, which becomes null.
  return [...new Set(words)].join(' · ') || null
}

/** By name, by alias or by what is remembered about them. */
function matching(db: MemoryDb, query: string): (row: EntityRow) => boolean {
  if (!query) return () => true
  // One scan of the items answers for the whole list, after which testing a row is a lookup in the
  // Set. `instr` looks for the literal text, so a "%" in the query is no wildcard.
  const subjects = new Set(
    db.column(
      `SELECT DISTINCT subject_id FROM items NOT INDEXED
       WHERE status = 'active' AND (instr(lower(statement), ?1) OR instr(lower(object_text), ?1))`,
      query.toLowerCase(),
    ),
  )
  // Names are compared in their normalised form on both sides, unlike the statements above, which
  // are only put in lower case.
  const key = searchKey(query)
  return row =>
    subjects.has(row.id) || [row.name, ...rowAliases(row)].some(name => searchText(name).includes(key))
}
