/*
 * Lays out the settings page and decides which cards appear and in what order. Three things steer
 * it: the account's email, the stored settings once they are there, and whether the app works with
 * local services. One badge beside the title is shared: its state lives here, and sections get
 * `showOutcome` or the other message functions to report into it. Cards that get neither settings
 * nor email render without waiting for them.
 */
import { useAccountEmail } from '../accounts/account-email.ts'
import { usesLocalServices } from '../bridge/local-services.ts'
import { DictationSettingsCard } from '../dictation/DictationSettingsCard.tsx'
import { requestMeetingImport } from '../home/import-request.ts'
import { Button } from '../kit/Button.tsx'
import { classNames } from '../kit/class-names.ts'
import { pageClass } from '../kit/fields.ts'
import { BackIconButton } from '../kit/IconButton.tsx'
import { Section, SettingsRow } from '../kit/Section.tsx'
import { MemorySettings } from '../memory/settings/MemorySettings.tsx'
import { useMeetingStore } from '../store/meeting-store.ts'
import { AddSharedMeeting } from '../support/AddSharedMeeting.tsx'
import { useTranslate } from '../texts/language.tsx'
import { AccountSection } from './AccountSection.tsx'
import { AppearanceSection } from './AppearanceSection.tsx'
import { Badge, useBadge } from './badge.tsx'
import { DeleteAccountSection } from './DeleteAccountSection.tsx'
import { DiagnosticsSection } from './DiagnosticsSection.tsx'
import { KnownVoicesSection } from './KnownVoicesSection.tsx'
import { LiveAssistantStatus } from './LiveAssistantStatus.tsx'
import { MeetingTrashSection } from './MeetingTrashSection.tsx'
import { ObsidianSection } from './ObsidianSection.tsx'
import {
  AudioSection,
  MainLanguagesSection,
  RecordingSection,
  TranslationSection,
} from './RecordingSections.tsx'
import { ServiceKeysSection } from './ServiceKeysSection.tsx'
import styles from './SettingsPage.module.css'
import { SecuritySettings } from './security/SecuritySettings.tsx'
import { useStoredSettings } from './stored-settings.ts'
import { YourNameSection } from './YourNameSection.tsx'

/** One column of small cards. Each writes a change at once; there is nothing to apply. */
export function SettingsPage() {
  const t = useTranslate()
  // The account card is shown with or without an email. The live assistant's status, the meeting
  // trash and account deletion need one and are left out otherwise.
  const email = useAccountEmail()
  const settings = useStoredSettings()
  // `messages` is what remains of the hook's result, `showInfo` and `showFailure`. It is spread
  // into the diagnostics card, so a further function returned by `useBadge` would reach that card
  // too.
  const { badge, showOutcome, ...messages } = useBadge()
  // Stays falsy until the settings are there, and the sections that edit them test it before they
  // render. They can therefore count on `settings` being set and need no loading state of their
  // own.
  const stored = settings && { settings, showOutcome }
  // Made once and placed in one of two spots: right below the account when `keysFirst` holds,
  // otherwise near the end. The two conditions in the markup are opposites, so the section shows
  // exactly once; change them together.
  const keys = <ServiceKeysSection showOutcome={showOutcome} />
  // without a backend, nothing else matters as much
  const keysFirst = usesLocalServices()
  // The stored settings are used in two places, the main languages above the import section and
  // the other cards below it, so `stored` is tested twice.
  return (
    <div className={classNames(pageClass, styles.page)}>
      <header className={styles.header}>
        <BackIconButton
          label={t('common.back')}
          onClick={() => useMeetingStore.getState().setCurrentView('home')}
        />
        <h1>{t('settings.title')}</h1>
        <Badge badge={badge} />
      </header>
      <div className={styles.sections}>
        <AccountSection email={email} />
        {keysFirst && keys}
        {email && <LiveAssistantStatus />}
        <SecuritySettings />
        <MemorySettings />
        {email && <MeetingTrashSection />}
        {email && <DeleteAccountSection email={email} />}
        <YourNameSection />
        {stored && <MainLanguagesSection {...stored} />}
        <Section title={t('settings.importSection')}>
          <SettingsRow title={t('sidebar.importMeeting')} description={t('settings.importMeetingDesc')}>
            <Button variant="secondary" onClick={requestMeetingImport}>
              {t('sidebar.importMeeting')}
            </Button>
          </SettingsRow>
          <SettingsRow title={t('sidebar.addShared')} description={t('settings.addSharedDesc')}>
            <AddSharedMeeting />
          </SettingsRow>
        </Section>
        {stored && (
          <>
            <TranslationSection {...stored} />
            <AudioSection {...stored} />
            <RecordingSection {...stored} />
            <AppearanceSection {...stored} />
            <ObsidianSection {...stored} showInfo={messages.showInfo} />
          </>
        )}
        <DictationSettingsCard />
        <KnownVoicesSection />
        {!keysFirst && keys}
        <DiagnosticsSection {...messages} />
      </div>
    </div>
  )
}
