/*
 * Shows the company policy as cards of controls, each of which saves its own setting as soon as it
 * changes. usePolicy supplies both the values and the save function: a control calls save, the new
 * value comes back in policy while the request runs, and isSaving locks that control until it
 * ends. The controls hold no copy of their own, except for a shorter retention time, which waits
 * in state for a confirmation. Members are loaded separately, for the emergency holders and the
 * ownership transfer.
 */
import { useState } from 'react'
import type { CompanyMember } from '../../../../common/company/administration.ts'
import { type CompanyPolicy, type MemberMe, retentionChoices } from '../../../../common/company/identity.ts'
import { MAX_EMERGENCY_HOLDERS, memberDisplayName, toggleKeepTwo } from '../../../../common/company/roles.ts'
import { visibilityLevels } from '../../../../common/company/visibility.ts'
import { ConfirmDialog } from '../../../kit/ConfirmDialog.tsx'
import { Section, SettingsBlock, SettingsRow } from '../../../kit/Section.tsx'
import { SwitchRow } from '../../../kit/SettingRows.tsx'
import { useTranslate } from '../../../texts/language.tsx'
import { askCompany } from '../../company-api.ts'
import { ErrorLine, Facts, LoadState } from '../../controls/Blocks.tsx'
import { Checklist, optionsOf, Select } from '../../controls/Fields.tsx'
import { LinkButton } from '../../controls/Marks.tsx'
import { type CompanyQuery, useMembers } from '../../controls/requests.ts'
import styles from '../admin.module.css'
import { EmergencyRequestsList } from './EmergencyRequestsList.tsx'
import { OwnershipTransfer } from './OwnershipTransfer.tsx'
import { RestrictedCategoriesEditor } from './RestrictedCategoriesEditor.tsx'
import { type PolicyEditor, usePolicy } from './use-policy.ts'

/** Each switch of the policy, and the name of its texts. */
const switchTexts = {
  allow_external_share: 'externalShare',
  consent_reminder: 'consentReminder',
  mcp_enabled: 'mcp',
  require_readable_encryption: 'requireReadable',
  emergency_requires_approval: 'approval',
} as const

export function AdminSettingsTab({ me }: { me: MemberMe }) {
  const t = useTranslate()
  const editor = usePolicy()
  // Loaded here once for both the holders' checklist and OwnershipTransfer. The list is handed on
  // as it is: a copy made in each render would be a new prop each time and defeat the memo there.
  const members = useMembers()
  return (
    <>
      <LoadState query={editor.query} />
      {editor.error && (
        <div className={styles.pinned}>
          <ErrorLine code={editor.error} />
        </div>
      )}
      {editor.policy && <PolicyCards me={me} policy={editor.policy} editor={editor} members={members} />}
      {editor.policy && members.data && me.role === 'owner' && (
        <OwnershipTransfer members={members.data} ownerId={me.userId} />
      )}
      <EmergencyRequestsList />
      <LinkButton onClick={() => void askCompany(company => company.openConsolePage('security'))}>
        {t('company.manage.settings.moreInBrowser')}
      </LinkButton>
    </>
  )
}

interface PolicyCardsProps {
  me: MemberMe
  /**
   * The editor's policy after the check for undefined, with unsaved changes already in it, so the
   * cards needn't handle a missing one.
   */
  policy: CompanyPolicy
  editor: PolicyEditor
  members: CompanyQuery<CompanyMember[]>
}

/**
 * Until the members have loaded, all stored holder ids count, as nobody can be told to have left.
 * Afterwards ids without a member are dropped: three stored ids of which one has left give two
 * holders. Both the limit and the list passed to save start from these, so the next toggle also
 * leaves the departed id out.
 */
function PolicyCards({ me, policy, editor: { save, isSaving }, members }: PolicyCardsProps) {
  const t = useTranslate()
  // Locks by setting, not for the whole page: while one is being saved, the others can still be
  // changed.
  const isLocked = (name: keyof CompanyPolicy) => !me.can.admin || isSaving(name)
  // somebody who has left can't be unticked, and must not take up a place
  const holders = policy.emergency_access_user_ids.filter(
    id => members.data?.some(member => member.user_id === id) ?? true,
  )
  /** A shorter time, which the arrow keys choose as they pass it. */
  const [deletingAfter, setDeletingAfter] = useState<number | null>(null)
  /** "Executives only" isn't offered, but may have been set elsewhere. */
  const defaultLevels = visibilityLevels.filter(
    level => level !== 'executive' || level === policy.default_visibility,
  )
  // Select needs an option for the stored value. A policy of 45 days, if that isn't among the
  // choices, is added at the end; one that is already there is removed again by the Set. Null is a
  // value like the others here and means forever.
  const retentions = [...new Set([...retentionChoices, policy.retention_days])]

  // The name in switchTexts leads to two texts: allow_external_share takes its title from
  // externalShare and its description from externalShareBody. A new switch needs both.
  const switchRow = (name: keyof typeof switchTexts) => {
    const title = t(`company.manage.settings.${switchTexts[name]}`)
    // An admin who isn't the owner sees this one switch disabled, with a sentence saying why; the
    // other switches need only me.can.admin.
    const isOwnersAlone = name === 'emergency_requires_approval' && me.role !== 'owner'
    return (
      <SwitchRow
        title={title}
        description={
          <>
            {t(`company.manage.settings.${switchTexts[name]}Body`)}{' '}
            {isOwnersAlone && t('company.manage.settings.approvalOwnerOnly')}
          </>
        }
        value={policy[name]}
        disabled={isOwnersAlone || isLocked(name)}
        onChange={on => void save(name, on)}
      />
    )
  }
  return (
    <>
      <Section title={t('company.manage.settings.sharingTitle')}>
        <SettingsRow
          title={t('company.manage.settings.defaultVisibility')}
          description={t('company.manage.settings.defaultVisibilityBody')}
        >
          <Select
            label={t('company.manage.settings.defaultVisibility')}
            options={optionsOf(defaultLevels, level => t(`company.manage.settings.visibility.${level}`))}
            value={policy.default_visibility ?? 'team'}
            disabled={isLocked('default_visibility')}
            onChange={level => void save('default_visibility', level)}
          />
        </SettingsRow>
        {switchRow('allow_external_share')}
        {switchRow('consent_reminder')}
        <SettingsRow
          title={t('company.manage.settings.retention')}
          description={t('company.manage.settings.retentionBody')}
        >
          <Select
            label={t('company.manage.settings.retention')}
            options={retentions.map(n =>
              n === null
                ? ['', t('company.manage.settings.retentionForever')]
                : [String(n), t('company.manage.settings.retentionDays', { n })],
            )}
            value={String(policy.retention_days ?? '')}
            disabled={isLocked('retention_days')}
            onChange={days => {
              // Only a shorter time asks first. From 90 days, 30 opens the dialog, while 365 is
              // saved at once. A policy of null counts as infinity, so going from forever to a
              // number of days asks too. Choosing forever passes no number, skips the dialog and
              // is saved as null.
              if (days && Number(days) < (policy.retention_days ?? Number.POSITIVE_INFINITY))
                setDeletingAfter(Number(days))
              else void save('retention_days', days ? Number(days) : null)
            }}
          />
          {deletingAfter !== null && (
            <ConfirmDialog
              title={t('company.manage.settings.retentionConfirm', { n: deletingAfter })}
              body={t('company.manage.settings.retentionBody')}
              confirmLabel={t('company.manage.settings.retentionDelete')}
              onConfirm={() => {
                // Closes the dialog before the request, whose progress shows in the locked Select
                // instead. Closing without confirming saves nothing, and the Select still shows
                // the policy's value.
                setDeletingAfter(null)
                // Still the confirmed number: the call above sets the state for the next render
                // and leaves this render's constant alone.
                void save('retention_days', deletingAfter)
              }}
              onClose={() => setDeletingAfter(null)}
            />
          )}
        </SettingsRow>
      </Section>
      <Section title={t('company.manage.settings.aiTitle')}>{switchRow('mcp_enabled')}</Section>
      <Section title={t('company.manage.settings.encryptionTitle')}>
        {switchRow('require_readable_encryption')}
      </Section>
      <RestrictedCategoriesEditor categories={policy.restricted_categories} canAdmin={me.can.admin} />
      <Section title={t('company.manage.settings.emergencyTitle')}>
        <SettingsBlock
          title={t('company.manage.settings.holders')}
          description={t('company.manage.settings.emergencyBody')}
        >
          <Facts>{t('company.manage.settings.holdersMax')}</Facts>
          <LoadState query={members} />
          <Checklist
            options={(members.data ?? []).map(member => [member.user_id, memberDisplayName(member)])}
            checked={holders}
            isDisabled={id =>
              isLocked('emergency_access_user_ids') ||
              (!holders.includes(id) && holders.length >= MAX_EMERGENCY_HOLDERS)
            }
            onToggle={id => void save('emergency_access_user_ids', toggleKeepTwo(holders, id))}
          />
        </SettingsBlock>
        {switchRow('emergency_requires_approval')}
      </Section>
    </>
  )
}
