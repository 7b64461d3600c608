/*
 * Lays out the whole window for someone who is not signed in: language choice, brand, the card
 * with every way to sign in, and the footer. The card keeps no state of its own. It draws what
 * `useSignIn` returns and passes clicks and typed text back to it, so rules such as when the form
 * may be sent live in that hook. Nothing here navigates after a success.
 */
import { Globe } from 'lucide-react'
import { Button } from '../kit/Button.tsx'
import { Form } from '../kit/Form.tsx'
import { Message } from '../kit/Message.tsx'
import { SegmentedControl } from '../kit/SegmentedControl.tsx'
import { Spinner } from '../kit/Spinner.tsx'
import { TextField } from '../kit/TextField.tsx'
import { interfaceLanguages, useLanguage, useTranslate } from '../texts/language.tsx'
import { AppleMark, GoogleMark } from './ProviderMarks.tsx'
import styles from './SignInScreen.module.css'
import { useSignIn } from './use-sign-in.ts'

export function SignInScreen() {
  const t = useTranslate()
  const { lang, setLang } = useLanguage()
  return (
    <div className={styles.screen}>
      <div className={styles.language}>
        <SegmentedControl
          label={t('settings.language')}
          options={interfaceLanguages}
          value={lang}
          onChange={setLang}
        />
      </div>
      <main className={styles.column}>
        <header className={styles.brand}>
          <img src="/icon.svg" alt="" width={32} height={32} />
          <h1>Tavrine</h1>
          <p>{t('common.tagline')}</p>
        </header>
        <SignInCard />
        <footer className={styles.footer}>
          <p>{t('auth.footer1')}</p>
          <p>{t('auth.footer2')}</p>
        </footer>
      </main>
    </div>
  )
}

/**
 * Each way to sign in has its own waiting state and blocks only its own buttons. `handoffBusy`
 * stops the browser button, `provider` stops both provider buttons and puts the spinner on the
 * chosen one, and `busy` stops the form and the password reset. So a user whose browser page leads
 * nowhere can still use the e-mail form.
 */
function SignInCard() {
  const t = useTranslate()
  const signIn = useSignIn()
  const { mode, provider, handoffBusy, busy, notice } = signIn
  // The one switch between the two forms: it changes texts, tells password managers whether to
  // offer a new or the current password, and hides the reset link for a new account.
  const isNew = mode === 'signup'
  return (
    <section className={styles.card}>
      <h2>{t(isNew ? 'auth.signUpTitle' : 'auth.signInTitle')}</h2>

      <Button type="button" disabled={handoffBusy} onClick={signIn.signInWithBrowser}>
        {handoffBusy ? <Spinner /> : <Globe size={16} aria-hidden />}
        {t('auth.signInWithBrowser')}
      </Button>
      <p className={styles.hint} role="status">
        {t(handoffBusy ? 'auth.handoffWaiting' : 'auth.signInWithBrowserSub')}
      </p>

      <div className={styles.or}>{t('auth.handoffOr')}</div>

      <div className={styles.providers}>
        <Button
          type="button"
          variant="secondary"
          disabled={provider !== null}
          onClick={() => signIn.signInWith('google')}
        >
          {provider === 'google' ? <Spinner /> : <GoogleMark />}
          {t('auth.continueWithGoogle')}
        </Button>
        <Button
          type="button"
          className={styles.apple}
          disabled={provider !== null}
          onClick={() => signIn.signInWith('apple')}
        >
          {provider === 'apple' ? <Spinner /> : <AppleMark />}
          {t('auth.continueWithApple')}
        </Button>
      </div>
      {provider && (
        <p className={styles.hint} role="status">
          {t('auth.openingBrowser')}
        </p>
      )}

      <Form noValidate className={styles.form} onSubmit={signIn.submit}>
        <TextField
          key={mode}
          ref={focusWhenShown}
          type="email"
          autoComplete="email"
          label={t('auth.email')}
          value={signIn.email}
          onChange={signIn.setEmail}
        />
        <TextField
          type="password"
          autoComplete={isNew ? 'new-password' : 'current-password'}
          label={t('auth.password')}
          value={signIn.password}
          onChange={signIn.setPassword}
        />
        {notice && <Message kind={notice.kind}>{notice.text}</Message>}
        <Button type="submit" variant="secondary" disabled={!signIn.ready}>
          {busy && <Spinner />}
          {t(isNew ? 'auth.createAccount' : 'auth.signIn')}
        </Button>
      </Form>

      <div className={styles.links}>
        {!isNew && (
          <Button type="button" variant="ghost" size="sm" disabled={busy} onClick={signIn.resetPassword}>
            {t('auth.forgotPassword')}
          </Button>
        )}
        <Button type="button" variant="ghost" size="sm" onClick={signIn.switchMode}>
          {t(isNew ? 'auth.haveAccount' : 'auth.noAccount')}
        </Button>
      </div>
    </section>
  )
}

/**
 * Defined once outside the component, so that the ref stays the same function between renders. An
 * inline one would be called again on each render and pull the focus back from the password field
 * at every keystroke. The e-mail field has `key={mode}`, so switching between sign-in and sign-up
 * mounts it anew and this focuses it again. React passes null when the field goes away.
 */
const focusWhenShown = (field: HTMLInputElement | null) => field?.focus()
