import { nameWords, normalizeNameKey, withoutLegalForm } from '../../../common/identity/name-key.ts'
import {
  SELF_ID,
  type VaultEntity,
  type VaultEntityKind,
  type VaultStore,
} from '../../../common/identity/vault-store.ts'
import { ftsTokenText } from '../../../common/search/full-text.ts'
import { parseJson } from '../../../common/values.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import type { EntityRow } from '../db/row-types.ts'
import { replaceFtsRow } from './write-row.ts'

/** To be raised when names get other keys: stored ones are then made anew. */
const KEY_RULES = 2

export function getEntityRow(db: MemoryDb, id: string): EntityRow | undefined {
  return db.get<EntityRow>('SELECT * FROM entity_index WHERE id = ?', id)
}

export function listEntityRows(
  db: MemoryDb,
  { kind, includeArchived = false }: { kind?: VaultEntityKind; includeArchived?: boolean } = {},
): EntityRow[] {
  return db.all<EntityRow>(
    'SELECT * FROM entity_index WHERE kind = COALESCE(?, kind) AND (? OR archived = 0) ORDER BY name',
    kind,
    includeArchived,
  )
}

export function rowAliases(row: Pick<EntityRow, 'aliases_json'>): string[] {
  const aliases = parseJson(row.aliases_json)
  return Array.isArray(aliases) ? aliases.filter(alias => typeof alias === 'string') : []
}

/** Its name, then its aliases. */
export function entityNames(db: MemoryDb, id: string): string[] {
  const entity = getEntityRow(db, id)
  return entity ? [entity.name, ...rowAliases(entity)] : []
}

/** Those that carry the name or have it as an alias, in the order of their ids, archived ones last. */
export function findEntitiesByName(db: MemoryDb, name: string, kind?: VaultEntityKind): EntityRow[] {
  return db.all<EntityRow>(
    `SELECT e.* FROM entity_keys k JOIN entity_index e ON e.id = k.entity_id
     WHERE k.key = ? AND e.kind = COALESCE(?, e.kind) ORDER BY e.archived, e.id`,
    normalizeNameKey(name),
    kind,
  )
}

/** Whether "Harbor" may be short for "Harbor Logistics". */
export function startsWithName(name: string, start: string): boolean {
  return `${nameWords(name).join(' ')} `.startsWith(`${nameWords(start).join(' ')} `)
}

/** 株式会社あおぞら is called あおぞら and あおぞら㈱, but isn't 有限会社あおぞら. */
function isSameCompany(a: string, b: string): boolean {
  const [bare, other] = [a, b].map(name => normalizeNameKey(withoutLegalForm(name))) as [string, string]
  const [form, otherForm] = [a, b].map(
    name => /[株有同資名]/.exec(normalizeNameKey(name).replace(bare, ''))?.[0],
  )
  return bare === other && (!form || !otherForm || form === otherForm)
}

/**
 * "Harbor" for "Harbor Logistics" and あおぞら for 株式会社あおぞら, when it can be no other organisation or project.
 * `isOrg`: it was called an organisation, so it is short for no project.
 */
export function organisationCalled(db: MemoryDb, written: string, isOrg = false): EntityRow | undefined {
  const key = normalizeNameKey(written)
  const bare = normalizeNameKey(withoutLegalForm(written))
  if (!bare) return
  const fitting = db
    .all<EntityRow>(
      `SELECT * FROM entity_index WHERE kind IN ('org', 'project') AND NOT archived AND instr(name_key, ?)`,
      bare,
    )
    .filter(
      ({ kind, name }) =>
        (kind === 'org' && isSameCompany(name, written)) ||
        (key.length >= 3 && startsWithName(name, written)),
    )
  const orgs = fitting.filter(({ kind }) => kind === 'org')
  const [only, another] = isOrg || orgs.length > 0 ? orgs : fitting
  return another ? undefined : only
}

/** Whom a shared name means: a project may be named like its client, and then the client is meant. */
export function withoutNamesakeProjects<Entity extends Pick<EntityRow, 'id'>>(namesakes: Entity[]): Entity[] {
  const others = namesakes.filter(({ id }) => !id.startsWith('project:'))
  return others.length > 0 ? others : namesakes
}

/** Makes the copy equal to the store. It runs after every change of a contact, so only what differs is written. */
export function syncEntityIndex(db: MemoryDb, store: VaultStore): void {
  db.tx(() => {
    const rows = listEntityRows(db, { includeArchived: true })
    const leftOver = new Map(rows.map(row => [row.id, row]))
    let lastRid = rows.reduce((largest, row) => Math.max(largest, row.rid ?? 0), 0)
    for (const entity of Object.values(store.entities)) {
      const row = leftOver.get(entity.id)
      leftOver.delete(entity.id)
      if (!row || !isCurrent(row, entity)) writeEntity(db, entity, row?.rid ?? ++lastRid)
      // The row doesn't show the user's confirmed aliases, so a change of those can't be seen in it.
      else if (entity.id === SELF_ID) writeKeys(db, entity)
    }
    for (const row of leftOver.values()) deleteEntityRow(db, row)
  })
}

export function deleteEntityRow(db: MemoryDb, { id, rid }: EntityRow): void {
  if (rid !== null) replaceFtsRow(db, 'entity_fts', rid, null)
  db.run('DELETE FROM entity_keys WHERE entity_id = ?', id)
  db.run('DELETE FROM entity_index WHERE id = ?', id)
}

function keptAliases(entity: VaultEntity): string[] {
  return entity.aliases.filter(alias => alias.trim())
}

function isCurrent(row: EntityRow, entity: VaultEntity): boolean {
  return (
    row.rid !== null &&
    row.key_rules === KEY_RULES &&
    row.kind === entity.kind &&
    row.name === entity.name &&
    row.updated_at === entity.updatedAt &&
    Boolean(row.archived) === Boolean(entity.archived) &&
    row.aliases_json === JSON.stringify(keptAliases(entity))
  )
}

function writeEntity(db: MemoryDb, entity: VaultEntity, rid: number): void {
  const aliases = keptAliases(entity)
  db.run(
    `INSERT OR REPLACE INTO entity_index (id, kind, name, name_key, aliases_json, archived, updated_at, rid, key_rules)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    entity.id,
    entity.kind,
    entity.name,
    normalizeNameKey(entity.name),
    JSON.stringify(aliases),
    Boolean(entity.archived),
    entity.updatedAt || new Date().toISOString(),
    rid,
    KEY_RULES,
  )
  writeKeys(db, entity)
  replaceFtsRow(db, 'entity_fts', rid, ftsTokenText([entity.name, ...aliases].join(' ')))
}

function writeKeys(db: MemoryDb, entity: VaultEntity): void {
  const confirmed = entity.id === SELF_ID ? (entity.confirmedSelfAliases ?? []) : []
  db.run('DELETE FROM entity_keys WHERE entity_id = ?', entity.id)
  for (const key of new Set([entity.name, ...entity.aliases, ...confirmed].map(normalizeNameKey)))
    if (key) db.run('INSERT INTO entity_keys (key, entity_id) VALUES (?, ?)', key, entity.id)
}
