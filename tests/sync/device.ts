/*
 * Builds a device around one data folder and connects it to a backend on a local port. Meeting
 * sync follows the account as it changes, while memory sync is bound to the account that was
 * signed in at opening. What the syncs report is collected in one list of events, which tests read
 * and empty. The returned object offers the parts themselves and shortcuts that run several of
 * them in the needed order. Whoever opens a device has to close it, which also closes its
 * database.
 */
import { createHash } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { VaultOp } from '../../common/identity/vault-op.ts'
import { localServiceHosts } from '../../common/local-service-hosts.ts'
import type { MeetingMetadata } from '../../common/meeting.ts'
import type { Session } from '../../main/accounts/auth-client.ts'
import { createBackendClient } from '../../main/accounts/hosted-tables.ts'
import { AccountTracker } from '../../main/basics/account-scope.ts'
import type { Push } from '../../main/basics/push.ts'
import { ChatHistoryStore } from '../../main/identity/home-chat/chat-history-store.ts'
import { VaultManager } from '../../main/identity/vault-manager.ts'
import { createLibrary } from '../../main/library/library-subsystem.ts'
import { openMemoryDb } from '../../main/memory/db/open.ts'
import { getNoteRow, insertNote, updateNoteRow } from '../../main/memory/rows/notes.ts'
import { addTombstone, removeTombstones } from '../../main/memory/rows/tombstones.ts'
import { BlobClient } from '../../main/sync/blobs/blob-client.ts'
import { MeetingCloudSync } from '../../main/sync/meetings/meeting-cloud-sync.ts'
import type { MeetingSyncDeps } from '../../main/sync/meetings/session.ts'
import { MemorySyncHost } from '../../main/sync/records/memory-sync-host.ts'
import { syncedIdentity } from '../../main/sync/records/record-sync-factory.ts'
import { backendWith } from '../support/backend.ts'

/**
 * The key follows from the user id alone, so all devices of a user have the same one, and a test
 * can open sealed rows with it.
 */
export const masterKeyOf = (userId: string) => createHash('sha256').update(userId).digest()

/**
 * Apart from these two fields, whatever is given replaces the dependency of the same name in the
 * meeting sync.
 */
export interface DeviceOptions extends Partial<MeetingSyncDeps> {
  userId?: string
  fetch?: typeof fetch
}

/** One computer: the real library, identity store, memory database and both syncs, without their periodic timers. */
export function openDevice(
  userData: string,
  port: number,
  { userId = 'user-ann', fetch: send = fetch, ...overrides }: DeviceOptions = {},
) {
  mkdirSync(userData, { recursive: true })
  const hosts = localServiceHosts(port)
  const account = new AccountTracker()
  const state = { isLocked: false }
  const current = () => account.current().userId ?? ''
  const keys = {
    currentUserId: current,
    // Evaluated at each call, so setting state.isLocked takes effect at once, also in the middle
    // of a test.
    getSharedKey: () => (state.isLocked ? null : masterKeyOf(current())),
  }
  const client = createBackendClient(
    { url: hosts.backendUrl, publicKey: 'local', fetch: send },
    {
      // A getter, so the client sees the user who is signed in at the time of a request. The user
      // id doubles as the access token below.
      get session() {
        return { user: { id: current() } } as Session
      },
      accessToken: async () => current(),
      updatePassword: async () => {},
      tokenRefused: () => {},
    },
  )
  const { recordings, trash } = createLibrary(
    userData,
    { get: () => '' as never },
    join(userData, 'meetings'),
  )
  const events: Array<[channel: string, payload: unknown]> = []
  const blobs = new BlobClient(hosts)
  // One database for each user, in the same folder, so reopening with the same user finds the
  // earlier rows.
  const db = openMemoryDb(join(userData, `memory-${userId}.sqlite`))
  // what the memory service does with these events
  recordings.subscribeMeetingEvents((kind, ref) => {
    if (kind === 'deleted') addTombstone(db, { kind: 'meeting', ref })
    if (kind === 'restored') removeTombstones(db, 'meeting', ref)
  })
  const tombstonedAt = (id: string) =>
    db.scalar<string>(`SELECT created_at FROM tombstones WHERE kind = 'meeting' AND ref = ?`, id) ?? null
  const sync = new MeetingCloudSync({
    ...{ userData, recordings, trash, keys, blobs },
    backend: backendWith(hosts.webBase, undefined, current),
    getClient: () => client,
    transcribeBytes: async () => null,
    tombstonedAt,
    onOverwritten: (change, id) => events.push([change, id]),
    revokeShare: async id => void events.push(['revoked', id]),
    notify: ((channel: string, payload: unknown) => void events.push([channel, payload])) as Push,
    ...overrides,
  })
  // Signing in below reaches the library first and the sync second, so the library already has the
  // user when the sync starts to follow.
  account.follow(scope => {
    recordings.setLibraryUser(scope.userId)
    sync.followAccount(scope)
  })
  account.set({ userId, email: null })

  // Fixed from here on: a later change of the account doesn't alter the scope of the tables and
  // conversations below.
  const scope = { ...account.current(), userId }
  const vault = new VaultManager({ userData, account: account.current })
  const chats = new ChatHistoryStore(userData, account.current)
  const memory = new MemorySyncHost({
    ...{ userId, userDataDir: userData, db },
    identity: { ...syncedIdentity(vault, scope), filePath: () => vault.vaultPath(scope) },
    tables: client.scopedTo(scope),
    masterKey: keys.getSharedKey,
    conversations: chats.syncedConversations(scope),
    lang: () => 'en',
    onApplied: kinds => events.push(['applied', kinds]),
  })
  // Has to wait until now because each needs the other: the memory sync takes the conversations
  // from chats, and the hook calls the memory sync.
  chats.setChangeHook(scope, id => memory.noteConversation(id))

  return {
    ...{
      userData,
      hosts,
      client,
      account,
      state,
      recordings,
      trash,
      blobs,
      sync,
      vault,
      chats,
      db,
      memory,
      events,
      tombstonedAt,
    },
    saveMeeting(id: string, title: string, audioBytes?: Uint8Array, fields: Partial<MeetingMetadata> = {}) {
      const speakers = [
        { id: 0, label: 'Me' },
        { id: 1, label: `${title} speaker` },
      ]
      const metadata = {
        meeting_id: id,
        title,
        date: new Date().toISOString(),
        duration_seconds: 60,
        languages_detected: ['en'],
        speakers,
      }
      const lines = [{ speaker_id: 1, text: `We spoke of ${title}.`, start: 0, end: 2 }]
      return recordings.saveMeeting(id, { ...metadata, ...fields }, lines, { audioBytes })
    },
    // The local deletion comes first, so the meeting is gone here even when the backend can't be
    // reached.
    async deleteMeeting(id: string) {
      await recordings.deleteMeeting(id)
      await sync.deleteCloudMeeting(id)
    },
    /** A pull with everything that follows it, which includes the pushes that wait. */
    async syncMeetings() {
      try {
        return await sync.pullAll()
      } finally {
        // Also waits after a failed pull, so that no work is left running when the test goes on.
        // The error of the pull still reaches the caller.
        await sync.idle()
      }
    },
    titles: async () => (await recordings.getMeetingsList()).map(({ title }) => title).sort(),
    writeNote(id: string, text: string, entityId: string | null = null) {
      const row = getNoteRow(db, id)
      // Names the state of the row that the new text replaces; a note that isn't there yet is
      // inserted instead.
      if (row) updateNoteRow(db, id, { text, markdown: text, baseUpdatedAt: row.updated_at })
      else insertNote(db, { id, entityId, text, markdown: text })
    },
    async editContacts(...ops: VaultOp[]) {
      memory.noteIdentity(await vault.applyIdentityOps(ops, 'manual'))
    },
    // Signing out comes before the wait, and the database closes last, because work that is still
    // ending may look up tombstones in it.
    async close() {
      sync.stop()
      account.set({ userId: null, email: null })
      await sync.idle()
      db.close()
    },
  }
}

export type Device = ReturnType<typeof openDevice>
