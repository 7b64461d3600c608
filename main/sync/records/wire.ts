import { isRecord } from '../../../common/values.ts'
import { blindRecordId, deriveMemoryIdKey, deriveMemoryKey } from '../../accounts/sealing/key-derivation.ts'
import { openMemoryRecord, type SealedString, sealMemoryRecord } from '../../accounts/sealing/sealed.ts'
import type { Payload } from './kinds.ts'
import type { Stamps } from './stamps.ts'
import type { Ancestry } from './versions.ts'

/** What is sealed: the body's version, the local id, the time, and the payload or null for a deletion. */
interface SyncRecordBody {
  w: 1
  i: string
  a: string
  d: object | null
  /** Older builds neither write nor read these two. */
  on?: Ancestry
  st?: Stamps
}

export interface WireRecord {
  kind: string
  /** Blinded: the server never sees a local id, which may be a person's name. */
  id: string
  updated_at: string
  deleted_at: string | null
  v: number
  enc_blob: SealedString | null
}

export interface ServerRecord extends WireRecord {
  server_seq: number
  device_id: string
}

interface SyncRecord {
  kind: string
  id: string
  payload: Payload | null
  madeOn?: Ancestry
  stamps?: Stamps
}

/** A server record that was opened and checked. */
export interface RemoteRecord extends SyncRecord {
  wire: ServerRecord
  /** Of the last version that it and the local one were made from. */
  sharedAt?: string
}

export interface RecordCrypto {
  encrypt: (kind: string, wireId: string, body: SyncRecordBody) => Promise<SealedString>
  decrypt: (kind: string, wireId: string, sealed: SealedString) => Promise<unknown>
  wireId: (kind: string, localId: string) => string
}

export function recordCrypto(masterKey: Uint8Array): RecordCrypto {
  const key = deriveMemoryKey(masterKey)
  const idKey = deriveMemoryIdKey(masterKey)
  return {
    encrypt: (kind, wireId, body) => sealMemoryRecord(key, kind, wireId, body),
    decrypt: (kind, wireId, sealed) => openMemoryRecord(key, kind, wireId, sealed),
    wireId: (kind, localId) => blindRecordId(idKey, kind, localId),
  }
}

export async function buildWireRecord(
  crypto: RecordCrypto,
  version: Omit<SyncRecord, 'payload'> & { updated_at: string; payload: object | null },
  wireId = crypto.wireId(version.kind, version.id),
): Promise<WireRecord> {
  const { kind, id, updated_at, payload, madeOn, stamps } = version
  const enc_blob = await crypto.encrypt(kind, wireId, {
    w: 1,
    i: id,
    a: updated_at,
    d: payload,
    on: madeOn,
    st: stamps,
  })
  return { kind, id: wireId, updated_at, deleted_at: payload ? null : updated_at, v: 1, enc_blob }
}

/** The record, or the reason for which it has to be parked. */
export async function openWireRecord(
  crypto: RecordCrypto,
  wire: ServerRecord,
  wireIdOf: (kind: string, localId: string) => string,
): Promise<RemoteRecord | 'unauthenticated' | 'decrypt' | 'mismatch'> {
  const { kind, id, enc_blob, deleted_at } = wire
  if (!enc_blob) return 'unauthenticated'
  const body = await crypto.decrypt(kind, id, enc_blob).catch(() => null)
  if (!isRecord(body) || body.w !== 1 || typeof body.i !== 'string') return 'decrypt'
  const payload = body.d
  if ((payload !== null && !isRecord(payload)) || wireIdOf(kind, body.i) !== id) return 'decrypt'
  if ((payload === null) !== Boolean(deleted_at)) return 'mismatch'
  return {
    ...{ kind, id: body.i, payload, wire },
    madeOn: Array.isArray(body.on) ? body.on.map(String) : undefined,
    stamps: isRecord(body.st) ? stampsIn(body.st) : undefined,
  }
}

function stampsIn(fields: Record<string, unknown>): Stamps {
  return Object.fromEntries(
    Object.entries(fields).map(([part, stamp]) => {
      const [at = '', byUserAt = '', ...met] = Array.isArray(stamp) ? stamp.map(String) : []
      return [part, met[0] ? [at, byUserAt, met[0]] : [at, byUserAt]]
    }),
  )
}
