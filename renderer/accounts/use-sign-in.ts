import { useEffect, useState } from 'react'
import { create } from 'zustand'
import { type OAuthProvider, sameAddress } from '../../common/auth.ts'
import { answerOf } from '../bridge/answer.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { onToast } from '../kit/toast.ts'
import { useLanguage, useTranslate } from '../texts/language.tsx'
import { useBrowserReturn } from './browser-return.ts'
import { authErrorMessage, type SignInMode } from './sign-in-messages.ts'

interface Told {
  kind: 'info' | 'error'
  text: string
}

const useTold = create<{ told: Told | null }>(() => ({ told: null }))
const setTold = (told: Told | null) => useTold.setState({ told })
const tellError = (text: string) => setTold({ kind: 'error', text })

/** For a view that ends the sign-in itself: it is gone before the user could read its last word there. */
export function tellAtSignIn(text: string): void {
  setTold({ kind: 'info', text })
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
  const [handoffBusy, setHandoffBusy] = useState(false)
  const told = useTold(store => store.told)
  const noteBrowser = useBrowserReturn(() => {
    setProvider(null)
    setHandoffBusy(false)
  })

  useEffect(() => {
    void bridge()?.analytics.signInScreenShown()
    return () => setTold(null)
  }, [])
  // this screen stands alone in the window: what is a toast elsewhere has its place here
  useEffect(
    () =>
      onToast(({ kind, message }) => {
        if (kind === 'error') setProvider(null)
        setTold({ kind: kind === 'error' ? 'error' : 'info', text: message })
      }),
    [],
  )
  useEffect(
    () =>
      bridge()?.auth.onHandoffEvent(({ type }) => {
        if (type !== 'expired' && type !== 'failed') return
        noteBrowser(false)
        setHandoffBusy(false)
        tellError(t(type === 'expired' ? 'auth.handoffExpired' : 'auth.handoffFailed'))
      }),
    [t],
  )

  const submit = async () => {
    const address = sameAddress(email)
    if (!address || !password || busy) return
    setBusy(true)
    setTold(null)
    const auth = bridge()?.auth
    const answer = await answerOf(
      mode === 'signin' ? auth?.signIn(address, password) : auth?.signUp(address, password),
    )
    setBusy(false)
    if (!answer.success) tellError(authErrorMessage(answer.error, mode, t))
  }

  const resetPassword = async () => {
    const address = sameAddress(email)
    if (!address) return tellError(t('auth.enterEmailFirst'))
    setBusy(true)
    setTold(null)
    const answer = await answerOf(bridge()?.auth.resetPassword(address, lang))
    setBusy(false)
    if (answer.success) setTold({ kind: 'info', text: t('auth.resetSent') })
    else tellError(answer.error || t('auth.resetFailed'))
  }

  const signInWith = async (chosen: OAuthProvider) => {
    if (provider) return
    setProvider(chosen)
    setTold(null)
    noteBrowser(true)
    const answer = await answerOf(bridge()?.auth.oauthStart(chosen))
    if (answer.success) return
    setProvider(null)
    tellError(answer.error || t('auth.genericError'))
  }

  const signInWithBrowser = async () => {
    if (handoffBusy) return
    setHandoffBusy(true)
    setTold(null)
    noteBrowser(true)
    const answer = await answerOf(bridge()?.auth.handoffStart(lang, mode))
    if (answer.success) return
    setHandoffBusy(false)
    tellError(t('auth.genericError'))
  }

  return {
    mode,
    switchMode: () => {
      setMode(mode === 'signin' ? 'signup' : 'signin')
      setTold(null)
    },
    email,
    setEmail,
    password,
    setPassword,
    ready: Boolean(sameAddress(email) && password && !busy),
    busy,
    provider,
    handoffBusy,
    told,
    submit,
    resetPassword,
    signInWith,
    signInWithBrowser,
  }
}
