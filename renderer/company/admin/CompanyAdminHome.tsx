/*
 * Shows the admin console to members who may oversee the company, and a refusal note to everybody
 * else. Inside, one state value names the open tab and decides the panel, the page that the
 * browser button opens and whether the refresh button is there. The overview data is requested
 * above the tabs, because the header needs it for its subtitle and its refresh button as well as
 * the overview panel. Overseeing and administering are separate rights, so a member with only the
 * first gets a reduced console.
 */
import { ExternalLink, RefreshCw } from 'lucide-react'
import { useState } from 'react'
import type { MemberMe } from '../../../common/company/identity.ts'
import { Button } from '../../kit/Button.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import { Tabs } from '../../kit/Tabs.tsx'
import { TourReplayButton } from '../../tours/TourReplayButton.tsx'
import { askCompany } from '../company-api.ts'
import { useCompanyMember } from '../company-store.ts'
import { Note, PageHeader } from '../controls/Blocks.tsx'
import frame from '../controls/frame.module.css'
import { useCompanyTexts } from '../controls/texts.ts'
import { AdminAccessTab } from './AdminAccessTab.tsx'
import { AdminAuditTab } from './AdminAuditTab.tsx'
import { AdminTeamsTab } from './AdminTeamsTab.tsx'
import { AdminMembersTab } from './members/AdminMembersTab.tsx'
import { OverviewTab } from './overview/OverviewTab.tsx'
import { useOverview } from './overview/use-overview.ts'
import { AdminSettingsTab } from './settings/AdminSettingsTab.tsx'

/**
 * The order here is the order of the tabs on screen. ConsoleTab is derived from the list, so a new
 * entry also needs its label text and its own panel in Console.
 */
const consoleTabs = ['overview', 'members', 'teams', 'access', 'audit', 'settings'] as const
type ConsoleTab = (typeof consoleTabs)[number]

/**
 * Tab names double as page names for openConsolePage, except that settings is asked for as
 * security.
 */
const consolePageOfTab = (tab: ConsoleTab) => (tab === 'settings' ? 'security' : tab)

export function CompanyAdminHome() {
  const { t } = useCompanyTexts()
  const me = useCompanyMember()
  // The same note appears while no member is known, as the optional chain then yields undefined.
  if (me?.can.oversee) return <Console me={me} />
  return (
    <div className={frame.page}>
      <Note>{t('company.errors.forbidden')}</Note>
    </div>
  )
}

function Console({ me }: { me: MemberMe }) {
  const { t, org } = useCompanyTexts()
  const [tab, setTab] = useState<ConsoleTab>('overview')
  const slots = useOverview()
  const directory = slots.overview.data?.directory
  // Until the overview has loaded, and also when the directory counts zero people, the subtitle
  // falls back to the plain one that only names the company.
  const subtitle = directory?.people
    ? t('company.admin.directory', { ...directory, org, on: directory.onTavrine })
    : t('company.admin.subtitle', { org })
  // Only admins get the settings tab; other overseers see the remaining five.
  const tabs = consoleTabs
    .filter(value => value !== 'settings' || me.can.admin)
    .map(value => ({ value, label: t(`company.manage.tabs.${value}`), elementName: `admin-tab-${value}` }))
  // The read-only note is for overseers without admin rights, and is left off the overview and
  // audit tabs.
  return (
    <div className={frame.page}>
      <PageHeader title={t('company.admin.title')} subtitle={subtitle}>
        <TourReplayButton />
        <Button
          variant="ghost"
          size="sm"
          onClick={() => void askCompany(company => company.openConsolePage(consolePageOfTab(tab)))}
        >
          <ExternalLink size={15} strokeWidth={1.75} aria-hidden />
          {t('company.manage.openInBrowser')}
        </Button>
        {tab === 'overview' && (
          <IconButton icon={RefreshCw} label={t('company.admin.refresh')} onClick={slots.refresh} />
        )}
      </PageHeader>
      <Tabs
        label={t('company.admin.title')}
        tabs={tabs}
        value={tab}
        onChange={setTab}
        panelClassName={frame.tabPanel}
      >
        {!me.can.admin && tab !== 'overview' && tab !== 'audit' && (
          <Note>{t('company.manage.readOnly')}</Note>
        )}
        {tab === 'overview' && <OverviewTab slots={slots} />}
        {tab === 'members' && <AdminMembersTab me={me} />}
        {tab === 'teams' && <AdminTeamsTab canAdmin={me.can.admin} />}
        {tab === 'access' && <AdminAccessTab canAdmin={me.can.admin} />}
        {tab === 'audit' && <AdminAuditTab />}
        {tab === 'settings' && <AdminSettingsTab me={me} />}
      </Tabs>
    </div>
  )
}
