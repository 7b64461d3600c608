/** Before there was a database, facts, relationships and notes lived in the identity store. This copies them, once. */
import { constants, copyFileSync, existsSync } from 'node:fs'
import { canonicalRelationType } from '../../../common/identity/relations.ts'
import type { VaultStore } from '../../../common/identity/vault-store.ts'
import { predicateLabel } from '../../../common/memory/predicates.ts'
import type { ItemKind } from '../../../common/memory/records.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import { getMeta, setMeta } from '../db/meta.ts'
import { nowIso } from '../db/times.ts'
import { insertAudit } from '../rows/audit.ts'
import { syncEntityIndex } from '../rows/entities.ts'
import { addEvidence } from '../rows/evidence.ts'
import { insertItem } from '../rows/items.ts'
import { insertNote } from '../rows/notes.ts'
import { insertRelation } from '../rows/relations.ts'
import { legacyId, provenanceOf } from './provenance.ts'

const MIGRATED_AT = 'migrated_from_vault_at'
const LARGEST_AUDIT_VALUE = 20_000

/**
 * The first match wins, so the order matters. The patterns ignore case and match anywhere in the
 * predicate: "preferred rate" is a 'preference', although 'rate' would make it a 'price'. Without
 * a match the kind is 'fact'.
 */
const KIND_BY_PREDICATE: Array<[RegExp, ItemKind]> = [
  [/prefer|style|likes|interest/i, 'preference'],
  [/price|fee|budget|rate|cost|amount/i, 'price'],
  [/goal|objective/i, 'goal'],
  [/status/i, 'status'],
  [/deadline|due/i, 'commitment'],
]

/**
 * Puts the copy beside the original: vault.json becomes vault.pre-memory-v1.json.
 */
export function vaultBackupPath(vaultPath: string): string {
  return `${vaultPath.replace(/\.json$/, '')}.pre-memory-v1.json`
}

/** All or nothing, after a backup of the store's file. Ids are derived, so that every device arrives at the same ones. */
export function migrateVaultToDb(db: MemoryDb, store: VaultStore, vaultPath: string | null): void {
  if (getMeta(db, MIGRATED_AT)) return
  const backupPath = vaultPath && existsSync(vaultPath) ? vaultBackupPath(vaultPath) : null
  // A backup that exists is kept, so a second attempt after a failure does not replace the first
  // copy. COPYFILE_EXCL makes the copy fail if the file appears after the check, and then nothing
  // is migrated.
  if (vaultPath && backupPath && !existsSync(backupPath))
    copyFileSync(vaultPath, backupPath, constants.COPYFILE_EXCL)

  db.tx(() => {
    syncEntityIndex(db, store)
    copyFacts(db, store)
    copyRelationships(db, store)
    copyNotes(db, store)
    copyAudit(db, store)
    // Written in the same transaction as the rows, so a failure undoes the marker too and the next
    // call tries again.
    setMeta(db, MIGRATED_AT, nowIso())
    if (backupPath) setMeta(db, 'vault_backup_path', backupPath)
  })
}

/**
 * A record without a source is treated as coming from a meeting, which makes it inferred and not
 * the user's word.
 */
function copied(source: string | undefined) {
  return { ...provenanceOf(source || 'meeting', 'migration'), status: 'active' } as const
}

function copyFacts(db: MemoryDb, store: VaultStore): void {
  for (const fact of Object.values(store.facts)) {
    const { subjectId, predicate, sourceMeetingId } = fact
    if (!subjectId || !predicate) continue
    // The later spread wins: a numeric confidence from the store, even 0, replaces the 0.7 or 0.95
    // that comes with the provenance.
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
    // The quote is the statement generated above, not words from the meeting, and is marked as
    // legacy.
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
    // The old id is kept beside the derived one, so operations that name it still find the row.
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

function copyNotes(db: MemoryDb, store: VaultStore): void {
  // An entity has one text of notes, so its own id is enough to derive the note's.
  for (const { id, notes: text, updatedAt } of Object.values(store.entities))
    if (text?.trim())
      insertNote(db, {
        id: legacyId('note', id),
        entityId: id,
        text,
        legacy: true,
        createdAt: updatedAt || nowIso(),
      })
}

function copyAudit(db: MemoryDb, store: VaultStore): void {
  for (const [index, { at, source, summary, op, prev }] of store.audit.entries()) {
    const fields: Record<string, unknown> = { ...op }
    // Counts the characters of the JSON text. The null stands in for a missing value, for which
    // JSON.stringify would return undefined, without a length.
    const bytes = JSON.stringify(prev ?? null).length
    // The position in the log is padded, so entry 7 becomes au_legacy_000007 and ids sort as text
    // in the log's order.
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
