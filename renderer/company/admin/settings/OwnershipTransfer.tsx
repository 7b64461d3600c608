/*
 * Hands the company over to another member in two steps: pick somebody in the list, then confirm
 * in a dialog that names them. The request goes out only from the dialog. The choice, the open
 * dialog and the request's state all live in the component, while the members and the present
 * owner come from the parent.
 */
import { memo, useState } from 'react'
import type { CompanyMember } from '../../../../common/company/administration.ts'
import { memberDisplayName } from '../../../../common/company/roles.ts'
import { Button } from '../../../kit/Button.tsx'
import { ConfirmDialog } from '../../../kit/ConfirmDialog.tsx'
import layout from '../../../kit/layout.module.css'
import { Section, SettingsBlock } from '../../../kit/Section.tsx'
import { ErrorLine } from '../../controls/Blocks.tsx'
import { Select } from '../../controls/Fields.tsx'
import { useCompanyAction } from '../../controls/requests.ts'
import { useCompanyTexts } from '../../controls/texts.ts'

/** Memoized: its list of all members must not render again with every switch of the policy. */
export const OwnershipTransfer = memo(
  ({ members, ownerId }: { members: CompanyMember[]; ownerId: string }) => {
    const { t, org } = useCompanyTexts()
    // Starts with nobody picked, which keeps the button disabled, so the dialog can't open without
    // a member to name. The present owner is filtered out of the options.
    const [userId, setUserId] = useState('')
    const [confirming, setConfirming] = useState(false)
    const { busy, error, run } = useCompanyAction()
    // Looked up again in each render, so the name follows the list. The empty object covers the
    // time before a choice, when find returns undefined.
    const name = memberDisplayName(members.find(member => member.user_id === userId) ?? {})
    const transfer = async () => {
      // Awaited so that the dialog stays open and busy while the request runs. Closing it earlier
      // would hide that the transfer is still under way.
      await run(company => company.transferOwnership(userId))
      // Closes after a refusal as well, because the error is shown in the section and not in the
      // dialog. The picked member stays selected for another try.
      setConfirming(false)
    }
    const pick = t('company.manage.settings.ownerPick')
    const makeOwner = t('company.manage.settings.ownerTransfer')
    return (
      <Section title={t('company.manage.settings.ownerTitle')}>
        <SettingsBlock description={t('company.manage.settings.ownerBody', { org })}>
          <div className={layout.wrap}>
            <Select
              label={pick}
              any={pick}
              options={members
                .filter(({ user_id }) => user_id !== ownerId)
                .map(member => [member.user_id, memberDisplayName(member)])}
              value={userId}
              onChange={setUserId}
            />
            <Button variant="danger" disabled={!userId || busy} onClick={() => setConfirming(true)}>
              {makeOwner}
            </Button>
          </div>
          <ErrorLine code={error} />
        </SettingsBlock>
        {confirming && (
          <ConfirmDialog
            title={t('company.manage.settings.ownerConfirmTitle', { name })}
            body={t('company.manage.settings.ownerConfirmBody', { name })}
            confirmLabel={makeOwner}
            busy={busy}
            onConfirm={transfer}
            onClose={() => setConfirming(false)}
          />
        )}
      </Section>
    )
  },
)
