/*
 * Fills a conversation that has no messages yet. A known user sees three example questions as
 * plain text; a new user sees what the chat is for and a button that hands a translated opening
 * sentence to `onStart`.
 */
import { isNewUser, type VaultStore } from '../../../common/identity/vault-store.ts'
import { Button } from '../../kit/Button.tsx'
import layout from '../../kit/layout.module.css'
import { Bullets, SectionLabel } from '../../memory/display/Sections.tsx'
import { useTranslate } from '../../texts/language.tsx'
import styles from './chat.module.css'

/** An empty conversation: examples, or for a new user the invitation to introduce themselves. */
export function Welcome({
  store,
  onStart,
}: {
  store: VaultStore | undefined
  onStart: (text: string) => void
}) {
  const t = useTranslate()
  // A store that is still undefined falls through to the invitation, the same as a new user's, so
  // the examples appear only once a store is there.
  if (store && !isNewUser(store))
    return (
      <div className={styles.welcome}>
        <SectionLabel>{t('vault.tryHeader')}</SectionLabel>
        {(['vault.try1', 'vault.try2', 'vault.try3'] as const).map(key => (
          <p key={key} className={layout.soft}>
            {t(key)}
          </p>
        ))}
      </div>
    )
  return (
    <div className={styles.welcome}>
      <h2>{t('vault.welcomeTitle')}</h2>
      <p>{t('vault.welcomeDesc')}</p>
      <Bullets items={[t('vault.welcome1'), t('vault.welcome2'), t('vault.welcome3')]} />
      <Button onClick={() => onStart(t('vault.onboardingStarter'))}>{t('vault.tellAboutYou')}</Button>
    </div>
  )
}
