import { join } from 'node:path'
import type { RecoveryPrompt } from '../../../bridge/e2ee.ts'
import { withTimeout } from '../../../common/timers.ts'
import { isRecord } from '../../../common/values.ts'
import { checkedAccountId } from '../../basics/account-scope.ts'
import { changeJsonFile, readJsonFile } from '../../basics/atomic-file.ts'
import { Listeners } from '../../basics/listeners.ts'
import { mainText } from '../../texts/main-text.ts'
import { type BackendClient, BackendError } from '../backend-client.ts'
import { answerOf, rowsOf } from '../hosted-tables.ts'
import type { KeyService } from './key-service.ts'

const MAX_SKIPS = 1
const CALL_TIMEOUT_MS = 6000
/** The backend is older than the procedure: it can't remember anything and must not be asked for ever. */
const MISSING_RPC_CODES = ['PGRST202', '42883', '42703']

interface RecoveryReminderState {
  /** How often the user said "later". */
  skips: number
  /** The code is saved, but the backend has not heard of it. */
  pendingMark: boolean
}
const NOTHING_OPEN: RecoveryReminderState = { skips: 0, pendingMark: false }

/** What the backend knows of the user having saved the code; "unknown" also without an answer. */
type RecoveryCodeFlag = 'confirmed' | 'unconfirmed' | 'unknown'

interface RecoveryReminderOptions {
  keys: Pick<KeyService, 'currentUserId' | 'isUnlocked' | 'currentMode' | 'regenerateRecoveryCode'>
  client: BackendClient
  folder: string
  callTimeoutMs?: number
}

/**
 * In mode "e2ee" a lost recovery code can mean lost meetings. So the user is asked to save it after a recording,
 * may put that off once, and is then asked at each start and after each recording until it is done.
 */
export class RecoveryReminderService {
  readonly #options: RecoveryReminderOptions
  readonly #prompts = new Listeners<[RecoveryPrompt | null]>('RecoveryReminder')
  readonly #checkedAtStart = new Set<string>()
  #pending: { prompt: RecoveryPrompt; userId: string } | null = null
  #evaluating = false

  constructor(options: RecoveryReminderOptions) {
    this.#options = options
  }

  readonly onPrompt = this.#prompts.add

  /** None while another account is signed in than the one that was to be asked. */
  getPending(): RecoveryPrompt | null {
    const isCurrent = this.#pending?.userId === this.#options.keys.currentUserId()
    return isCurrent ? (this.#pending?.prompt ?? null) : null
  }

  /** Call it after each saved recording, not for imported files. */
  onRecordingSaved(): Promise<void> {
    return this.evaluate('recording')
  }

  /** Checks once an account and run, as soon as the account's mode is known. */
  async onUnlocked(userId: string): Promise<void> {
    if (this.#checkedAtStart.has(userId) || this.#options.keys.currentMode() === null) return
    this.#checkedAtStart.add(userId)
    await this.evaluate('start')
  }

  async evaluate(trigger: RecoveryPrompt['trigger']): Promise<void> {
    if (this.#evaluating || this.getPending()) return
    const { keys } = this.#options
    const userId = keys.currentUserId()
    const canSaveCode = () => keys.isUnlocked() && keys.currentMode() === 'e2ee'
    if (!userId || !canSaveCode()) return
    this.#evaluating = true
    try {
      const state = await this.#readState(userId)
      if (state.pendingMark) {
        await this.markSaved()
        return
      }
      const flag = await this.#readFlag(userId)
      if (flag === 'confirmed' && state.skips > 0) await this.#writeState(userId, NOTHING_OPEN)
      if (keys.currentUserId() !== userId || !canSaveCode()) return
      // at the start only those are asked who said "later" before
      const isDue = flag === 'unconfirmed' && (trigger === 'recording' || state.skips > 0)
      if (isDue) this.#setPending({ prompt: { canSkip: state.skips < MAX_SKIPS, trigger }, userId })
    } finally {
      this.#evaluating = false
    }
  }

  async skip(): Promise<boolean> {
    const userId = this.#options.keys.currentUserId()
    if (!userId || !this.getPending()?.canSkip) return false
    this.#setPending(null)
    const state = await this.#readState(userId)
    await this.#writeState(userId, { ...state, skips: state.skips + 1 })
    return true
  }

  /** The code could not be made; closing that message is no "later". */
  dismissAfterError(): void {
    this.#setPending(null)
  }

  /** Makes a new code, which the unlock screen then shows; nobody can show the old one again. */
  async startSave(): Promise<'already-saved' | 'started'> {
    const { keys } = this.#options
    const userId = keys.currentUserId()
    if (userId && (await this.#readFlag(userId)) === 'confirmed') {
      await this.#writeState(userId, NOTHING_OPEN)
      this.#setPending(null)
      return 'already-saved'
    }
    if (keys.currentUserId() !== userId) throw new Error(mainText('errors.notSignedIn'))
    await keys.regenerateRecoveryCode({ compareAndSwap: true, announce: true })
    this.#setPending(null)
    return 'started'
  }

  /** The user has saved the code; false when the backend must be told again later. */
  async markSaved(): Promise<boolean> {
    const { client, keys } = this.#options
    const userId = keys.currentUserId()
    if (!userId) return false
    const marked = await this.#inTime(answerOf(client.rpc('mark_recovery_code_saved'))).then(
      () => true,
      error => error instanceof BackendError && MISSING_RPC_CODES.includes(error.code),
    )
    const state = marked ? NOTHING_OPEN : { ...(await this.#readState(userId)), pendingMark: true }
    await this.#writeState(userId, state)
    this.#setPending(null)
    return marked
  }

  #setPending(pending: { prompt: RecoveryPrompt; userId: string } | null): void {
    if (pending === this.#pending) return
    this.#pending = pending
    this.#prompts.tell(pending?.prompt ?? null)
  }

  async #readFlag(userId: string): Promise<RecoveryCodeFlag> {
    try {
      const query = this.#options.client.from('user_keys').select('rc_confirmed_at').eq('user_id', userId)
      const [row] = await this.#inTime(rowsOf<{ rc_confirmed_at?: unknown }>(query.limit(1)))
      const confirmedAt = row?.rc_confirmed_at
      if (confirmedAt === null) return 'unconfirmed'
      return typeof confirmedAt === 'string' && confirmedAt ? 'confirmed' : 'unknown'
    } catch {
      return 'unknown'
    }
  }

  /** The user waits for the answer of some of these calls. */
  #inTime<T>(call: Promise<T>): Promise<T> {
    const { callTimeoutMs = CALL_TIMEOUT_MS } = this.#options
    return withTimeout(callTimeoutMs, call, 'no answer in time')
  }

  async #readState(userId: string): Promise<RecoveryReminderState> {
    const stored = await readJsonFile(this.#file(userId), isRecord).catch(() => null)
    const skips = typeof stored?.skips === 'number' ? Math.floor(stored.skips) : 0
    return {
      skips: skips > 0 && Number.isFinite(skips) ? skips : 0,
      pendingMark: stored?.pendingMark === true,
    }
  }

  async #writeState(userId: string, state: RecoveryReminderState): Promise<void> {
    await changeJsonFile<object>(this.#file(userId), isRecord, () => state).catch(() => {})
  }

  #file(userId: string): string {
    return join(this.#options.folder, `rc-reminder-${checkedAccountId(userId)}.json`)
  }
}
