import { logError } from './error-log.ts'
import { CodedError } from './requests.ts'

/**
 * One user's time in the application. A long task takes the scope when it begins, passes `signal` to what it
 * waits for, and calls `signal.throwIfAborted()` before it stores or pushes a result.
 */
export interface AccountScope {
  /** Null while signed out. */
  readonly userId: string | null
  readonly email: string | null
  /** Aborted when the user changes, also when the same user signs in again later. */
  readonly signal: AbortSignal
}

type Follower = (scope: AccountScope) => void

/** Holds the current scope and switches the followers, in the order they were added. */
export class AccountTracker {
  readonly #followers: Follower[] = []
  #controller = new AbortController()
  #scope: AccountScope = { userId: null, email: null, signal: this.#controller.signal }
  #isSet = false

  readonly current = (): AccountScope => this.#scope

  follow(follower: Follower): void {
    this.#followers.push(follower)
  }

  /** A refreshed session of the same user changes nothing. */
  set({ userId, email }: Pick<AccountScope, 'userId' | 'email'>): void {
    const isSameUser = userId === this.#scope.userId
    if (this.#isSet && isSameUser && email === this.#scope.email) return
    this.#isSet = true
    if (!isSameUser) {
      this.#controller.abort()
      this.#controller = new AbortController()
    }
    this.#scope = { userId, email, signal: this.#controller.signal }
    for (const follower of this.#followers) {
      try {
        follower(this.#scope)
      } catch (error) {
        logError('account', 'a service failed to switch accounts', error)
      }
    }
  }
}

class AccountChangedError extends CodedError {
  override readonly name = 'AccountChangedError'

  constructor() {
    super('account-changed', 'account-changed')
  }
}

/** For work whose caller is told why it stopped. */
export function throwIfAccountChanged({ signal }: AccountScope): void {
  if (signal.aborted) throw new AccountChangedError()
}

/** An id that goes into a file name as it is. It comes from the sign-in service, so it is checked. */
export function checkedAccountId(userId: string): string {
  if (!/^[A-Za-z0-9_-]{1,128}$/.test(userId)) throw new Error('The account id is not valid.')
  return userId
}
