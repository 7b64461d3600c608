/*
 * Shows the deals side of the overview: top accounts, deals at risk, and a board of deals grouped
 * by stage. The data comes from two slots, where the overview feeds both short lists and the deals
 * feed the board, so each part can load or fail without the other. If all three lists have arrived
 * empty, one waiting note replaces the panels. Account rows open the account and board cards open
 * a meeting, both through the company store.
 */
import type { AdminOverview } from '../../../../common/company/administration.ts'
import {
  type CompanyDeal,
  groupDealsByStage,
  latestMeetingOf,
  withAltName,
} from '../../../../common/company/deals.ts'
import { Tag } from '../../../kit/Chip.tsx'
import layout from '../../../kit/layout.module.css'
import { formatShortDate } from '../../../texts/short-date.ts'
import { useCompanyStore } from '../../company-store.ts'
import { Facts, ListRow, Note, Section } from '../../controls/Blocks.tsx'
import { AccountStatusChip } from '../../controls/Marks.tsx'
import { dotted, textIfKnown, useCompanyTexts } from '../../controls/texts.ts'
import styles from '../admin.module.css'
import { FirstRows, SlotView } from './SlotView.tsx'
import type { OverviewSlots } from './use-overview.ts'

/**
 * Limits the two short lists only; the board is given all deals.
 */
const SHOWN_ROWS = 6

/**
 * An empty account id gives undefined instead of a handler, so the row has nothing to open. The
 * store is read at the click, which spares the component a subscription.
 */
const opening = (accountId: string) =>
  accountId ? () => useCompanyStore.getState().openSubject('account', accountId) : undefined

export function DealPanels({ slots: { overview, deals } }: { slots: OverviewSlots }) {
  const { t } = useCompanyTexts()
  // A list that has not arrived has an undefined length, which is not 0. With empty deals but no
  // overview yet the result is therefore false, and the panels stay so that each slot can show its
  // own state.
  const hasNothing = [deals.data, overview.data?.topAccounts, overview.data?.atRiskDeals].every(
    list => list?.length === 0,
  )
  if (hasNothing)
    return (
      <Section title={t('company.admin.dealsTitle')}>
        <Note>{t('company.admin.dealsWaiting')}</Note>
      </Section>
    )
  // A stage without deals keeps its column, with a count of 0 and a line saying there are none.
  // Cards are keyed by their position in the stage, so any state added to BoardCard would stay
  // with the position and not follow the deal.
  return (
    <>
      <div className={layout.columns}>
        <Section title={t('company.admin.topAccounts')}>
          <SlotView slot={overview}>
            {({ topAccounts }) => (
              <FirstRows rows={topAccounts} limit={SHOWN_ROWS} empty={t('company.admin.noDeals')}>
                {account => <TopAccount account={account} />}
              </FirstRows>
            )}
          </SlotView>
        </Section>
        <Section title={t('company.admin.atRisk')}>
          <SlotView slot={overview}>
            {({ atRiskDeals }) => (
              <FirstRows rows={atRiskDeals} limit={SHOWN_ROWS} empty={t('company.admin.noRisk')}>
                {deal => <DealAtRisk deal={deal} />}
              </FirstRows>
            )}
          </SlotView>
        </Section>
      </div>
      <Section title={t('company.admin.board')}>
        <SlotView slot={deals}>
          {all => (
            <div className={styles.board}>
              {groupDealsByStage(all).map(({ stage, deals }) => (
                <div key={stage} className={layout.lines}>
                  <p className={layout.strong}>
                    {t(`company.admin.stages.${stage}`)} <span className={layout.small}>{deals.length}</span>
                  </p>
                  {deals.length === 0 && <Facts>{t('company.admin.none')}</Facts>}
                  {deals.map((deal, index) => (
                    <BoardCard key={index} deal={deal} />
                  ))}
                </div>
              ))}
            </div>
          )}
        </SlotView>
      </Section>
    </>
  )
}

function TopAccount({ account }: { account: AdminOverview['topAccounts'][number] }) {
  const { t, pick, lastMeeting } = useCompanyTexts()
  // Picked from the Japanese and English names. If the result is empty, the owner part below is
  // falsy and its text is not built.
  const owner = pick(account.ownerNameJa, account.ownerNameEn)
  return (
    <ListRow
      title={
        <>
          {pick(account.nameJa, account.nameEn)}
          <AccountStatusChip status={account.status} />
        </>
      }
      onOpen={opening(account.accountId)}
    >
      <Facts>
        {dotted(
          t('company.admin.meetings30', { n: account.meetings30d, total: account.meetingsTotal }),
          owner && t('company.admin.owner', { name: owner }),
          lastMeeting(account.lastMeetingAt),
        )}
      </Facts>
    </ListRow>
  )
}

function DealAtRisk({ deal }: { deal: AdminOverview['atRiskDeals'][number] }) {
  const { t } = useCompanyTexts()
  // Confidence is compared with null because 0 is a real value and must still be shown. A reason
  // without a known text appears as its raw code, so new codes need no change here to be visible.
  // The next step is withheld for a redacted deal.
  return (
    <ListRow title={withAltName(deal.accountName, deal.accountNameAlt)} onOpen={opening(deal.accountId)}>
      <span className={layout.wrap}>
        {deal.stage && <Tag>{t(`company.admin.stages.${deal.stage}`)}</Tag>}
        <Facts>{deal.confidence !== null && t('company.admin.confidence', { n: deal.confidence })}</Facts>
        {deal.reasons.map(reason => (
          <Tag key={reason} tone="warn">
            {textIfKnown(t, `company.admin.reasons.${reason}`) ?? reason}
          </Tag>
        ))}
      </span>
      <Facts>{!deal.redacted && deal.nextStep && t('company.admin.next', { text: deal.nextStep })}</Facts>
    </ListRow>
  )
}

function BoardCard({ deal }: { deal: CompanyDeal }) {
  const { t, lang } = useCompanyTexts()
  // A deal may have no meeting to open. The card is still drawn as a button then, but a click does
  // nothing.
  const meetingId = latestMeetingOf(deal)
  // For a redacted deal the last line says so in place of the next step, and the tooltip changes
  // with it. The account name, owner, confidence and date do not depend on that flag.
  return (
    <button
      type="button"
      className={styles.deal}
      title={t(deal.redacted ? 'company.admin.redacted' : 'company.admin.openMeeting')}
      onClick={() =>
        meetingId && useCompanyStore.getState().openMeeting(meetingId, null, false, 'company-admin')
      }
    >
      <span className={layout.strong}>{deal.account_name}</span>
      <Facts>{deal.owner_name && t('company.admin.owner', { name: deal.owner_name })}</Facts>
      <Facts>
        {dotted(
          deal.confidence !== null && t('company.admin.confidence', { n: deal.confidence }),
          formatShortDate(deal.last_meeting_at, lang),
        )}
      </Facts>
      <Facts>
        {deal.redacted
          ? t('company.admin.redacted')
          : deal.next_step && t('company.admin.next', { text: deal.next_step })}
      </Facts>
    </button>
  )
}
