/*
 * Carries a list of identity-store operations over into the database's items, relations and notes.
 * The entry point turns the source into provenance and runs the list in one transaction, where
 * each operation goes to a handler that shares the Run. A handler gives back the entities it
 * touched and perhaps a line for the user, or nothing if it skipped the operation. When the user's
 * list is a deletion followed by an addition, it is first tried as a correction of one row.
 * Listeners and the embedding queue are told only after the transaction has returned.
 */
import { JOB_ATTRIBUTES } from '../../../common/identity/entities.ts'
import { normalizeNameKey } from '../../../common/identity/name-key.ts'
import { canonicalRelationType } from '../../../common/identity/relations.ts'
import { resolveEntityId } from '../../../common/identity/resolve-entity.ts'
import type { VaultOp, VaultOpOf } from '../../../common/identity/vault-op.ts'
import { SELF_ID, type VaultStore } from '../../../common/identity/vault-store.ts'
import { hash64 } from '../../../common/memory/hash64.ts'
import { itemDedupeKey, relationKey } from '../../../common/memory/keys.ts'
import { isSingleValuedPredicate, predicateLabel } from '../../../common/memory/predicates.ts'
import { isText } from '../../../common/values.ts'
import { employerNamed } from '../../identity/model/split-ops.ts'
import type { MemoryContext } from '../context/context.ts'
import { queueItemEmbedding } from '../context/queue-work.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { ItemRow, RelationRow } from '../db/row-types.ts'
import { nowIso, today } from '../db/times.ts'
import { forgetItem, itemAudit, supersedeSingleValuedItems } from '../edits/items.ts'
import { endRelationRow, forgetRelation, relationAudit } from '../edits/relations.ts'
import { USER_STATED } from '../edits/stated.ts'
import { insertAudit } from '../rows/audit.ts'
import { getEntityRow } from '../rows/entities.ts'
import { entitiesIn, getItemByLegacyFact, getItemRow, insertItem, updateItemRow } from '../rows/items.ts'
import { IS_ROLE, IS_ROLE_OR_TITLE, startJob } from '../rows/jobs.ts'
import type { NameResolver } from '../rows/names.ts'
import { getNoteRow, insertNote, softDeleteNote, updateNoteRow } from '../rows/notes.ts'
import {
  currentEmployment,
  getRelationRow,
  holdsNow,
  insertRelation,
  type RelationRowPatch,
  updateRelationRow,
} from '../rows/relations.ts'
import { addTombstone, hasTombstone, tombstoneItemEvidence, tombstoneRelation } from '../rows/tombstones.ts'
import type { JobUndo } from '../rows/undo-records.ts'
import { relationText } from '../views/entity-page.ts'
import { provenanceOf } from './provenance.ts'

interface Run {
  db: MemoryDb
  store: VaultStore
  names: NameResolver
  provenance: ReturnType<typeof provenanceOf>
  actor: string
}

/** The entities that an operation changed, and what the user is told of it. Nothing for an operation that was skipped. */
type Effect = { touched: ReturnType<typeof entitiesIn>; line?: string } | undefined

/** Applies the database's share of identity-store operations, all or none. Returns each change with its operation. */
export function applyLegacyMemoryOps(
  ctx: MemoryContext,
  store: VaultStore,
  ops: readonly VaultOp[],
  source: string,
): Array<{ op: VaultOp; line: string }> {
  if (ops.length === 0) return []
  const provenance = provenanceOf(source, 'extraction:legacy')
  // For a meeting the audit names plain 'extraction' as the actor, although the rows are created
  // by 'extraction:legacy'. For the user's own word both are the same, 'chat' or 'user'.
  const actor = provenance.sticky ? provenance.createdBy : 'extraction'
  const run: Run = { db: ctx.db, store, names: ctx.names(), provenance, actor }
  const effects = ctx.db.tx(() => {
    // A correction that returns nothing has written nothing, so the same list can still be applied
    // one by one below. If it succeeds, the change is reported under the second operation, the
    // addition.
    const corrected = provenance.sticky && correctInPlace(run, ops)
    if (corrected) return [{ ...corrected, op: ops[1]! }]
    // a role that comes or goes with a new employer is the one held there
    const isRole = (op: VaultOp) =>
      (op.op === 'setAttribute' || op.op === 'deleteAttribute') && isRoleKey(op.key)
    // Both halves keep their own order, so a list of role, employer, fact runs as employer, fact,
    // role.
    return [...ops.filter(op => !isRole(op)), ...ops.filter(isRole)].flatMap(op => {
      const effect = apply(run, op)
      return effect ? { ...effect, op } : []
    })
  })
  // Stands outside the transaction: if that throws, nobody hears of rows that were rolled back.
  if (effects.length > 0) ctx.emitChanged(effects.flatMap(effect => effect.touched))
  queueItemEmbedding(ctx)
  // An effect without a line, such as a mirrored note, was announced above but is not returned, so
  // the result can be shorter than the list of changes.
  return effects.flatMap(({ op, line }) => (line === undefined ? [] : { op, line }))
}

const isRoleKey = (key: string) => JOB_ATTRIBUTES.role.some(each => each === key)

/**
 * Operations without a case, such as upsertEntity, fall through the switch and count as skipped.
 * Attribute operations are split on the key alone: a role key becomes a fact with the predicate
 * 'role', any other key is taken for the employer, so callers pass job attributes only.
 */
function apply(run: Run, op: VaultOp): Effect {
  switch (op.op) {
    case 'setFact':
      return setFact(run, op.subject, op.predicate, op.object)
    case 'addRelationship':
      return addRelationship(run, op.from, op.to, op.type)
    case 'setAttribute':
      return isRoleKey(op.key)
        ? setFact(run, op.entity, 'role', op.value)
        : setEmployer(run, op.entity, op.value)
    case 'deleteAttribute':
      return isRoleKey(op.key) ? dropRole(run, op.entity) : leaveEmployers(run, op.entity)
    case 'deleteFact':
      return deleteFact(run, op.factId)
    case 'deleteRelationship':
      return deleteRelationship(run, op.relationshipId)
    case 'addNote':
    case 'setNote':
      return mirrorNote(run, op)
    case 'deleteEntity':
      return markArchived(run, op.entity)
  }
}

/**
 * The store's editors correct a record by deleting it and adding it again. A row here holds more than they show (kind,
 * due date, project, quotes, role), so it is updated instead. Returns nothing for any other list of operations.
 */
function correctInPlace(run: Run, [removal, addition, ...rest]: readonly VaultOp[]): Effect {
  if (rest.length > 0) return
  if (removal?.op === 'deleteFact' && addition?.op === 'setFact')
    return rewordFact(run, removal.factId, addition)
  if (removal?.op === 'deleteRelationship' && addition?.op === 'addRelationship')
    return retypeRelationship(run, removal.relationshipId, addition)
}

/**
 * Keeps the row's id and the columns that the patch does not name. It applies only while subject
 * and predicate stay the same; otherwise the caller goes on to delete and insert.
 */
function rewordFact(run: Run, id: string, { subject, predicate, object }: VaultOpOf<'setFact'>): Effect {
  const { db, names, actor } = run
  const before = factRow(db, id)
  if (before?.status !== 'active' || before.subject_id !== entityOf(run, subject)) return
  if (before.predicate !== predicate || !isText(object)) return
  const dedupeKey = itemDedupeKey(before.subject_id, predicate, object)
  // If another active row already says this, two rows would share one key. Returning here lets the
  // plain path forget the old row, after which setFact finds the other one. Getting the same row
  // back is no clash: the new wording merely gives the same key.
  const same = activeItem(db, dedupeKey)
  if (same && same.id !== before.id) return

  if (before.origin !== 'user_stated') tombstoneItemEvidence(db, before)
  const { statement, object_text: value } = before
  // With no separate value, the statement is the whole text and is replaced. Otherwise the value
  // is swapped inside it: "Budget: 10k" with value "10k", corrected to "12k", becomes "Budget:
  // 12k". If the value does not occur in the statement, the statement is built anew from the
  // label. The replacement is a function because a string would have patterns such as $& in the
  // user's text interpreted.
  const wording =
    (value ?? statement) === statement
      ? { statement: object, objectText: null }
      : {
          statement:
            value && statement.includes(value)
              ? statement.replace(value, () => object)
              : factStatement(predicate, object),
          objectText: object,
        }
  // The key has to change along with the wording, since activeItem finds duplicates by key alone.
  // The row now counts as the user's word, whoever wrote it before.
  const row = updateItemRow(db, before.id, { ...wording, ...USER_STATED, dedupeKey })!
  supersedeSingleValuedItems(db, row)
  const line = `${names.name(row.subject_id)} ${predicateLabel(predicate, names.lang)}: ${object}`
  insertAudit(db, {
    ...itemAudit(row, 'update_item'),
    actor,
    before,
    after: wording,
    summary: line,
    undo: { kind: 'restore_item', payload: { row: before } },
  })
  return { touched: entitiesIn(row), line }
}

/**
 * Only the type may differ. Both ends must resolve to the ones in the row, in the same direction,
 * or this is no correction and the two operations are applied separately.
 */
function retypeRelationship(
  run: Run,
  id: string,
  { from, to, type: words }: VaultOpOf<'addRelationship'>,
): Effect {
  const { db } = run
  const before = relationshipRow(db, id)
  if (before?.status !== 'active' || !isText(words)) return
  if (before.from_id !== entityOf(run, from) || before.to_id !== entityOf(run, to)) return
  const { type, label } = canonicalRelationType(words)
  const same = activeRelation(db, before.from_id, before.to_id, type, label)
  if (same && same.id !== before.id) return

  // Marks the old relation as unwanted; addRelationship looks for such a tombstone before it
  // accepts a relation from a meeting.
  tombstoneRelation(db, before)
  return changeRelation(run, before, { type, label })
}

function changeRelation(
  { db, names, actor }: Run,
  before: RelationRow,
  patch: RelationRowPatch,
  roles?: JobUndo[],
): Effect {
  // The patch is spread last, so its fields win over those of USER_STATED. The undo record takes
  // the whole former row, and for a job also the undo steps of its roles, so that both go back
  // together.
  const row = updateRelationRow(db, before.id, { ...USER_STATED, ...patch })!
  const line = relationText(names, row)
  insertAudit(db, {
    ...relationAudit(row, 'update_relation'),
    actor,
    before,
    summary: line,
    undo: { kind: 'restore_relation', payload: { row: before, roles } },
  })
  return { touched: [row.from_id, row.to_id], line }
}

/**
 * Screens show copied facts under the id from the old store and newer ones under the row's id, so
 * either may arrive here.
 */
function factRow(db: MemoryDb, id: string): ItemRow | undefined {
  return getItemByLegacyFact(db, id) ?? getItemRow(db, id)
}

function relationshipRow(db: MemoryDb, id: string): RelationRow | undefined {
  return (
    db.get<RelationRow>('SELECT * FROM relations WHERE legacy_relationship_id = ?', id) ??
    getRelationRow(db, id)
  )
}

function activeItem(db: MemoryDb, dedupeKey: string): ItemRow | undefined {
  return db.get<ItemRow>(`SELECT * FROM items WHERE dedupe_key = ? AND status = 'active'`, dedupeKey)
}

/**
 * Labels count only for 'custom' relations and are compared without regard to case. Validity dates
 * are not part of the test, which is how setEmployer can find a job that has yet to begin.
 */
function activeRelation(
  db: MemoryDb,
  fromId: string,
  toId: string,
  type: string,
  label: string | null,
): RelationRow | undefined {
  return db.get<RelationRow>(
    `SELECT * FROM relations WHERE from_id = ? AND to_id = ? AND type = ? AND status = 'active'
     AND (type != 'custom' OR label = ? COLLATE NOCASE)`,
    fromId,
    toId,
    type,
    label,
  )
}

function factStatement(predicate: string, object: string): string {
  // Asks for the label without a language, so the stored statement does not follow names.lang as
  // the lines for the user do.
  return `${predicateLabel(predicate)}: ${object}`
}

/** Operations also come from the language model, so a field may be missing. */
function entityOf({ store }: Run, name: string): string | null {
  if (!isText(name)) return null
  // Takes ids as well as names: setEmployer hands an organisation's id through addRelationship to
  // this lookup. Handlers treat null as a reason to skip.
  return normalizeNameKey(name) === 'self' ? SELF_ID : resolveEntityId(store, name)
}

function setFact(run: Run, subject: string, predicate: string, value: string | number): Effect {
  const { db, names, provenance, actor } = run
  const subjectId = entityOf(run, subject)
  // Converted before the text check, so the number 0 is stored as "0" and not taken for a missing
  // value.
  const object = typeof value === 'number' ? String(value) : value
  if (!subjectId || !isText(predicate) || !isText(object)) return
  const same = activeItem(db, itemDedupeKey(subjectId, predicate, object))
  // A known fact heard again in a meeting changes nothing. From the user it turns the inferred row
  // into a stated one, without a line because the text is the same.
  if (same) {
    if (!provenance.sticky || same.sticky) return
    updateItemRow(db, same.id, USER_STATED)
    return { touched: [subjectId] }
  }
  // Holds back facts from meetings only. One active sticky item blocks its predicate; for a
  // single-valued predicate any active item does, so an inferred second value is dropped, while a
  // predicate with many values accepts it beside other inferred ones.
  const stated = `SELECT 1 FROM items WHERE subject_id = ? AND predicate = ? AND status = 'active' AND (sticky OR ?)`
  if (!provenance.sticky && db.get(stated, subjectId, predicate, isSingleValuedPredicate(predicate))) return

  const row = insertItem(db, {
    ...provenance,
    kind: 'fact',
    epistemic: 'fact',
    status: 'active',
    subjectId,
    predicate,
    statement: factStatement(predicate, object),
    objectText: object,
    observedAt: nowIso(),
  })
  // Needs the new row, which is the one that stays. A meeting's fact has nothing to replace, as
  // the check above let it through only where a single-valued predicate had no active item.
  if (provenance.sticky) supersedeSingleValuedItems(db, row)
  const line = `${names.name(subjectId)} ${predicateLabel(predicate, names.lang)}: ${object}`
  insertAudit(db, {
    ...itemAudit(row, 'set_fact'),
    actor,
    after: { predicate, object },
    summary: line,
    undo: { kind: 'delete_item', payload: { id: row.id } },
  })
  return { touched: [subjectId], line }
}

function addRelationship(run: Run, from: string, to: string, words: string): Effect {
  const { db, names, provenance, actor } = run
  const [fromId, toId] = [entityOf(run, from), entityOf(run, to)]
  if (!fromId || !toId || fromId === toId || typeof words !== 'string') return
  const { type, label } = canonicalRelationType(words)
  const touched = [fromId, toId]
  const same = activeRelation(db, fromId, toId, type, label)
  if (same) {
    if (!provenance.sticky || same.sticky) return
    updateRelationRow(db, same.id, USER_STATED)
    return { touched }
  }
  // A relation that was removed does not come back from a meeting, but the user may add it again.
  if (!provenance.sticky && hasTombstone(db, 'relation', relationKey(fromId, type, toId))) return

  // Read before the insert, as afterwards the new job could itself be the current one.
  const former = currentEmployment(db, fromId)
  const row = insertRelation(db, { ...provenance, fromId, toId, type, label, status: 'active' })
  const roles = provenance.sticky ? startJob(db, row, former) : undefined
  const line = relationText(names, row)
  insertAudit(db, {
    ...relationAudit(row, 'add_relationship'),
    actor,
    summary: line,
    undo: { kind: 'delete_relation', payload: { id: row.id, roles } },
  })
  return { touched, line }
}

/** A contact's card has room for one employer, so the user's word on it ends the others. */
function setEmployer(run: Run, person: string, organisation: string): Effect {
  const orgId = isText(organisation) ? employerNamed(run.store, organisation) : null
  if (!orgId) return
  // A meeting may only add a job beside the others; it never ends one.
  if (!run.provenance.sticky) return addRelationship(run, person, orgId, 'works_at')
  const personId = entityOf(run, person)
  const job = personId && activeRelation(run.db, personId, orgId, 'works_at', null)
  // A missing start counts as '', which sorts before any day, so only a job with a start after
  // today is brought forward.
  if (job && (job.valid_from ?? '') > today()) return startToday(run, job)
  const left = leaveEmployers(run, person, orgId)
  // If the job already stands as the user's word, addRelationship returns nothing, and the
  // departures are reported instead.
  return addRelationship(run, person, orgId, 'works_at') ?? left
}

/** A job that was to begin later, with the role that was told for it. */
function startToday(run: Run, job: RelationRow): Effect {
  const { from_id: personId, to_id: orgId, valid_from: since } = job
  // A comparison with null gives null, which COALESCE turns into TRUE: a role without an end or
  // without an employer is included. One that ends on the day it starts is not.
  const roles = run.db.all<ItemRow>(
    `SELECT * FROM items WHERE subject_id = ? AND ${IS_ROLE} AND status = 'active' AND valid_from >= ?
     AND COALESCE(valid_to > valid_from, TRUE) AND COALESCE(context_org_id = ?, TRUE)`,
    personId,
    since,
    orgId,
  )
  const validFrom = today()
  // first, or they would end with the job before
  for (const { id } of roles) updateItemRow(run.db, id, { contextOrgId: orgId, validFrom })
  leaveEmployers(run, personId, orgId)
  // These rows were read before the update above, so the undo restores their former dates and
  // employer.
  const before = roles.map(row => ({ kind: 'restore_item', payload: { row } }) as const)
  return changeRelation(run, job, { validFrom }, before)
}

function leaveEmployers(run: Run, person: string, except: string | null = null): Effect {
  const { db } = run
  const personId = entityOf(run, person)
  // IS NOT also works with null: without an exception every employer matches, where != would match
  // none. Jobs with no end date are included even if they start later; those already over are left
  // alone.
  const jobs = db.all<RelationRow>(
    `SELECT * FROM relations WHERE from_id = ? AND to_id IS NOT ? AND type = 'works_at' AND status = 'active'
     AND (valid_to IS NULL OR ${holdsNow()})`,
    personId,
    except,
  )
  if (!personId || jobs.length === 0) return
  // where another firm takes their place, perhaps only its name was wrong
  for (const job of jobs) endRelationRow(db, job, null, except ? [] : undefined)
  const organisations = jobs.map(job => job.to_id)
  const line = `${run.names.name(personId)} left ${organisations.map(run.names.name).join(', ')}`
  return { touched: [personId, ...organisations], line }
}

/**
 * A role can stand in two places, as an item and in the employment's own role column, so both are
 * dealt with. The items are kept as superseded, with today as their end, and not forgotten.
 */
function dropRole(run: Run, person: string): Effect {
  const { db } = run
  const personId = entityOf(run, person)
  if (!personId) return
  const roles = db.column(
    `SELECT id FROM items WHERE subject_id = ? AND ${IS_ROLE_OR_TITLE} AND status = 'active'`,
    personId,
  )
  for (const id of roles) updateItemRow(db, id, { status: 'superseded', validTo: today() })
  const job = currentEmployment(db, personId)
  if (job?.role) updateRelationRow(db, job.id, { ...USER_STATED, role: null })
  return { touched: [personId], line: `Removed role from ${run.names.name(personId)}` }
}

function deleteFact({ db }: Run, id: string): Effect {
  const row = factRow(db, id)
  if (!row) return
  // The row was read beforehand because the audit and the line still need its content once it is
  // forgotten.
  forgetItem(db, row)
  insertAudit(db, { ...itemAudit(row, 'delete_fact'), before: row })
  return { touched: entitiesIn(row), line: `Deleted ${row.statement}` }
}

function deleteRelationship({ db }: Run, id: string): Effect {
  const row = relationshipRow(db, id)
  if (!row) return
  forgetRelation(db, row)
  insertAudit(db, { ...relationAudit(row, 'delete_relationship'), before: row, summary: row.type })
  return { touched: [row.from_id, row.to_id] }
}

/** The store has one text of notes for each entity; the database mirrors it in one note. */
function mirrorNote(run: Run, op: VaultOpOf<'addNote' | 'setNote'>): Effect {
  const { db } = run
  const entityId = entityOf(run, op.entity)
  if (!entityId || typeof op.note !== 'string') return
  // Derived from the entity, so the one mirror is found again without a search.
  const id = `note_mirror_${hash64(entityId)}`
  const mirror = getNoteRow(db, id)
  // Text is appended only to a living mirror: "A" and addNote "B" give "A", a line break and "B",
  // while setNote gives just "B". After a deletion addNote starts afresh, and the update below
  // revives the old row.
  const adds = op.op === 'addNote' && mirror && !mirror.deleted_at
  const text = adds ? `${mirror.text}\n${op.note}` : op.note
  // Once the note was opened in the editor it has markdown, which is what the editor shows.
  const markdown = adds && mirror.markdown !== null ? `${mirror.markdown}\n${op.note}` : null
  // Blank text means that the notes were cleared, so the mirror is soft-deleted, not kept empty.
  if (!text.trim()) softDeleteNote(db, id)
  else if (mirror) updateNoteRow(db, id, { text, markdown, deletedAt: null })
  else insertNote(db, { id, entityId, text })
  return { touched: [entityId] }
}

function markArchived(run: Run, name: string): Effect {
  const id = entityOf(run, name)
  // The user's own entity cannot be archived. For others the row stays, and a tombstone of the
  // kind 'archived' records the deletion.
  const row = id && id !== SELF_ID ? getEntityRow(run.db, id) : undefined
  if (!row) return
  addTombstone(run.db, { kind: 'archived', ref: row.id, nameKey: row.name_key })
  return { touched: [row.id] }
}
