import { messageOf } from '../../common/values.ts'
import type { AuthChannelServices } from '../accounts/account-channels.ts'
import { linkKind } from '../accounts/sign-in/sign-in-links.ts'
import { logError } from '../basics/error-log.ts'
import { mainText } from '../texts/main-text.ts'

export interface DeepLinkServices
  extends Pick<AuthChannelServices, 'auth' | 'oauth' | 'handoff' | 'funnel' | 'sendToMainWindow'> {
  scheme: string
  isUnlocked: () => boolean
  pullAll: () => Promise<unknown>
  showMainWindow: () => unknown
  /** The user's choice, which may be none. */
  uiLanguage: () => unknown
}

/**
 * Links by which browsers come back to the application: from a sign-in, or from the product's pages. One that
 * comes before the window exists waits for it; of several only the last one is kept. What follows "?" and "#" in
 * a link is secret and stands in no log.
 */
export class DeepLinks {
  readonly #services: DeepLinkServices
  #ready = false
  #pending: string | null = null

  constructor(services: DeepLinkServices) {
    this.#services = services
  }

  /** Handles what waited, or else a link among the arguments of this start. Call it once the window exists. */
  async start(args: readonly string[]): Promise<void> {
    this.#ready = true
    const link = this.#pending ?? this.linkAmong(args)
    this.#pending = null
    if (link) await this.handleDeepLink(link)
  }

  /** The link that the system gave to a start of the program. */
  linkAmong(args: readonly string[]): string | null {
    return args.find(arg => arg.startsWith(`${this.#services.scheme}://`)) ?? null
  }

  /** Never fails; a link of no known kind is ignored. */
  async handleDeepLink(link: string): Promise<void> {
    const kind = linkKind(link, this.#services.scheme)
    if (!kind) return
    console.log(`[DeepLink] received ${this.#services.scheme}://${kind}`)
    if (!this.#ready) this.#pending = link
    else if (kind === 'open') await this.#open(new URL(link).searchParams)
    else if (kind === 'auth-handoff') await this.#finishHandoff(link)
    else await this.#finishOAuth(link)
  }

  async #open(query: URLSearchParams): Promise<void> {
    const { auth, handoff, funnel, showMainWindow, uiLanguage } = this.#services
    showMainWindow()
    funnel.adoptHandoffDownloadId(query.get('dl'))
    if (query.get('login') !== '1') return
    try {
      if (!auth.isConfigured() || auth.getState().signedIn) return
      funnel.signInStarted('browser')
      const chosen = uiLanguage()
      handoff.startBrowserHandoff({ lang: chosen === 'ja' || chosen === 'en' ? chosen : undefined })
    } catch (error) {
      logError('Auth', 'open?login=1 could not start the browser handoff', error)
    }
  }

  async #finishHandoff(link: string): Promise<void> {
    const { handoff, isUnlocked, pullAll, showMainWindow } = this.#services
    try {
      if (!(await handoff.completeBrowserHandoff(link))) {
        logError('Auth', 'ignored handoff link with no matching sign in in progress')
        return
      }
    } catch (error) {
      showMainWindow()
      logError('Auth', 'handoff deep link failed', error)
      return
    }
    showMainWindow()
    await pullAll().catch(() => {})
    // the first pull may have run before the keys were there to open what it brought
    if (isUnlocked()) {
      await pullAll().catch(error => console.warn('[Sync] post-handoff pull failed:', error))
    }
  }

  async #finishOAuth(link: string): Promise<void> {
    const { oauth, funnel, showMainWindow, sendToMainWindow } = this.#services
    const { provider } = oauth
    try {
      if (await oauth.completeGoogleOAuth(link)) showMainWindow()
      else logError('Auth', 'ignored auth callback with no sign-in in progress')
    } catch (error) {
      funnel.signInFailed(provider, messageOf(error))
      showMainWindow()
      sendToMainWindow('error:critical', {
        source: mainText('toast.signIn'),
        message: mainText(provider === 'apple' ? 'auth.signInIncomplete' : 'toast.googleSignInFailed'),
      })
      logError('Auth', 'oauth deep link failed', error)
    }
  }
}
