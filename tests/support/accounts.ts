/*
 * Sets up both sides of signing in within one process: `startBackend` serves the account routes on
 * a local port, and `startSignIn` builds the application's half against it. Both use the same
 * folder and the same faked date. Calling `startSignIn` again with the same backend therefore acts
 * like a restart of the application. What the application would show, open or report is collected
 * in arrays for the test to read.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import type { HandoffEvent } from '../../common/auth.ts'
import { Accounts } from '../../local-services/accounts/accounts.ts'
import { accountRoutes } from '../../local-services/accounts/routes.ts'
import { NO_RELAY } from '../../local-services/relay/relay.ts'
import { Router } from '../../local-services/router.ts'
import { speechKeyRoutes } from '../../local-services/speech/speech-keys.ts'
import { AuthClient } from '../../main/accounts/auth-client.ts'
import { AuthService } from '../../main/accounts/auth-service.ts'
import { DerivedSignIns } from '../../main/accounts/derived-sign-ins.ts'
import { Device } from '../../main/accounts/device.ts'
import { createBackendClient } from '../../main/accounts/hosted-tables.ts'
import type { KeyService } from '../../main/accounts/keys/key-service.ts'
import { authSessionPath, SessionFileStorage } from '../../main/accounts/session-storage.ts'
import { BrowserHandoff } from '../../main/accounts/sign-in/browser-handoff.ts'
import { OAuthSignIn } from '../../main/accounts/sign-in/oauth-sign-in.ts'

/** The real account services on this computer. `clock` is that of the whole test. */
export async function startBackend() {
  const folder = mkdtempSync(join(tmpdir(), 'tavrine-accounts-'))
  // Only the date is faked. Timers stay real, as requests to the server and other waits would
  // otherwise stand still.
  vi.useFakeTimers({ toFake: ['Date'], now: 1_700_000_000_000 })
  // Setting `now` moves the date for the services and the application at once, for example to let
  // something expire.
  const clock = {
    get now() {
      return Date.now()
    },
    set now(time) {
      vi.setSystemTime(time)
    },
  }
  const accounts = new Accounts(folder)
  const router = new Router(
    [...accountRoutes(accounts, true), ...speechKeyRoutes(accounts, NO_RELAY)],
    [],
    true,
  )
  // Port 0 lets the system choose a free one, so tests can run beside each other.
  const webBase = `http://127.0.0.1:${await router.listen(0)}`
  onTestFinished(() => {
    vi.useRealTimers()
    router.close()
    rmSync(folder, { recursive: true, force: true })
  })
  return { accounts, router, webBase, clock, userData: folder }
}

/** The sign-in half of the application after a start: what is on disk is all it knows. Its keys are made up. */
export function startSignIn(
  backend: Awaited<ReturnType<typeof startBackend>>,
  request: typeof fetch = fetch,
  backendId = 'local',
) {
  const { webBase, userData } = backend
  // Both the session and the tables go through `request`, so a test can pass its own function to
  // fail or watch their calls.
  const service = { url: `${webBase}/backend`, publicKey: 'local', fetch: request }
  const session = new AuthClient(service, new SessionFileStorage(authSessionPath(userData), backendId))
  // By default each step succeeds. The mocks are returned, so a test can make one fail or check
  // how it was called.
  const keys = {
    fetchSignupMode: vi.fn(async () => 'standard'),
    createKeysForNewAccount: vi.fn(async () => 'standard'),
    unlockAfterLogin: vi.fn(async () => 'unlocked'),
    migrateLegacyAccount: vi.fn(async () => {}),
    bootstrapOAuthKeys: vi.fn(async () => 'created'),
    adoptHandoffKey: vi.fn(async (..._: unknown[]) => true),
    setHandoffBusy: vi.fn(),
  }
  // The cast goes through unknown because only the methods above exist; calling any other throws.
  const keyService = keys as unknown as KeyService
  const reports: string[] = []
  const auth = new AuthService({
    configured: true,
    session,
    tables: createBackendClient(service, session),
    keys: keyService,
    webBase,
    derivedSignIns: new DerivedSignIns(join(userData, 'derived-sign-ins.json')),
    reportAuthFailure: (email, reason) => reports.push(`${email}: ${reason}`),
  })
  const heard: Array<string | null> = []
  // Keeps one entry for each change that is announced, in order, with null where there is no
  // email.
  auth.onChange(state => heard.push(state.email))

  const opened: string[] = []
  const counted: unknown[] = []
  const events: HandoffEvent[] = []
  const handoff = new BrowserHandoff({
    auth,
    session,
    keys: keyService,
    userData,
    webBase,
    scheme: 'tavrine',
    // Collects the addresses instead of opening a browser, so a test can follow them itself.
    openOutside: address => opened.push(address),
    deviceContext: new Device(userData, '1.3.72', () => 'ja-JP', 'linux').deviceContext,
    analytics: { track: (_, options) => counted.push(options?.properties) },
  })
  handoff.onHandoffEvent(event => events.push(event))
  const oauth = new OAuthSignIn(auth, session, keyService, 'tavrine')
  return { auth, session, keys, heard, reports, oauth, handoff, opened, counted, events }
}
