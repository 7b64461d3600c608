/*
 * Builds the requests with which sync lists, reads, writes and soft-deletes meeting rows. They
 * start from one private query on the table, and those meant for undeleted rows go through a
 * second one that adds this condition. The imported helpers turn a query into its rows or its
 * answer. The user id narrows updates, soft deletion included.
 */
import type { Tables } from '../../accounts/backend-client.ts'
import { allRowsOf, answerOf, rowsOf } from '../../accounts/hosted-tables.ts'
import type { CloudMeetingRow } from './rows.ts'

const DELETED_CHECK_CHUNK = 100

export type ListedRow = Pick<CloudMeetingRow, 'id' | 'updated_at' | 'v' | 'duration_seconds'>
export type MediaRow = Pick<CloudMeetingRow, 'id' | 'audio_url' | 'video_url'>
export type MigrationRow = MediaRow & Pick<CloudMeetingRow, 'v' | 'enc_key'>

/** Every request to the table "meetings", for one account. */
export class MeetingTable {
  readonly #tables: Tables
  readonly #userId: string

  constructor(tables: Tables, userId: string) {
    this.#tables = tables
    this.#userId = userId
  }

  /** Newest first. */
  listLive(): Promise<ListedRow[]> {
    // Ties between meetings of one date are settled by id, so their order stays the same from one
    // request to the next.
    return allRowsOf(() =>
      this.#live('id, updated_at, v, duration_seconds').order('date', { ascending: false }).order('id'),
    )
  }

  readLive(ids: string[]): Promise<CloudMeetingRow[]> {
    return rowsOf(this.#live('*').in('id', ids))
  }

  /**
   * Finds soft-deleted rows too. With fewer columns the type still promises a whole row, so read
   * only what was selected.
   */
  async read(id: string, columns = '*'): Promise<CloudMeetingRow | undefined> {
    return (await rowsOf<CloudMeetingRow>(this.#meetings().select(columns).eq('id', id)))[0]
  }

  /** Those of these meetings that have a row at all, live or soft-deleted. */
  async findAmong(ids: string[]): Promise<Array<Pick<CloudMeetingRow, 'id' | 'deleted_at'>>> {
    const rows: CloudMeetingRow[] = []
    // 250 ids go out as requests for 100, 100 and 50, one after the other; an empty list sends
    // none.
    for (let i = 0; i < ids.length; i += DELETED_CHECK_CHUNK) {
      const chunk = ids.slice(i, i + DELETED_CHECK_CHUNK)
      rows.push(...(await rowsOf<CloudMeetingRow>(this.#meetings().select('id, deleted_at').in('id', chunk))))
    }
    return rows
  }

  /**
   * Includes soft-deleted meetings, unlike the other lists.
   */
  listMedia(): Promise<MediaRow[]> {
    return allRowsOf(() => this.#meetings().select('id, audio_url, video_url').order('id'))
  }

  listForMigration(): Promise<MigrationRow[]> {
    return allRowsOf(() => this.#live('id, v, audio_url, video_url, enc_key').order('id'))
  }

  listWithCiphertext(): Promise<Array<{ id: string }>> {
    return allRowsOf(() =>
      this.#live('id').not('enc_meta', 'is', null).not('enc_blob', 'is', null).order('id'),
    )
  }

  async upsert(row: CloudMeetingRow): Promise<void> {
    await answerOf(this.#meetings().upsert(row))
  }

  async update(id: string, values: Partial<CloudMeetingRow>): Promise<void> {
    await answerOf(this.#meetings().update(values).eq('id', id).eq('user_id', this.#userId))
  }

  /** False when there is no row, or one that changed after that time. */
  async softDelete(id: string, at: string): Promise<boolean> {
    const change = this.#meetings().update({ deleted_at: at }).eq('id', id).eq('user_id', this.#userId)
    // The time is checked within the update itself, so no edit can slip in between. With 10:00 as
    // the time, a row updated at 10:01 stays and the list is empty.
    return (await rowsOf(change.lte('updated_at', at).select('id'))).length > 0
  }

  #meetings() {
    return this.#tables.from('meetings')
  }

  #live(columns: string) {
    return this.#meetings().select(columns).is('deleted_at', null)
  }
}
