/*
 * Makes the function that starts record sync for one account: it loads the host on demand, joins
 * it to that account's identity, tables, key and conversations, and hands it out once the identity
 * is restored and chat changes are reported to it.
 */
import type { MemoryLanguage } from '../../../common/memory/records.ts'
import type { BackendClient } from '../../accounts/backend-client.ts'
import type { KeyService } from '../../accounts/keys/key-service.ts'
import type { AccountScope } from '../../basics/account-scope.ts'
import type { ChatHistoryStore } from '../../identity/home-chat/chat-history-store.ts'
import type { VaultManager } from '../../identity/vault-manager.ts'
import type { CreateRecordSync } from '../../memory/service/record-sync.ts'
import type { SyncedIdentity } from './cycle.ts'

/** A request that stalls would otherwise hold every later cycle. */
const REQUEST_TIMEOUT_MS = 60_000

interface RecordSyncDeps {
  userData: string
  vault: VaultManager
  chats: () => ChatHistoryStore
  keys: Pick<KeyService, 'getSharedKey' | 'currentUserId'>
  getClient: () => Pick<BackendClient, 'scopedTo'>
  lang: () => MemoryLanguage
  syncIntervalMs: number | undefined
}

/** The engine loads with the memory, not at the start. */
export function recordSyncFactory(deps: RecordSyncDeps): CreateRecordSync {
  const { userData, vault, chats, keys, getClient, lang, syncIntervalMs } = deps
  return async ({ scope, db, identity, onApplied }) => {
    const { MemorySyncHost } = await import('./memory-sync-host.ts')
    const host = new MemorySyncHost({
      userId: scope.userId,
      userDataDir: userData,
      db,
      identity: { ...syncedIdentity(vault, scope), filePath: () => identity.filePath() },
      tables: getClient().scopedTo(scope, REQUEST_TIMEOUT_MS),
      // Asked anew at each call, because the current user can change while the host lives: the key
      // is given only as long as it belongs to this scope's user, otherwise null.
      masterKey: () => (keys.currentUserId() === scope.userId ? keys.getSharedKey() : null),
      conversations: chats().syncedConversations(scope),
      lang,
      intervalMs: syncIntervalMs,
      onApplied,
    })
    await host.engine.restoreIdentity()
    // The hook may be called after the database was closed; such a change is passed over.
    chats().setChangeHook(scope, id => db.isOpen && host.noteConversation(id))
    return host
  }
}

export function syncedIdentity(vault: VaultManager, scope: AccountScope): SyncedIdentity {
  return {
    // Both calls carry the scope bound here, so a host keeps asking for the account that it was
    // made for.
    getStore: () => vault.getStore(scope),
    applyPlanned: plan => vault.applySynced(plan, scope),
  }
}
