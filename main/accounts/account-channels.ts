/*
 * Connects the pages' requests about sign-in, keys, account deletion and support with the services
 * that do the work, and sends the services' events back to the main window. Handlers narrow what a
 * page passed where it matters, call a service and may then start follow-up work, such as a pull,
 * without waiting for it. A failed request is thrown on to the page, but a failed change of the
 * key mode comes back as a result.
 */
import type { KeyModeResult } from '../../bridge/e2ee.ts'
import type { PullResult } from '../../bridge/sync.ts'
import type { OAuthProvider } from '../../common/auth.ts'
import { messageOf } from '../../common/values.ts'
import { logError } from '../basics/error-log.ts'
import type { Push } from '../basics/push.ts'
import type { Handle } from '../basics/requests.ts'
import { mainText } from '../texts/main-text.ts'
import type { AccountDeletion } from './account-deletion.ts'
import type { AuthService } from './auth-service.ts'
import type { BackendApi } from './backend-api.ts'
import { BackendError } from './backend-client.ts'
import type { Device } from './device.ts'
import type { KeyService } from './keys/key-service.ts'
import type { RecoveryReminderService } from './keys/recovery-reminder.ts'
import type { BrowserHandoff } from './sign-in/browser-handoff.ts'
import type { OAuthSignIn } from './sign-in/oauth-sign-in.ts'
import type { InstallFunnel, SignInMethod } from './sign-in/sign-in-reports.ts'

export interface AuthChannelServices {
  auth: AuthService
  oauth: OAuthSignIn
  handoff: BrowserHandoff
  keys: KeyService
  reminder: Pick<RecoveryReminderService, 'markSaved'>
  /** Brings the account's cloud meetings to this computer. */
  pullAll: () => Promise<PullResult>
  /** False when the address can't be opened. */
  openOutside: (address: string) => unknown
  sendToMainWindow: Push
  funnel: InstallFunnel
}

/**
 * Sign-in and keys for the pages. Register it after the services that follow the account: the
 * window hears of a change last, when they all have switched.
 */
export function registerAuthHandlers(handle: Handle, services: AuthChannelServices): void {
  const { auth, oauth, handoff, keys, reminder, pullAll, openOutside, sendToMainWindow, funnel } = services

  // Both key listeners share this sender. It ignores their arguments and reads the status afresh,
  // so the window gets the state at the time of sending.
  const sendStatus = () => sendToMainWindow('e2ee:changed', keys.status())
  auth.onChange(state => sendToMainWindow('auth:changed', state))
  keys.onUnlock(sendStatus)
  keys.onStatusChange(sendStatus)
  handoff.onHandoffEvent(event => {
    // Only these two events count as a failed sign-in; the window is told of the others as well.
    if (event.type === 'expired' || event.type === 'failed') {
      funnel.signInFailed('browser', `handoff ${event.type}`)
    }
    sendToMainWindow('auth:handoffEvent', event)
  })

  // The sign-in is already done when this runs, so a failed pull is logged and doesn't turn the
  // answer into a failure. Without the catch the rejection would go unhandled.
  const pullInBackground = () => {
    pullAll().catch(error => console.error('[Sync] post-signin pull failed:', messageOf(error)))
  }
  const markSavedInBackground = () => {
    reminder.markSaved().catch(error => logError('RecoveryReminder', 'mark saved failed', error))
  }
  // Throws before a service is called when nobody is signed in. The handlers that use it aren't
  // async, so they throw synchronously instead of returning a rejected promise.
  const signedInEmail = () => {
    const { email } = auth.getState()
    if (!email) throw new Error(mainText('errors.notSignedIn'))
    return email
  }
  // Counts the start, and then a failure if there is one; a success isn't counted here. `signIn`
  // is called inside the try, so a synchronous throw, as in `oauthStart`, is counted like a
  // rejection. The error goes on unchanged to the page.
  const counted = async <T>(method: SignInMethod, signIn: () => T | Promise<T>): Promise<T> => {
    funnel.signInStarted(method)
    try {
      return await signIn()
    } catch (error) {
      funnel.signInFailed(method, reasonOf(error))
      throw error
    }
  }

  handle('auth', {
    getState: () => auth.getState(),
    signIn: async (email, password) => {
      const state = await counted('password', () => auth.signIn(email, password))
      pullInBackground()
      return state
    },
    signUp: (email, password) => counted('signup', () => auth.signUp(email, password)),
    oauthStart: asked => {
      // Anything but the exact string "apple" means Google, so "APPLE" and a missing argument do
      // too.
      const provider: OAuthProvider = asked === 'apple' ? 'apple' : 'google'
      return counted(provider, () => {
        // The comparison is with false because `openOutside` may return anything: undefined counts
        // as opened. Getting past this line means that the browser was asked to open the page, not
        // that the user has signed in.
        if (openOutside(oauth.startGoogleOAuth(provider)) !== false) return
        throw new Error(
          mainText(provider === 'apple' ? 'auth.appleCouldNotStart' : 'auth.googleCouldNotStart'),
        )
      })
    },
    // Not wrapped in `counted`, because a normal return only means that the handoff has begun.
    // Later failures arrive as events and are counted by the listener above, so this counts the
    // start and a failure to start.
    handoffStart: (lang, intent) => {
      funnel.signInStarted('browser')
      try {
        handoff.startBrowserHandoff({
          lang: lang === 'ja' || lang === 'en' ? lang : undefined,
          intent: intent === 'signup' ? 'signup' : 'signin',
        })
      } catch (error) {
        logError('Auth', 'browser handoff could not start', error)
        funnel.signInFailed('browser', 'handoff failed to start')
        throw error
      }
    },
    handoffConfirm: async accept => {
      const switched = await handoff.confirmBrowserHandoff(accept)
      if (switched) pullInBackground()
      return switched
    },
    signOut: () => auth.signOut(),
    // Any language but "ja" gets English here, whereas `handoffStart` passes undefined for one it
    // doesn't know.
    resetPassword: (email, lang) => auth.resetPassword(email, lang === 'ja' ? 'ja' : 'en'),
    changePassword: (current, next) => auth.changePassword(signedInEmail(), current, next),
  })

  handle('e2ee', {
    status: () => keys.status(),
    refreshMode: () => keys.refreshMode(),
    pendingRecoveryCode: () => keys.getPendingRecoveryCode(),
    confirmRecoverySaved: () => {
      // Has to be read before the confirmation, after which the code may no longer be pending. If
      // no code was pending, the reminder isn't told that one was saved.
      const wasPending = keys.getPendingRecoveryCode() !== null
      keys.confirmRecoveryCodeSaved()
      if (wasPending) markSavedInBackground()
    },
    unlockWithRecoveryCode: (code, password) => auth.unlockWithRecoveryCode(code, password),
    setupMissingKeys: password => auth.setupMissingEncryptionKeys(signedInEmail(), password),
    regenerateRecoveryCode: () => keys.regenerateRecoveryCode(),
    retryUnlock: async () => {
      const result = await keys.retryUnlock()
      if (result === 'unlocked') pullInBackground()
      return result
    },
    optInPrepare: async () => {
      try {
        return await keys.prepareOptIn()
      } catch (error) {
        logError('E2EE', 'zero-access opt in could not start', error)
        // the page words the reason itself
        throw new Error(codeOf(error) || 'other')
      }
    },
    optInComplete: async () => {
      const result = await changedMode(() => keys.completeOptIn(), 'zero-access opt in failed')
      // `changedMode` has turned a rejection into `ok: false`, so a failed opt in doesn't mark a
      // code as saved.
      if (result.ok) markSavedInBackground()
      return result
    },
    optInCancel: () => keys.cancelOptIn(),
    optOut: () => changedMode(() => keys.optOut(), 'zero-access opt out failed'),
    clearOptInInterrupted: () => keys.clearOptInInterrupted(),
  })
}

export function registerAccountHandlers(handle: Handle, deletion: AccountDeletion): void {
  handle('account', {
    delete: async typed => {
      try {
        // The type of `typed` isn't checked at run time before this point. Anything but a string
        // is answered as a mismatch, and the deletion isn't started.
        return { outcome: typeof typed === 'string' ? await deletion.delete(typed) : 'mismatch' }
      } catch (error) {
        logError('account.delete', messageOf(error), error)
        throw error
      }
    },
    deletionNews: () => deletion.news(),
  })
}

export function registerSupportHandlers(
  handle: Handle,
  auth: AuthService,
  backend: BackendApi,
  device: Device,
): void {
  handle('support', {
    submit: async request => {
      // `||` rather than `??`, so that a reply address of blanks, trimmed to nothing, also falls
      // back to the account's address. Signed out, it ends as undefined.
      const replyEmail = request.replyEmail?.trim() || auth.getState().email || undefined
      const result = await backend
        .submitSupportTicket({ ...request, replyEmail }, device.deviceContext())
        .catch(error => {
          logError('support.submit', messageOf(error), error)
          throw error
        })
      // Stands after the catch above, so a refusal that comes as a result reaches the page without
      // being logged here.
      if (!result.ok) throw new Error(result.error)
      return { ticketId: result.ticketId }
    },
  })
}

/** The page reads why the mode stayed; it expects no exception. */
function changedMode(change: () => Promise<KeyModeResult>, failure: string): Promise<KeyModeResult> {
  return change().catch(error => {
    logError('E2EE', failure, error)
    return { ok: false, error: 'other' }
  })
}

/** The code sorts a failure whatever language its message has. */
function reasonOf(error: unknown): string {
  // Gives, for example, "invalid_credentials: Invalid login credentials". A backend error without
  // a code, or an error of another kind, gives its message alone.
  return error instanceof BackendError && error.code ? `${error.code}: ${error.message}` : messageOf(error)
}

function codeOf(error: unknown): string {
  // Accepts any Error with a `code`, not just a `BackendError`. Without one, `optInPrepare` falls
  // back to "other".
  return error instanceof Error && 'code' in error ? String(error.code) : ''
}
