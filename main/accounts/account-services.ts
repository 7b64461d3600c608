/*
 * Builds the services around the user's account in the order in which they depend on each other:
 * the session, the client for the hosted tables, the keys, and then the sign-in service that uses
 * all three. They work on the same session and data folder, so a change of account made by one is
 * seen by the others. The caller gets the finished services in one object, while the session
 * itself stays inside.
 */
import { join } from 'node:path'
import type { SecureStorage } from '../../platform/secure-storage.ts'
import type { ServiceEndpoints } from '../settings/service-endpoints.ts'
import type { ServiceHosts } from '../settings/service-hosts.ts'
import { AccountDeletion } from './account-deletion.ts'
import { AuthClient } from './auth-client.ts'
import { AuthService } from './auth-service.ts'
import { BackendApi } from './backend-api.ts'
import { DeletedAccounts } from './deleted-accounts.ts'
import { DerivedSignIns } from './derived-sign-ins.ts'
import { Device } from './device.ts'
import { createBackendClient } from './hosted-tables.ts'
import { configureKeyEscrow } from './keys/configure-escrow.ts'
import { KeyService } from './keys/key-service.ts'
import { RecoveryReminderService } from './keys/recovery-reminder.ts'
import { authSessionPath, SessionFileStorage } from './session-storage.ts'
import { BrowserHandoff } from './sign-in/browser-handoff.ts'
import { OAuthSignIn } from './sign-in/oauth-sign-in.ts'
import type { UsageCounter } from './sign-in/sign-in-reports.ts'
import { withSignInTicket } from './sign-in/sign-in-ticket.ts'

interface AccountsSetup {
  /** Where the sign-in and the keys lie. */
  userData: string
  secureStorage: Pick<SecureStorage, 'isAvailable' | 'seal' | 'open'>
  hosts: ServiceHosts
  /** The sign-in is kept for this backend only. */
  backendId: string
  endpoints: ServiceEndpoints
  version: string
  /** The system's language, such as "ja-JP". */
  locale: () => string
  /** Links of this scheme open the application. */
  scheme: string
  openOutside: (address: string) => unknown
  analytics: UsageCounter
  reportAuthFailure?: (email: string, reason: string) => void
}

/** Everything that belongs to the user's account; nothing happens until somebody asks for the sign-in. */
export function createAccountServices(setup: AccountsSetup) {
  const { userData, secureStorage, hosts, endpoints, version, locale, reportAuthFailure } = setup
  const { webBase, backendUrl, backendPublicKey } = hosts
  const service = { url: backendUrl, publicKey: backendPublicKey, fetch }
  // Creating the client doesn't read the stored sign-in yet; that happens at the first use of its
  // `session`.
  const session = new AuthClient(service, new SessionFileStorage(authSessionPath(userData), setup.backendId))
  const client = createBackendClient(service, session)
  const keys = new KeyService({ folder: userData, secureStorage, client })
  // Needs both the address and the key: if either is empty, `configured` is false.
  const auth = new AuthService({
    configured: Boolean(backendUrl && backendPublicKey),
    session,
    tables: client,
    keys,
    webBase,
    derivedSignIns: new DerivedSignIns(join(userData, 'derived-sign-ins.json')),
    reportAuthFailure,
  })
  const device = new Device(userData, version, locale)
  const deletedAccounts = new DeletedAccounts(userData)
  const { deviceContext } = device
  const backend = new BackendApi(auth, device, hosts, endpoints)
  // A function rather than a token, because `accessToken()` renews one that has run out. A token
  // fetched once here would go stale.
  const token = () => session.accessToken()
  configureKeyEscrow({ keys, auth, token, backend, version, folder: userData })

  // Adds the sign-in ticket to each address before the caller's own opener gets it.
  // `BrowserHandoff` below receives `...setup` first and this function after it; in the other
  // order the plain opener would win.
  const openOutside = (address: string) => setup.openOutside(withSignInTicket(address, hosts.ticketFolder))
  // Create one `AccountDeletion` per session: `onAccountGone` holds a single listener, so a second
  // one would replace the first.
  return {
    /** Opens a sign-in page in the user's browser. */
    openOutside,
    auth,
    keys,
    device,
    deletedAccounts,
    deletion: new AccountDeletion(auth, session, backend, deletedAccounts, userData),
    oauth: new OAuthSignIn(auth, session, keys, setup.scheme),
    handoff: new BrowserHandoff({ ...setup, auth, session, keys, webBase, deviceContext, openOutside }),
    backend,
    reminder: new RecoveryReminderService({ keys, client, folder: userData }),
  }
}
