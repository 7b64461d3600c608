/*
 * Hands a request to the vault page, whether it is already listening or loads later. Sending keeps
 * the record in a variable and in page storage, then fires a window event; a new listener gets the
 * kept record first and later ones by event. The record goes when it is cleared by its id, when
 * the account changes, or when it is read after more than five minutes.
 */
import { isRecord, parseJson } from '../../../common/values.ts'
import { onAccountChange } from '../../bridge/account.ts'
import { readStored, removeStored, writeStored } from '../../kit/page-storage.ts'
import { useMeetingStore } from '../../store/meeting-store.ts'

export type VaultIntent =
  | { type: 'add' | 'graph' | 'duplicateReview' | 'cleanup' | 'rebuild' | 'browser' }
  | { type: 'person'; entityId: string }

/** Something for the vault page to do, kept until that page has loaded. */
export interface VaultUiIntent {
  id: string
  createdAt: number
  intent: VaultIntent
}

const STORAGE_KEY = 'tavrine.vaultUiIntent'
const EVENT = 'vault-ui-intent'
const LIFETIME_MS = 300_000

let pending: VaultUiIntent | null = null
onAccountChange(() => setPending(null))

export function openVaultWith(intent: VaultIntent): void {
  useMeetingStore.getState().setCurrentView('vault')
  sendVaultIntent(intent)
}

export function sendVaultIntent(intent: VaultIntent): VaultUiIntent {
  const record = { id: crypto.randomUUID(), createdAt: Date.now(), intent }
  // Kept before the event is fired, because listeners run during the dispatch: one that clears the
  // intent at once must find it, or it would stay behind and be delivered again.
  setPending(record)
  window.dispatchEvent(new CustomEvent(EVENT, { detail: record }))
  return record
}

/** Delivers the pending intent at once, and every later one. */
export function onVaultIntent(callback: (record: VaultUiIntent) => void): () => void {
  const onEvent = (event: Event) => {
    const { detail } = event as CustomEvent<VaultUiIntent | null>
    if (detail) callback(detail)
  }
  window.addEventListener(EVENT, onEvent)
  // Delivery doesn't remove the record. A page that mounts again receives it again until
  // `clearVaultIntent` is called with its id.
  const record = readPending()
  if (record) callback(record)
  return () => window.removeEventListener(EVENT, onEvent)
}

/** Leaves a newer intent in place. */
export function clearVaultIntent(id: string): void {
  if (readPending()?.id === id) setPending(null)
}

function readPending(): VaultUiIntent | null {
  // Storage is read only while nothing is held in memory, as after a reload of the window. What
  // doesn't have the shape of a record counts as nothing pending.
  pending ??= validIntent(parseJson(readStored(STORAGE_KEY) ?? ''))
  if (pending && Date.now() - pending.createdAt > LIFETIME_MS) setPending(null)
  return pending
}

function setPending(record: VaultUiIntent | null): void {
  pending = record
  if (record) writeStored(STORAGE_KEY, JSON.stringify(record))
  else removeStored(STORAGE_KEY)
}

function validIntent(value: unknown): VaultUiIntent | null {
  const isValid =
    isRecord(value) &&
    typeof value.id === 'string' &&
    typeof value.createdAt === 'number' &&
    isRecord(value.intent) &&
    typeof value.intent.type === 'string'
  return isValid ? (value as unknown as VaultUiIntent) : null
}
