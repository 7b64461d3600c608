/*
 * Maps each view name to the component that the frame draws for it. Three pages are imported
 * directly and can be drawn at once; the others go through a helper that wraps a dynamic import in
 * React's lazy, which wants a default export, so the helper hands it the named one. The name is
 * type-checked against the module. While such a page loads it suspends, and the frame's Suspense
 * boundary shows the loading state. React keeps the loaded module, so opening the page again
 * doesn't import it anew.
 */
import { type ComponentType, lazy } from 'react'
import { HomeScreen } from '../home/HomeScreen.tsx'
import { NeedsSpeakersPage } from '../home/NeedsSpeakersPage.tsx'
import { LiveMeetingView } from '../live/LiveMeetingView.tsx'
import type { AppView } from '../store/meeting-store.ts'

/** Loads a page when it is first opened. */
const page = <Name extends string>(load: () => Promise<Record<Name, ComponentType>>, name: Name) =>
  lazy(async () => ({ default: (await load())[name] }))

/**
 * Made once and used for two views. As both names lead to the same component, switching between
 * them keeps the page mounted with its state; two separate lazy wrappers would count as different
 * components and start afresh.
 */
const DictationPage = page(() => import('../dictation/page/DictationPage.tsx'), 'DictationPage')

/**
 * The page of each view. The home screen, the live meeting and the page of unnamed speakers are part of the
 * first bundle; every other one is loaded when it is first opened.
 */
export const views: Record<AppView, ComponentType> = {
  home: HomeScreen,
  meeting: LiveMeetingView,
  'needs-speakers': NeedsSpeakersPage,
  review: page(() => import('../review/MeetingReview.tsx'), 'MeetingReview'),
  settings: page(() => import('../settings/SettingsPage.tsx'), 'SettingsPage'),
  vault: page(() => import('../ask/VaultHome.tsx'), 'VaultHome'),
  'vault-browser': page(() => import('../company/directory/ContactsPage.tsx'), 'ContactsPage'),
  person: page(() => import('../contacts/ContactViews.tsx'), 'SelectedPerson'),
  notes: page(() => import('../notes/NotesView.tsx'), 'NotesView'),
  dictation: DictationPage,
  'dictation-history': DictationPage,
  projects: page(() => import('../memory/projects/ProjectsView.tsx'), 'ProjectsView'),
  project: page(() => import('../memory/projects/ProjectPage.tsx'), 'SelectedProject'),
  company: page(() => import('../company/workspace/CompanyView.tsx'), 'CompanyView'),
  'company-meeting': page(() => import('../company/viewer/CompanyMeetingViewer.tsx'), 'CompanyMeetingViewer'),
  'company-agentic': page(
    () => import('../company/agentic/CompanyAgenticSearch.tsx'),
    'CompanyAgenticSearch',
  ),
  'company-admin': page(() => import('../company/admin/CompanyAdminHome.tsx'), 'CompanyAdminHome'),
  'company-employees': page(() => import('../company/directory/CompanyEmployees.tsx'), 'CompanyEmployees'),
  'company-person': page(() => import('../company/directory/CompanyPersonPage.tsx'), 'CompanyPersonPage'),
  'company-contact': page(() => import('../company/directory/CompanyContactPage.tsx'), 'CompanyContactPage'),
  'company-account': page(() => import('../company/directory/CompanyAccountPage.tsx'), 'CompanyAccountPage'),
}
