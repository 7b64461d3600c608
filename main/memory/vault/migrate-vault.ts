/** Before there was a database, facts, relationships and notes lived in the identity store. This copies them, once. */
import { constants, copyFileSync, existsSync } from 'node:fs'
import { entityIdFor } from '../../../common/identity/entity-ids.ts'
import { canonicalRelationType } from '../../../common/identity/relations.ts'
import { entityById, resolveEntityId } from '../../../common/identity/resolve-entity.ts'
import type { VaultOp } from '../../../common/identity/vault-op.ts'
import type { VaultEntity, VaultStore } from '../../../common/identity/vault-store.ts'
import { predicateLabel } from '../../../common/memory/predicates.ts'
import type { ItemKind } from '../../../common/memory/records.ts'
import { sha1Hex } from '../db/digests.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import { getMeta, setMeta } from '../db/meta.ts'
import { nowIso } from '../db/times.ts'
import { insertAudit } from '../rows/audit.ts'
import { syncEntityIndex } from '../rows/entities.ts'
import { addEvidence } from '../rows/evidence.ts'
import { insertItem } from '../rows/items.ts'
import { insertNote } from '../rows/notes.ts'
import { insertRelation } from '../rows/relations.ts'
import { provenanceOf } from './provenance.ts'

/** Employers that were only an attribute's text; the store must still create them. */
interface MissingOrganisations {
  pendingOrgOps: VaultOp[]
  orgOpsSource: 'meeting' | 'manual'
}

type Employer = { id: string; name: string; source: string }

const MIGRATED_AT = 'migrated_from_vault_at'
const LARGEST_AUDIT_VALUE = 20_000

const KIND_BY_PREDICATE: Array<[RegExp, ItemKind]> = [
  [/prefer|style|likes|interest/i, 'preference'],
  [/price|fee|budget|rate|cost|amount/i, 'price'],
  [/goal|objective/i, 'goal'],
  [/status/i, 'status'],
  [/deadline|due/i, 'commitment'],
]

export function vaultBackupPath(vaultPath: string): string {
  return `${vaultPath.replace(/\.json$/, '')}.pre-memory-v1.json`
}

/** All or nothing, after a backup of the store's file. Ids are derived, so that every device arrives at the same ones. */
export function migrateVaultToDb(
  db: MemoryDb,
  store: VaultStore,
  vaultPath: string | null,
): MissingOrganisations {
  if (getMeta(db, MIGRATED_AT)) return { pendingOrgOps: [], orgOpsSource: 'manual' }
  const backupPath = vaultPath && existsSync(vaultPath) ? vaultBackupPath(vaultPath) : null
  if (vaultPath && backupPath && !existsSync(backupPath))
    copyFileSync(vaultPath, backupPath, constants.COPYFILE_EXCL)

  const employers = db.tx(() => {
    syncEntityIndex(db, store)
    copyFacts(db, store)
    copyRelationships(db, store)
    const employers = Object.values(store.entities).flatMap(entity => copyEntity(db, store, entity) ?? [])
    copyAudit(db, store)
    setMeta(db, MIGRATED_AT, nowIso())
    if (backupPath) setMeta(db, 'vault_backup_path', backupPath)
    return employers
  })
  const missing = [
    ...new Map(employers.filter(({ id }) => !entityById(store, id)).map(org => [org.id, org])).values(),
  ]
  return {
    pendingOrgOps: missing.map(({ name }) => ({ op: 'upsertEntity', kind: 'org', name })),
    orgOpsSource: missing.some(({ source }) => source === 'meeting') ? 'meeting' : 'manual',
  }
}

function legacyId(prefix: 'mi' | 'rel' | 'note', key: string): string {
  return `${prefix}_legacy_${sha1Hex(key).slice(0, 16)}`
}

function copied(source: string | undefined) {
  return { ...provenanceOf(source || 'meeting', 'migration'), status: 'active' } as const
}

function copyFacts(db: MemoryDb, store: VaultStore): void {
  for (const fact of Object.values(store.facts)) {
    const { subjectId, predicate, sourceMeetingId } = fact
    if (!subjectId || !predicate) continue
    const row = insertItem(db, {
      ...copied(fact.source),
      ...(typeof fact.confidence === 'number' && { confidence: fact.confidence }),
      id: legacyId('mi', fact.id),
      kind: KIND_BY_PREDICATE.find(([pattern]) => pattern.test(predicate))?.[1] ?? 'fact',
      epistemic: 'fact',
      subjectId,
      predicate,
      statement: `${predicateLabel(predicate)}: ${fact.object}`,
      objectText: fact.object,
      observedAt: fact.updatedAt || nowIso(),
      sourceMeetingId,
      legacyFactId: fact.id,
    })
    addEvidence(
      db,
      'item',
      row.id,
      { meetingId: sourceMeetingId, quote: row.statement, legacy: true },
      row.dedupe_key,
    )
  }
}

function copyRelationships(db: MemoryDb, store: VaultStore): void {
  for (const { id, fromId, toId, type, source } of Object.values(store.relationships)) {
    if (!fromId || !toId) continue
    insertRelation(db, {
      ...copied(source),
      ...canonicalRelationType(type),
      id: legacyId('rel', id),
      fromId,
      toId,
      legacyRelationshipId: id,
    })
  }
}

/** Its notes and, for a person, the attributes "role" and "org". Returns the employer. */
function copyEntity(db: MemoryDb, store: VaultStore, entity: VaultEntity): Employer | null {
  const { id, attributeSources: sources } = entity
  const updatedAt = entity.updatedAt || nowIso()
  if (entity.notes?.trim())
    insertNote(db, {
      id: legacyId('note', id),
      entityId: id,
      text: entity.notes,
      legacy: true,
      createdAt: updatedAt,
    })
  if (entity.kind !== 'person') return null

  const [role, org] = ['role', 'org'].map(key =>
    typeof entity.attributes[key] === 'string' ? entity.attributes[key].trim() : '',
  )
  if (role && !db.get(`SELECT 1 FROM items WHERE subject_id = ? AND lower(predicate) = 'role'`, id)) {
    const key = `${id}|attr|role`
    insertItem(db, {
      ...copied(sources?.role),
      id: legacyId('mi', key),
      kind: 'fact',
      epistemic: 'fact',
      subjectId: id,
      predicate: 'role',
      statement: `role: ${role}`,
      objectText: role,
      observedAt: updatedAt,
      legacyFactId: key,
    })
  }
  if (!org) return null
  const orgId = resolveEntityId(store, org, 'org') ?? entityIdFor('org', org)
  if (!db.get(`SELECT 1 FROM relations WHERE from_id = ? AND to_id = ? AND type = 'works_at'`, id, orgId)) {
    const key = `${id}|attr|org`
    insertRelation(db, {
      ...copied(sources?.org),
      id: legacyId('rel', key),
      fromId: id,
      toId: orgId,
      type: 'works_at',
      role: role || null,
      legacyRelationshipId: key,
    })
  }
  return { id: orgId, name: org, source: sources?.org ?? 'manual' }
}

function copyAudit(db: MemoryDb, store: VaultStore): void {
  for (const [index, { at, source, summary, op, prev }] of store.audit.entries()) {
    const fields: Record<string, unknown> = { ...op }
    const bytes = JSON.stringify(prev ?? null).length
    insertAudit(db, {
      id: `au_legacy_${String(index).padStart(6, '0')}`,
      actor: 'migration',
      op: `legacy:${fields.op ?? 'unknown'}`,
      targetType: 'entity',
      targetId:
        [fields.entity, fields.subject, fields.name, fields.from].find(field => typeof field === 'string') ??
        'vault',
      before: bytes > LARGEST_AUDIT_VALUE ? { truncated: true, bytes } : prev,
      after: op,
      summary: `${summary} (${source})`,
      at: at || nowIso(),
    })
  }
}
