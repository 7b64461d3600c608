import type { KeyMode } from '../../../bridge/e2ee.ts'
import { KDF_RECORD } from '../../../common/key-labels.ts'
import { messageOf } from '../../../common/values.ts'
import { type BackendClient, BackendError } from '../backend-client.ts'
import { answerOf, rowsOf } from '../hosted-tables.ts'
import type { SealedString } from '../sealing/sealed.ts'

const TABLE = 'user_keys'
const COLUMNS = 'user_id, kdf, enc_mk_pw, enc_mk_rc'

/** The account's one row at the backend: its master key, wrapped. */
export interface UserKeysRow {
  user_id: string
  kdf: typeof KDF_RECORD
  /** Null where there is no password, as after a sign-in with Google. */
  enc_mk_pw: SealedString | null
  enc_mk_rc: SealedString | null
  /** Absent means "e2ee"; older backends know only that. */
  mode?: KeyMode
  /** Null on rows from before fingerprints. */
  mk_fp?: string | null
}

/** Null when the account has no keys yet. */
export async function readKeysRow(client: BackendClient, userId: string): Promise<UserKeysRow | null> {
  const select = (columns: string) =>
    rowsOf<Record<string, unknown>>(client.from(TABLE).select(columns).eq('user_id', userId).limit(1))
  const [row] = await select(`${COLUMNS}, mode, mk_fp`).catch(error => {
    if (isMissingColumn(error)) return select(COLUMNS)
    throw error
  })
  if (!row) return null
  const text = (value: unknown) => (typeof value === 'string' && value ? value : null)
  return {
    user_id: userId,
    kdf: KDF_RECORD,
    enc_mk_pw: text(row.enc_mk_pw),
    enc_mk_rc: text(row.enc_mk_rc),
    mode: row.mode === 'standard' ? 'standard' : 'e2ee',
    mk_fp: text(row.mk_fp),
  }
}

/** A "standard" row is never stored without its mode: it would read as "e2ee" everywhere. */
export async function insertKeysRow(client: BackendClient, row: UserKeysRow): Promise<void> {
  const { mode, mk_fp, ...older } = row
  try {
    await answerOf(client.from(TABLE).insert(row))
  } catch (error) {
    if (mode === 'standard' || !isMissingColumn(error)) throw error
    await answerOf(client.from(TABLE).insert(older))
  }
}

type ChangedColumns = Partial<Pick<UserKeysRow, 'enc_mk_pw' | 'enc_mk_rc' | 'mk_fp'>>

/** Changes the row where it is still as `unchanged` says; false when there was no such row. */
export async function updateKeysRow(
  client: BackendClient,
  userId: string,
  values: ChangedColumns,
  unchanged: ChangedColumns = {},
): Promise<boolean> {
  let update = client
    .from(TABLE)
    .update({ ...values, updated_at: new Date().toISOString() })
    .eq('user_id', userId)
  for (const [column, value] of Object.entries(unchanged)) {
    update = value === null ? update.is(column, null) : update.eq(column, value)
  }
  return (await rowsOf(update.select('user_id'))).length > 0
}

export function isDuplicateRow(error: unknown): boolean {
  return codeOf(error) === '23505' || /duplicate|already exists/i.test(messageOf(error))
}

function isMissingColumn(error: unknown): boolean {
  if (['42703', 'PGRST204'].includes(codeOf(error))) return true
  const message = messageOf(error)
  return /\b(mode|mk_fp)\b/.test(message) && /does not exist|could not find/i.test(message)
}

function codeOf(error: unknown): string {
  return error instanceof BackendError ? error.code : ''
}
