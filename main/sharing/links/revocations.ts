import { join } from 'node:path'
import { isRecord, messageOf } from '../../../common/values.ts'
import type { AccountScope } from '../../basics/account-scope.ts'
import { changeJsonFile, readJsonFile } from '../../basics/atomic-file.ts'
import type { ShareApi } from './share-api.ts'

interface PendingRevocation {
  shareId: string
  userId: string
}

/** One entry of another kind must not cost the others. */
const soundEntries = (stored: unknown[] | null): PendingRevocation[] =>
  (stored ?? []).filter(
    (each): each is PendingRevocation =>
      isRecord(each) && typeof each.shareId === 'string' && typeof each.userId === 'string',
  )

/** The shares of deleted meetings. They wait on disk until the backend has confirmed that they are gone. */
export class PendingRevocations {
  readonly #path: string
  readonly #api: Pick<ShareApi, 'revokeShare'>
  readonly #account: () => AccountScope
  #drainInFlight: Promise<void> | null = null
  #drainAgainFor: string | null = null

  constructor(userData: string, api: Pick<ShareApi, 'revokeShare'>, account: () => AccountScope) {
    this.#path = join(userData, 'pending-share-revocations.json')
    this.#api = api
    this.#account = account
  }

  /** False when it could not be stored. */
  async enqueueRevocation(shareId: string, userId: string | null): Promise<boolean> {
    if (!userId) return true
    return this.#change(list => [
      ...list.filter(each => each.shareId !== shareId || each.userId !== userId),
      { shareId, userId },
    ])
  }

  /** Returns once it is on disk. On a full one there is only this one try. */
  async revokeSoon(shareId: string, userId: string): Promise<void> {
    const isStored = await this.enqueueRevocation(shareId, userId)
    const scope = this.#account()
    if (isStored) void this.drainPendingRevocations(userId)
    else if (scope.userId === userId) void this.#revoke(scope, shareId)
  }

  /** Never fails. One drain runs at a time, and at most one more waits behind it. */
  async drainPendingRevocations(userId: string | null): Promise<void> {
    if (!userId) return
    if (this.#drainInFlight) this.#drainAgainFor = userId
    this.#drainInFlight ??= this.#drain(userId).finally(() => {
      const next = this.#drainAgainFor
      this.#drainInFlight = this.#drainAgainFor = null
      void this.drainPendingRevocations(next)
    })
    await this.#drainInFlight
  }

  async #drain(userId: string): Promise<void> {
    const scope = this.#account()
    const done = new Set<string>()
    const pending = soundEntries(await readJsonFile(this.#path, Array.isArray).catch(() => null))
    for (const { shareId } of pending.filter(each => each.userId === userId)) {
      if (scope.userId !== userId || scope.signal.aborted) break
      if (await this.#revoke(scope, shareId)) done.add(shareId)
    }
    if (done.size)
      await this.#change(list => list.filter(each => each.userId !== userId || !done.has(each.shareId)))
  }

  async #revoke(scope: AccountScope, shareId: string): Promise<boolean> {
    try {
      await this.#api.revokeShare(scope, shareId)
      return true
    } catch (error) {
      console.warn('[Share] revoke still pending:', messageOf(error))
      return false
    }
  }

  async #change(change: (list: PendingRevocation[]) => PendingRevocation[]): Promise<boolean> {
    try {
      await changeJsonFile(this.#path, Array.isArray, stored => change(soundEntries(stored)), {
        compact: true,
      })
      return true
    } catch (error) {
      console.warn('[Share] could not persist pending revocations:', messageOf(error))
      return false
    }
  }
}
