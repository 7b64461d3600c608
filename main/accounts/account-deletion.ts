import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import {
  type AccountDeletionOutcome,
  type AuthState,
  type DeletionNews,
  emailsMatch,
  sameAddress,
} from '../../common/auth.ts'
import { isRecord } from '../../common/values.ts'
import { readJsonFile, replaceJsonFile } from '../basics/atomic-file.ts'
import { logError } from '../basics/error-log.ts'
import { inBackground } from '../basics/in-background.ts'
import type { AuthClient } from './auth-client.ts'
import type { AuthService } from './auth-service.ts'
import type { BackendApi } from './backend-api.ts'
import type { DeletedAccounts } from './deleted-accounts.ts'

interface Asked {
  userId: string
  email: string
}

const isAsked = (value: unknown): value is Asked =>
  isRecord(value) && typeof value.userId === 'string' && typeof value.email === 'string'

/**
 * Deletes the signed-in account and what it kept on this computer. When the backend's answer gets lost, a file holds
 * what was asked for, until the accounts' own service tells whether the account is still there.
 */
export class AccountDeletion {
  readonly #auth: AuthService
  readonly #session: AuthClient
  readonly #backend: Pick<BackendApi, 'deleteAccount'>
  readonly #files: Pick<DeletedAccounts, 'remove'>
  readonly #file: string
  /** The account's last token: the service also says whose it was once the account is gone. */
  #token: string | undefined
  #isAsking = false
  #deleted: Asked | null = null
  #finishing = Promise.resolve()

  constructor(
    auth: AuthService,
    session: AuthClient,
    backend: Pick<BackendApi, 'deleteAccount'>,
    files: Pick<DeletedAccounts, 'remove'>,
    userData: string,
  ) {
    this.#auth = auth
    this.#session = session
    this.#backend = backend
    this.#files = files
    this.#file = join(userData, 'account-deletion.json')
    session.onAccountGone(({ id, email }) => {
      this.#finishing = this.#finish({ userId: id, email: email ?? '' })
    })
    auth.onChange(state => {
      if (state.userId && !this.#isAsking)
        inBackground('account.delete', 'a deletion could not be settled', () => this.#signedIn(state))
    })
  }

  async delete(typed: string): Promise<AccountDeletionOutcome> {
    const { email, userId } = this.#auth.getState()
    if (!email || !userId) return 'expired'
    if (!emailsMatch(typed, email)) return 'mismatch'
    const asked = { userId, email }
    this.#isAsking = true
    try {
      await replaceJsonFile(this.#file, asked).catch(error =>
        logError('account.delete', 'the deletion could not be noted', error),
      )
      this.#token = this.#session.session?.accessToken
      const outcome = await this.#backend.deleteAccount(typed)
      this.#token = this.#session.session?.accessToken ?? this.#token
      const isUnclear = outcome === 'error' || outcome === 'expired'
      if (outcome === 'deleted' || (isUnclear && (await this.#isGone()))) {
        await this.#finish(asked)
        return 'deleted'
      }
      // the backend may still be at it
      if (!isUnclear) await this.#forget()
      return outcome
    } finally {
      this.#isAsking = false
    }
  }

  /** At the start, before other requests end a sign-in whose account is gone. */
  async resume(): Promise<void> {
    const { userId } = this.#auth.getState()
    const token = this.#session.session?.accessToken
    const asked = await this.#read()
    if (!asked || asked.userId !== userId) return
    this.#token = token
    const isGone = await this.#isGone()
    if (isGone) await this.#finish(asked)
    else if (isGone === false) await this.#forget()
  }

  /** For the sign-in screen: what came of a deletion, each time until somebody signs in. */
  async news(): Promise<DeletionNews | null> {
    await this.#finishing
    const asked = this.#deleted ?? (await this.#read())
    if (!asked || this.#auth.getState().userId) return null
    if (!this.#deleted && (await this.#isGone())) await this.#finish(asked)
    return { ...asked, isDeleted: this.#deleted !== null }
  }

  async #signedIn({ userId, email }: AuthState): Promise<void> {
    this.#deleted = null
    const asked = await this.#read()
    if (!asked) return
    // the address can only have been free for another account when the old one was gone
    if (asked.userId !== userId && sameAddress(asked.email) === sameAddress(email)) await this.#remove(asked)
    await this.#forget()
  }

  /** Null when the service can't say. */
  async #isGone(): Promise<boolean | null> {
    const hasAccount = this.#token ? await this.#session.hasAccount(this.#token) : null
    return hasAccount === null ? null : !hasAccount
  }

  async #finish(asked: Asked): Promise<void> {
    this.#deleted = asked
    // the user may have moved on to another account meanwhile, which stays
    if (this.#auth.getState().userId === asked.userId) this.#auth.signOut()
    await this.#remove(asked)
    await this.#forget().catch(() => {})
  }

  #remove({ userId }: Asked): Promise<void> {
    return this.#files.remove(userId).catch(error => {
      logError('account.delete', 'files of the deleted account are left', error)
    })
  }

  #read(): Promise<Asked | null> {
    return readJsonFile(this.#file, isAsked)
  }

  #forget(): Promise<void> {
    return rm(this.#file, { force: true })
  }
}
