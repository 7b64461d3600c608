/*
 * Holds the state and actions behind the sign-in screen: e-mail and password, a provider's page,
 * and approval in the browser. Their messages share one notice, kept in a small store outside the
 * component so that `tellOfEnd` and the toast listener can reach it too. Each new attempt clears
 * that notice first. A success mostly just stops the waiting or leaves it on, because the account
 * change is announced by the main process.
 */
import { useEffect, useState } from 'react'
import { create } from 'zustand'
import { type OAuthProvider, sameAddress } from '../../common/auth.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf, resultOrNull } from '../bridge/result.ts'
import { removeStoredOf } from '../kit/page-storage.ts'
import { onToast } from '../kit/toast.ts'
import { useLanguage, useTranslate } from '../texts/language.tsx'
import { failureReason } from '../texts/refusal.ts'
import { translateNow } from '../texts/translate.ts'
import { useBrowserHandoff } from './browser-handoff.ts'
import { useBrowserReturn } from './browser-return.ts'
import { authErrorMessage, type SignInMode } from './sign-in-messages.ts'

interface Notice {
  kind: 'info' | 'error'
  text: string
}

const useNotice = create<{ notice: Notice | null }>(() => ({ notice: null }))
const setSignInNotice = (notice: Notice | null) => useNotice.setState({ notice })
/**
 * An empty text removes the notice; `useBrowserHandoff` relies on this when it reports '' at a new
 * start.
 */
const showError = (text: string) => setSignInNotice(text ? { kind: 'error', text } : null)

/** Why nobody is signed in any more, unless the user signed out. */
async function tellOfEnd(): Promise<void> {
  const news = await resultOrNull(bridge()?.account.deletionNews())
  const state = await resultOrNull(bridge()?.auth.getState())
  // News of a deletion outweighs a session that merely ended, so at most one notice results.
  let notice: Notice | null = null
  if (news?.success && news.data) {
    const { userId, email, isDeleted } = news.data
    // Data kept in the page for that user goes only once the deletion is certain; in the unclear
    // case it stays.
    if (isDeleted) removeStoredOf(userId)
    notice = isDeleted
      ? { kind: 'info', text: translateNow('accountDelete.done') }
      : { kind: 'error', text: translateNow('accountDelete.unclear', { email }) }
  } else if (state?.success && state.data?.hasEnded)
    notice = { kind: 'info', text: translateNow('auth.ended') }
  // an attempt to sign in since then has its own
  if (notice && !useNotice.getState().notice) setSignInNotice(notice)
}

/**
 * Every way to sign in. None of them leads anywhere from here: the window changes when the main process tells of
 * the new account. What the user typed stays after every failure.
 */
export function useSignIn() {
  const t = useTranslate()
  const { lang } = useLanguage()
  const [mode, setMode] = useState<SignInMode>('signin')
  const [email, setEmail] = useState('')
  const [password, setPassword] = useState('')
  const [busy, setBusy] = useState(false)
  /** The provider whose page is open in the browser. */
  const [provider, setProvider] = useState<OAuthProvider | null>(null)
  const notice = useNotice(store => store.notice)
  // If the user comes back 4 seconds after the start, the provider buttons stay blocked; after 12
  // seconds they are free again, as the limit is 10.
  const noteProvider = useBrowserReturn(() => setProvider(null))
  const browser = useBrowserHandoff(showError)

  useEffect(() => {
    void bridge()?.analytics.signInScreenShown()
    void tellOfEnd()
    // The store outlives the screen. A notice left in it would greet the next visit and also keep
    // `tellOfEnd` from showing its own.
    return () => setSignInNotice(null)
  }, [])
  // this screen stands alone in the window: what is a toast elsewhere has its place here
  useEffect(
    () =>
      onToast(({ kind, message }) => {
        // An error toast also ends the wait for the provider, since a failure after the page has
        // opened has no other reply here.
        if (kind === 'error') setProvider(null)
        setSignInNotice({ kind: kind === 'error' ? 'error' : 'info', text: message })
      }),
    [],
  )

  const submit = async () => {
    const address = sameAddress(email)
    // Checked here as well as in `ready`, so the rules hold however the form is submitted.
    if (!address || !password || busy) return
    setBusy(true)
    setSignInNotice(null)
    const auth = bridge()?.auth
    const result = await resultOf(
      mode === 'signin' ? auth?.signIn(address, password) : auth?.signUp(address, password),
    )
    setBusy(false)
    if (!result.success) showError(authErrorMessage(failureReason(result), mode, t))
  }

  const resetPassword = async () => {
    const address = sameAddress(email)
    // Needs only the address, unlike `submit`; the password may be empty.
    if (!address) return showError(t('auth.enterEmailFirst'))
    setBusy(true)
    setSignInNotice(null)
    const result = await resultOf(bridge()?.auth.resetPassword(address, lang))
    setBusy(false)
    if (result.success) setSignInNotice({ kind: 'info', text: t('auth.resetSent') })
    else showError(failureReason(result) || t('auth.resetFailed'))
  }

  const signInWith = async (chosen: OAuthProvider) => {
    if (provider) return
    setProvider(chosen)
    setSignInNotice(null)
    noteProvider(true)
    const result = await resultOf(bridge()?.auth.oauthStart(chosen))
    // The provider stays set on success, because its page is now open and the spinner should go
    // on.
    if (result.success) return
    setProvider(null)
    showError(failureReason(result) || t('auth.genericError'))
  }

  return {
    mode,
    // Address and password stay as typed; only the notice goes, as it belonged to the other form.
    switchMode: () => {
      setMode(mode === 'signin' ? 'signup' : 'signin')
      setSignInNotice(null)
    },
    email,
    setEmail,
    password,
    setPassword,
    ready: Boolean(sameAddress(email) && password && !busy),
    busy,
    provider,
    handoffBusy: browser.busy,
    notice,
    submit,
    resetPassword,
    signInWith,
    // Passes the current mode along, so the browser is told whether this is a sign-in or a new
    // account.
    signInWithBrowser: () => browser.start(mode),
  }
}
