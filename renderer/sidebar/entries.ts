/*
 * Turns a snapshot of the app's state into the ordered list of sidebar entries, deciding for each
 * whether it is there and whether it is active. Entries that depend on a flag come out as false
 * when it is off, and the final filter drops them. The rest is computed from the argument alone,
 * so the same state gives the same list.
 */
import type { AppView } from '../store/meeting-store.ts'
import type { TextKey } from '../texts/dictionary.ts'

export type EntryId =
  | 'admin-home'
  | 'meetings'
  | 'chat'
  | 'company'
  | 'employees'
  | 'vault'
  | 'notes'
  | 'dictation'
  | 'projects'
  | 'research'
  | 'import-meeting'
  | 'add-shared'

interface SidebarEntry {
  id: EntryId
  label: TextKey
  /** Tours and tests find the entry by this name. */
  elementName: string
  active: boolean
}

export interface SidebarState {
  view: AppView
  /** Where an open company meeting was opened from. */
  companyReturnView: AppView
  isCompanyMember: boolean
  isOverseer: boolean
  hasDictation: boolean
  /**
   * Makes research active whatever the view is, so two entries can be active at once: with view
   * 'home' and the drawer open, both meetings and research are.
   */
  researchDrawerOpen: boolean
}

/** The navigation as this user sees it: an entry whose feature isn't there is absent, never greyed out. */
export function sidebarEntries(state: SidebarState): SidebarEntry[] {
  const { view, isCompanyMember } = state
  // View names and entry ids don't always agree: the view 'vault' activates chat, while the entry
  // vault answers to 'vault-browser'.
  const at = (...views: AppView[]) => views.includes(view)
  const companyMeetingFrom = (from: AppView) => view === 'company-meeting' && state.companyReturnView === from
  // The id gives the default element name, so chat becomes 'sidebar-chat'; add-shared passes its
  // own.
  const entry = (
    id: EntryId,
    label: TextKey,
    active: boolean,
    elementName = `sidebar-${id}`,
  ): SidebarEntry => ({
    id,
    label,
    elementName,
    active,
  })
  return [
    state.isOverseer &&
      entry('admin-home', 'company.admin.nav', at('company-admin') || companyMeetingFrom('company-admin')),
    entry('meetings', 'nav.meetings', at('home', 'review') || companyMeetingFrom('home')),
    entry('chat', 'nav.chat', at('vault')),
    isCompanyMember && entry('company', 'company.nav', at('company') || companyMeetingFrom('company')),
    isCompanyMember && entry('employees', 'company.employees.nav', at('company-employees', 'company-person')),
    entry('vault', 'nav.contacts', at('vault-browser', 'person', 'company-contact', 'company-account')),
    entry('notes', 'notesFeature.title', at('notes')),
    state.hasDictation && entry('dictation', 'dictation.title', at('dictation', 'dictation-history')),
    entry('projects', 'memory.nav.projects', at('projects', 'project')),
    entry(
      'research',
      'memory.nav.research',
      state.researchDrawerOpen || at('company-agentic') || companyMeetingFrom('company-agentic'),
    ),
    entry('import-meeting', 'sidebar.importMeeting', false),
    entry('add-shared', 'sidebar.addShared', false, 'add-shared-open'),
  ].filter(each => each !== false)
}
