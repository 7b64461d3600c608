import { useTranslate } from '../texts/language.tsx'

export function SignInScreen() {
  const t = useTranslate()
  return <h1>{t('auth.signInTitle')}</h1>
}
