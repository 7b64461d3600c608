/** The connection was closed under its user, which happens when the account changes. */
export class MemoryDbClosedError extends Error {
  override readonly name = 'MemoryDbClosedError'

  constructor() {
    super('account-changed')
  }
}
