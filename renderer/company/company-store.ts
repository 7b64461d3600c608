/*
 * Keeps what is known of the user's company membership, its notices, and the way through the
 * company pages: the open meeting, the open subject and the places to go back to. loadMe fills
 * `me` and, the first time a company API is there, registers the listeners through which later
 * changes arrive. A change of member, role or account empties the session part, while the scope
 * and tab choices written to page storage stay. The current view itself lives in the meeting
 * store, so opening or closing something sets the fields here first and then switches the view
 * there.
 */
import { create } from 'zustand'
import type { CompanyMe, CompanyNoticeList, MemberMe } from '../../common/company/identity.ts'
import type { CompanySubjectRef, SubjectKind } from '../../common/company/ids.ts'
import { useEncryptionStore } from '../accounts/encryption-store.ts'
import { accountGuard, onAccountChange } from '../bridge/account.ts'
import { readStoredChoice, writeStored } from '../kit/page-storage.ts'
import { type AppView, useMeetingStore } from '../store/meeting-store.ts'
import { clearChats } from './chat-store.ts'
import { askCompany, companyApi } from './company-api.ts'
import { reloadCompany } from './controls/requests.ts'

export const companyTabs = ['chat', 'meetings', 'access', 'notices'] as const
export const meetingsScopes = ['mine', 'company'] as const
export const employeesTabs = ['directory', 'org'] as const
export const contactsTabs = ['mine', 'contacts', 'companies'] as const
export type CompanyTab = (typeof companyTabs)[number]

const subjectViews: Record<SubjectKind, AppView> = {
  person: 'company-person',
  contact: 'company-contact',
  account: 'company-account',
}
/** These show the open meeting or subject, and would say "not found" without one. */
const detailViews: readonly AppView[] = ['company-meeting', ...Object.values(subjectViews)]
/**
 * Whoever turns out to have no company is sent home from these.
 */
const companyOnlyViews: readonly AppView[] = [
  'company',
  'company-agentic',
  'company-admin',
  'company-employees',
  ...detailViews,
]
/**
 * Opening 21 subjects in a row drops the oldest place, so the 21st step back lands on the
 * employees page.
 */
const MAX_SUBJECTS_BACK = 20

/** What a subject page must put back on its way out: it may have opened other subjects and meetings. */
type Place = Pick<CompanyStore, 'subject' | 'openMeetingId' | 'openLine' | 'openSummary' | 'returnView'>

/** Emptied when the main process tells of another membership or role. */
interface Session {
  tab: CompanyTab
  notices: CompanyNoticeList | null
  noticesError: string | null
  openMeetingId: string | null
  openLine: number | null
  subject: CompanySubjectRef | null
  /**
   * Newest last. An entry is the view that was left together with what it showed.
   */
  subjectStack: Array<{ view: AppView } & Place>
}

/**
 * Spread into the store at each reset, so the one subjectStack array is shared: replace it, never
 * push to it.
 */
const emptySession: Session = {
  tab: 'chat',
  notices: null,
  noticesError: null,
  openMeetingId: null,
  openLine: null,
  subject: null,
  subjectStack: [],
}

interface CompanyStore extends Session {
  /** Null until it is known. */
  me: CompanyMe | null
  openSummary: boolean
  /** Where the open company meeting was opened from. */
  returnView: AppView
  meetingsScope: (typeof meetingsScopes)[number]
  employeesTab: (typeof employeesTabs)[number]
  contactsTab: (typeof contactsTabs)[number]

  loadMe: (force?: boolean) => Promise<void>
  setTab: (tab: CompanyTab) => void
  setMeetingsScope: (scope: CompanyStore['meetingsScope']) => void
  setEmployeesTab: (tab: CompanyStore['employeesTab']) => void
  setContactsTab: (tab: CompanyStore['contactsTab']) => void
  loadNotices: () => Promise<void>
  markNoticesRead: () => Promise<void>
  openMeeting: (meetingId: string, line?: number | null, summary?: boolean, returnTo?: AppView) => void
  closeMeeting: () => void
  openSubject: (kind: SubjectKind, id: string) => void
  backFromSubject: () => void
}

/**
 * `me` may be known and still have no enterprise, which counts as not being a member.
 */
const memberOf = (me: CompanyMe | null): MemberMe | null => (me?.enterprise ? me : null)
const currentView = () => useMeetingStore.getState().currentView
const show = (view: AppView) => useMeetingStore.getState().setCurrentView(view)
export const useCompanyStore = create<CompanyStore>()((set, get) => {
  const memberId = () => memberOf(get().me)?.userId

  const onMeChanged = (me: CompanyMe) => {
    const before = memberOf(get().me)
    // Comes before the early return, so queries are read again even when member and role are the
    // same.
    reloadCompany()
    // a colleague may change a setting of the company at any moment
    if (me.enterprise && me.userId === before?.userId && me.role === before.role) return set({ me })
    clearChats()
    // Must come before loadNotices, which reads the member from the store and gives up when there
    // is none.
    set({ ...emptySession, me })
    void get().loadNotices()
    // A member with a new role may stay on the general pages, but the detail views have just lost
    // their meeting or subject.
    if (!me.enterprise && companyOnlyViews.includes(currentView())) show('home')
    else if (detailViews.includes(currentView())) show('company')
  }

  // loadMe may run many times; this keeps it from registering the listeners twice.
  let listening = false
  const remember =
    <Name extends 'meetingsScope' | 'employeesTab' | 'contactsTab'>(name: Name) =>
    (value: CompanyStore[Name]) => {
      // The key must match the one that readStoredChoice uses below, or the choice is lost at the
      // next start.
      writeStored(`tavrine.${name}`, value)
      set({ [name]: value })
    }

  return {
    ...emptySession,
    me: null,
    openSummary: false,
    returnView: 'company',
    meetingsScope: readStoredChoice('tavrine.meetingsScope', meetingsScopes, 'mine'),
    employeesTab: readStoredChoice('tavrine.employeesTab', employeesTabs, 'directory'),
    contactsTab: readStoredChoice('tavrine.contactsTab', contactsTabs, 'mine'),

    loadMe: async (force = false) => {
      // Taken before the request, so that an answer for an account that has since been left is
      // dropped.
      const isSameAccount = accountGuard()
      const company = companyApi()
      if (company && !listening) {
        listening = true
        company.onMeChanged(onMeChanged)
        company.onVisibilityChanged(meetingId => reloadCompany('visibility', meetingId))
      }
      // Without an API this is undefined, after a failure null; both leave the known `me` as it
      // is.
      const me = await company?.me(force).catch(() => null)
      if (me && isSameAccount()) set({ me })
    },
    setTab: tab => set({ tab }),
    setMeetingsScope: remember('meetingsScope'),
    setEmployeesTab: remember('employeesTab'),
    setContactsTab: remember('contactsTab'),

    loadNotices: async () => {
      const askedFor = memberId()
      if (askedFor === undefined) return
      const answer = await askCompany(company => company.notifications())
      // The membership may have changed during the request, and these notices would then belong to
      // the former one.
      if (askedFor !== memberId()) return
      // A failure leaves the notices that are already shown and only adds the error.
      set(answer.ok ? { notices: answer.data, noticesError: null } : { noticesError: answer.error })
    },
    markNoticesRead: async () => {
      const { notices, loadNotices } = get()
      if (!notices?.unread) return
      // Collected before the notices are marked below, since afterwards none would count as
      // unread.
      const ids = notices.notifications.filter(notice => !notice.read_at).map(notice => notice.id)
      const now = new Date().toISOString()
      const notifications = notices.notifications.map(notice => ({
        ...notice,
        read_at: notice.read_at || now,
      }))
      // Shown as read at once, without waiting for the answer; when the change is refused, loading
      // the notices again puts back the real state.
      set({ notices: { unread: 0, notifications } })
      if (!(await askCompany(company => company.markNotificationsRead(ids))).ok) await loadNotices()
    },

    openMeeting: (openMeetingId, openLine = null, openSummary = false, returnTo) => {
      // From one meeting to another the first origin is kept. Home, meeting A, meeting B: closing
      // B leads home, not back to A.
      const from = currentView() === 'company-meeting' ? get().returnView : currentView()
      set({ openMeetingId, openLine, openSummary, returnView: returnTo ?? from })
      show('company-meeting')
    },
    closeMeeting: () => {
      const { returnView } = get()
      set({ openMeetingId: null, openLine: null, openSummary: false })
      // A caller may have passed the meeting view itself as returnTo; closing would then stay on a
      // view with no meeting.
      show(returnView === 'company-meeting' ? 'company' : returnView)
    },
    openSubject: (kind, id) => {
      const { subjectStack, subject, openMeetingId, openLine, openSummary, returnView } = get()
      // Taken before the subject is replaced, so it still describes the page being left.
      const here = { view: currentView(), subject, openMeetingId, openLine, openSummary, returnView }
      set({
        subject: { kind, id },
        subjectStack: [...subjectStack, here].slice(-MAX_SUBJECTS_BACK),
      })
      show(subjectViews[kind])
    },
    backFromSubject: () => {
      const { subjectStack } = get()
      // With an empty stack only the subject is cleared and the employees page is shown; the
      // meeting fields keep their values.
      const { view, ...place } = subjectStack.at(-1) ?? { view: 'company-employees', subject: null }
      set({ ...place, subjectStack: subjectStack.slice(0, -1) })
      show(view)
    },
  }
})

// whether colleagues can open a meeting depends on it
useEncryptionStore.subscribe(({ status }, before) => {
  // Both modes must be known, so the first status to arrive isn't taken for a change.
  const [mode, modeBefore] = [status?.mode, before.status?.mode]
  if (mode && modeBefore && mode !== modeBefore) void useCompanyStore.getState().loadMe(true)
})

// Unlike a change of role, this forgets `me` too, until loadMe is called for the new account.
onAccountChange(() => {
  clearChats()
  useCompanyStore.setState({ ...emptySession, me: null })
  if (companyOnlyViews.includes(currentView())) show('home')
})

/** Null for anyone who isn't a member of a company. */
export function useCompanyMember(): MemberMe | null {
  return useCompanyStore(store => memberOf(store.me))
}
