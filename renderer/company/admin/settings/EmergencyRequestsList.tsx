/*
 * Lists the emergency requests that still matter and lets those who may decide act on them. One
 * query brings both the grants and canDecide, so the buttons can't appear before the rows they
 * belong to. A click sends the decision through useCompanyAction, whose error is shown above the
 * table.
 */
import { Button } from '../../../kit/Button.tsx'
import { Section, SettingsBlock } from '../../../kit/Section.tsx'
import { formatDateTime } from '../../../texts/short-date.ts'
import { ErrorLine, Facts, ListRow, LoadState } from '../../controls/Blocks.tsx'
import { useCompanyAction, useCompanyQuery } from '../../controls/requests.ts'
import { dotted, useCompanyTexts } from '../../controls/texts.ts'
import { AdminTable } from '../AdminTable.tsx'

export function EmergencyRequestsList() {
  const { t, lang } = useCompanyTexts()
  const state = useCompanyQuery(['emergencyState'], company => company.emergencyState())
  // One action state serves the whole table: while a decision is being sent, the buttons of all
  // rows are disabled, so a second one can't be started from here.
  const { busy, error, run } = useCompanyAction()
  // Grants with other statuses are left out, as there is nothing more to decide about them here.
  // The status also sets the buttons: a pending grant offers approve and deny, an active one just
  // revoke. Before the load this is undefined and not an empty list.
  const open = state.data?.grants.filter(({ status }) => status === 'pending' || status === 'active')
  const title = t('company.manage.settings.requests')
  return (
    <Section title={title}>
      <SettingsBlock>
        <LoadState query={state} />
        <ErrorLine code={error} />
        <AdminTable
          label={title}
          rows={open}
          rowKey={({ id }) => id}
          empty={t('company.manage.settings.noRequests')}
        >
          {({ id, status, requester_name, meeting_owner_name, requested_at, reason_text }) => (
            <ListRow
              title={t('company.manage.settings.requestLine', {
                who: requester_name,
                owner: meeting_owner_name,
              })}
              aside={
                state.data?.canDecide &&
                (status === 'pending' ? (['approve', 'deny'] as const) : (['revoke'] as const)).map(
                  action => (
                    <Button
                      key={action}
                      variant={action === 'approve' ? 'secondary' : 'dangerSoft'}
                      size="sm"
                      disabled={busy}
                      onClick={() => void run(company => company.decideEmergency(id, action))}
                    >
                      {t(`company.manage.settings.${action}`)}
                    </Button>
                  ),
                )
              }
            >
              <Facts>
                {dotted(
                  t(`company.admin.grantStatus.${status}`),
                  formatDateTime(requested_at, lang),
                  reason_text && t('company.manage.settings.reason', { reason: reason_text }),
                )}
              </Facts>
            </ListRow>
          )}
        </AdminTable>
      </SettingsBlock>
    </Section>
  )
}
