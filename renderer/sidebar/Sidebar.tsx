/*
 * Renders the main navigation: the brand and settings buttons, a row for each entry from
 * sidebarEntries, a reminder about meetings that wait for names, and the support dialog. Which
 * entries exist and which one is active is decided by sidebarEntries from the state collected
 * here; this component adds icon, badge and action by the entry's id. Most clicks only set
 * currentView in the meeting store. While mounted, the sidebar also keeps the company data fresh,
 * which in turn changes membership, entries and the unread badge.
 */
import {
  ArrowRight,
  BookUser,
  Building2,
  CalendarDays,
  CircleQuestionMark,
  FileUp,
  Folders,
  IdCard,
  LayoutDashboard,
  Link,
  type LucideIcon,
  MessageCircle,
  Mic,
  NotebookPen,
  Plus,
  Settings,
  Telescope,
} from 'lucide-react'
import { useEffect, useState } from 'react'
import { useAccountEmail } from '../accounts/account-email.ts'
import { hasAgenticSearch } from '../company/company-api.ts'
import { useCompanyStore } from '../company/company-store.ts'
import { useDictationState } from '../dictation/dictation-state.ts'
import { requestMeetingImport } from '../home/import-request.ts'
import { Button } from '../kit/Button.tsx'
import { useWindowEvent } from '../kit/behaviour/window-event.ts'
import { classNames } from '../kit/class-names.ts'
import { IconButton } from '../kit/IconButton.tsx'
import layout from '../kit/layout.module.css'
import { useMemoryStore } from '../memory/memory-store.ts'
import { useResearchTasks } from '../memory/research-tasks.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { AddSharedMeeting } from '../support/AddSharedMeeting.tsx'
import { SupportDialog } from '../support/SupportDialog.tsx'
import { useTranslate } from '../texts/language.tsx'
import { type EntryId, sidebarEntries } from './entries.ts'
import styles from './Sidebar.module.css'

/**
 * How often members' notices are loaded again: once a minute.
 */
const NOTICES_MS = 60_000

/**
 * As a Record over EntryId it has to name every entry, so a new id without an icon doesn't
 * compile.
 */
const icons: Record<EntryId, LucideIcon> = {
  'admin-home': LayoutDashboard,
  meetings: CalendarDays,
  chat: MessageCircle,
  company: Building2,
  employees: IdCard,
  vault: BookUser,
  notes: NotebookPen,
  dictation: Mic,
  projects: Folders,
  research: Telescope,
  'import-meeting': FileUp,
  'add-shared': Link,
}

export function Sidebar() {
  const t = useTranslate()
  const view = useMeetingStore(store => store.currentView)
  // Selecting the length instead of the list means that only a change of the number matters to
  // this selector.
  const waitingForNames = useMeetingStore(store => store.needsSpeakers.length)
  // Only actions are taken here, so they are read without a subscription.
  const { setCurrentView, setSelectedMeetingId, openDictation } = useMeetingStore.getState()
  const company = useCompanyStore()
  const drawerOpen = useMemoryStore(store => store.drawerOpen)
  const openDrawer = useMemoryStore(store => store.openDrawer)
  const { running } = useResearchTasks()
  const { state: dictation } = useDictationState()
  const [supportOpen, setSupportOpen] = useState(false)
  const accountEmail = useAccountEmail()
  // As long as me isn't loaded, the user counts as no member, and nothing for members is
  // requested.
  const isCompanyMember = company.me?.enterprise === true
  useCompanyNews(isCompanyMember)

  // The selected meeting has to be cleared as well, not just the view. The brand button, the new
  // meeting button and the meetings entry all come here.
  const goHome = () => {
    setSelectedMeetingId(null)
    setCurrentView('home')
  }
  // Only members are asked about agentic search; for others the check is skipped and the drawer
  // opens directly. Members get the drawer too when the answer is no.
  const openResearch = async () => {
    if (isCompanyMember && (await hasAgenticSearch())) setCurrentView('company-agentic')
    else openDrawer()
  }
  // Complete for every id, as the type demands. The empty action of add-shared is never called,
  // because AddSharedMeeting hands its row a click handler of its own.
  const actions: Record<EntryId, () => void> = {
    'admin-home': () => setCurrentView('company-admin'),
    meetings: goHome,
    // Entry ids and view names don't match here: chat opens the view 'vault', while the entry
    // vault opens 'vault-browser'. Renaming one side to fit the other would lead to the wrong
    // screen.
    chat: () => setCurrentView('vault'),
    company: () => setCurrentView('company'),
    employees: () => setCurrentView('company-employees'),
    vault: () => setCurrentView('vault-browser'),
    notes: () => setCurrentView('notes'),
    dictation: () => openDictation('home'),
    projects: () => setCurrentView('projects'),
    research: () => void openResearch(),
    'import-meeting': requestMeetingImport,
    'add-shared': () => {},
  }
  // Notices that aren't loaded yet count as none unread.
  const unread = company.notices?.unread ?? 0
  // A count of 0 leaves false in the place of the badge, which React renders as nothing. Using the
  // number itself as the condition would print a 0.
  const badges: Partial<Record<EntryId, React.ReactNode>> = {
    company: unread > 0 && <Badge filled count={unread} label={t('company.notices.unread', { n: unread })} />,
    research: running > 0 && (
      <Badge count={running} label={t('memory.nav.researchRunning', { n: running })} />
    ),
  }
  // A dictation state that hasn't arrived counts as not available, and a missing me as no
  // overseer.
  const entries = sidebarEntries({
    view,
    companyReturnView: company.returnView,
    isCompanyMember,
    isOverseer: company.me?.enterprise === true && company.me.can.oversee,
    hasDictation: dictation?.available === true,
    researchDrawerOpen: drawerOpen,
  })

  return (
    <nav className={styles.sidebar} data-testid="sidebar">
      <header className={`${layout.between} ${styles.header}`}>
        <button
          type="button"
          className={`${layout.fields} ${styles.brand}`}
          title={t('nav.home')}
          aria-label={t('nav.home')}
          onClick={goHome}
        >
          <img src="/icon.svg" alt="" width={18} height={18} />
          Tavrine
        </button>
        <IconButton
          icon={Settings}
          iconSize={16}
          label={t('common.settings')}
          className={classNames(view === 'settings' && styles.active)}
          onClick={() => setCurrentView(view === 'settings' ? 'home' : 'settings')}
        />
      </header>
      <Button variant="secondary" onClick={goHome}>
        <Plus size={16} />
        {t('sidebar.newMeeting')}
      </Button>

      <div className={styles.entries}>
        {entries.map(({ id, label, elementName, active }) => {
          // Takes the click handler as an argument so that AddSharedMeeting can use the same row
          // as its trigger, with its own handler in place of one from actions.
          const item = (onClick: () => void) => (
            <SidebarItem
              key={id}
              icon={icons[id]}
              label={t(label)}
              active={active}
              elementName={elementName}
              badge={badges[id]}
              onClick={onClick}
            />
          )
          return id === 'add-shared' ? <AddSharedMeeting key={id} trigger={item} /> : item(actions[id])
        })}
        {waitingForNames > 0 && (
          <button
            type="button"
            className={styles.needsNames}
            onClick={() => setCurrentView('needs-speakers')}
          >
            {waitingForNames === 1
              ? t('sidebar.needNamesOne')
              : t('sidebar.needNames', { n: waitingForNames })}
            <ArrowRight size={14} aria-hidden />
          </button>
        )}
      </div>

      <SidebarItem
        icon={CircleQuestionMark}
        label={t('support.trigger')}
        onClick={() => setSupportOpen(true)}
      />
      <SupportDialog open={supportOpen} onClose={() => setSupportOpen(false)} accountEmail={accountEmail} />
    </nav>
  )
}

/**
 * The optional fields serve the entries; the support row at the bottom passes none of them.
 */
interface SidebarItemProps {
  icon: LucideIcon
  label: string
  active?: boolean
  elementName?: string
  badge?: React.ReactNode
  onClick: () => void
}

/**
 * The active row is marked twice, by a class for the eye and by aria-current for screen readers.
 * elementName ends up as the test id.
 */
function SidebarItem({ icon: Icon, label, active = false, elementName, badge, onClick }: SidebarItemProps) {
  return (
    <button
      type="button"
      className={classNames(styles.item, active && styles.active)}
      aria-current={active ? 'page' : undefined}
      data-testid={elementName}
      onClick={onClick}
    >
      <Icon size={16} strokeWidth={1.75} aria-hidden />
      <span className={layout.grow}>{label}</span>
      {badge}
    </button>
  )
}

/**
 * The role and the label let a screen reader announce the whole phrase, such as the number of
 * unread notices, instead of a bare number. Filled sets the unread notices apart from running
 * research.
 */
function Badge({ count, label, filled = false }: { count: number; label: string; filled?: boolean }) {
  return (
    <span role="img" aria-label={label} className={classNames(styles.badge, filled && styles.filled)}>
      {count}
    </span>
  )
}

/**
 * Loads the user's company data on mount and again whenever the window gets the focus, member or
 * not, since that is how a new membership is noticed. Notices are polled for members only. The
 * void in the first effect keeps the promise from being returned to React, which expects a cleanup
 * function or nothing.
 */
function useCompanyNews(isMember: boolean): void {
  const { loadMe } = useCompanyStore.getState()
  useEffect(() => void loadMe(), [])
  // an invitation is accepted in the browser, and colleagues change roles there
  useWindowEvent('focus', () => loadMe(true))
  useEffect(() => {
    // The effect runs again when membership changes, so polling begins as soon as loadMe reports a
    // member.
    if (!isMember) return
    const { loadNotices } = useCompanyStore.getState()
    void hasAgenticSearch()
    // The interval fires for the first time after a full minute, so the first load is made here.
    void loadNotices()
    const timer = setInterval(() => void loadNotices(), NOTICES_MS)
    // Runs when membership ends or the sidebar unmounts; without it the old timer would go on
    // beside a new one.
    return () => clearInterval(timer)
  }, [isMember])
}
