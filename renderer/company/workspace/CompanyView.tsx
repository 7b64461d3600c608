/*
 * Frames the company workspace: it has the store load the member, and once that member belongs to
 * an enterprise it shows the chat, meetings, access and notices tabs. The current tab lives in the
 * company store and the chat turns in a store of their own, while the access query is held here
 * and handed down to the panes that need it.
 */
import { useEffect } from 'react'
import type { MemberMe } from '../../../common/company/identity.ts'
import { Button } from '../../kit/Button.tsx'
import { Tag } from '../../kit/Chip.tsx'
import { Tabs } from '../../kit/Tabs.tsx'
import { TourReplayButton } from '../../tours/TourReplayButton.tsx'
import { CompanyChatPane } from '../chat/CompanyChatPane.tsx'
import { useCompanyChat } from '../chat-store.ts'
import { companyTabs, useCompanyStore } from '../company-store.ts'
import { Note, PageHeader } from '../controls/Blocks.tsx'
import frame from '../controls/frame.module.css'
import { useCompanyQuery } from '../controls/requests.ts'
import { useCompanyTexts } from '../controls/texts.ts'
import { CompanyMeetingsBrowser } from './CompanyMeetingsBrowser.tsx'
import { CompanyNotices } from './CompanyNotices.tsx'
import { MyAccessCard } from './MyAccessCard.tsx'

export function CompanyView() {
  const { t } = useCompanyTexts()
  const me = useCompanyStore(store => store.me)
  // Reloads the member on each mount, even if the store already holds one. The void matters: an
  // effect may return nothing but a cleanup function, and loadMe's result is not one.
  useEffect(() => void useCompanyStore.getState().loadMe(true), [])
  // A member already in the store is shown at once while the reload runs. One without an
  // enterprise gets the error note, and no member at all the loading note.
  if (me?.enterprise) return <Workspace me={me} />
  return (
    <div className={frame.page}>
      <Note>{t(me ? 'company.errors.not_enterprise' : 'common.loading')}</Note>
    </div>
  )
}

function Workspace({ me }: { me: MemberMe }) {
  const { t, org } = useCompanyTexts()
  const { tab, setTab, notices } = useCompanyStore()
  const { turns, clear } = useCompanyChat()
  // Asked for here and not in a pane, because chat and access both use the result and it must
  // outlast a switch between them.
  const access = useCompanyQuery(['myAccess'], company => company.myAccess())
  // Reads what the store holds; CompanyNotices starts its load when its tab is mounted.
  const unread = notices?.unread ?? 0
  const tabs = companyTabs.map(value => ({
    value,
    elementName: `company-tab-${value}`,
    label: (
      <>
        {t(`company.tabs.${value}`)}
        {value === 'notices' && unread > 0 && (
          <Tag tone="accent" role="img" aria-label={t('company.notices.unread', { n: unread })}>
            {unread}
          </Tag>
        )}
      </>
    ),
  }))
  return (
    <div className={tab === 'chat' ? frame.fullPage : frame.page}>
      <PageHeader title={org}>
        <TourReplayButton />
        {tab === 'chat' && turns.length > 0 && (
          <Button variant="secondary" size="sm" onClick={clear}>
            {t('company.chat.newChat')}
          </Button>
        )}
      </PageHeader>
      <Tabs
        label={org}
        tabs={tabs}
        value={tab}
        onChange={setTab}
        className={frame.fill}
        panelClassName={frame.tabPanel}
      >
        {tab === 'chat' && <CompanyChatPane readable={access.data?.readableMeetings} />}
        {tab === 'meetings' && <CompanyMeetingsBrowser />}
        {tab === 'access' && <MyAccessCard me={me} access={access.data} error={access.error} />}
        {tab === 'notices' && <CompanyNotices me={me} />}
      </Tabs>
    </div>
  )
}
