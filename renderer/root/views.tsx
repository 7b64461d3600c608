import { type ComponentType, lazy } from 'react'
import { HomeScreen } from '../home/HomeScreen.tsx'
import { NeedsSpeakersPage } from '../home/NeedsSpeakersPage.tsx'
import { LiveMeetingView } from '../live/LiveMeetingView.tsx'
import type { AppView } from '../store/meeting-store.ts'

const DictationPage = lazy(async () => ({
  default: (await import('../dictation/page/DictationPage.tsx')).DictationPage,
}))

/**
 * The page of each view. The home screen, the live meeting and the page of unnamed speakers are part of the
 * first bundle; every other one is loaded when it is first opened.
 */
export const views: Record<AppView, ComponentType> = {
  home: HomeScreen,
  meeting: LiveMeetingView,
  'needs-speakers': NeedsSpeakersPage,
  review: lazy(async () => ({ default: (await import('../review/MeetingReview.tsx')).MeetingReview })),
  settings: lazy(async () => ({ default: (await import('../settings/SettingsPage.tsx')).SettingsPage })),
  vault: lazy(async () => ({ default: (await import('../ask/VaultHome.tsx')).VaultHome })),
  'vault-browser': lazy(async () => ({
    default: (await import('../company/directory/ContactsPage.tsx')).ContactsPage,
  })),
  person: lazy(async () => ({ default: (await import('../contacts/ContactViews.tsx')).SelectedPerson })),
  notes: lazy(async () => ({ default: (await import('../notes/NotesView.tsx')).NotesView })),
  dictation: DictationPage,
  'dictation-history': DictationPage,
  projects: lazy(async () => ({
    default: (await import('../memory/projects/ProjectsView.tsx')).ProjectsView,
  })),
  project: lazy(async () => ({
    default: (await import('../memory/projects/ProjectPage.tsx')).SelectedProject,
  })),
  company: lazy(async () => ({
    default: (await import('../company/workspace/CompanyView.tsx')).CompanyView,
  })),
  'company-meeting': lazy(async () => ({
    default: (await import('../company/viewer/CompanyMeetingViewer.tsx')).CompanyMeetingViewer,
  })),
  'company-agentic': lazy(async () => ({
    default: (await import('../company/agentic/CompanyAgenticSearch.tsx')).CompanyAgenticSearch,
  })),
  'company-admin': lazy(async () => ({
    default: (await import('../company/admin/CompanyAdminHome.tsx')).CompanyAdminHome,
  })),
  'company-employees': lazy(async () => ({
    default: (await import('../company/directory/CompanyEmployees.tsx')).CompanyEmployees,
  })),
  'company-person': lazy(async () => ({
    default: (await import('../company/directory/CompanyPersonPage.tsx')).CompanyPersonPage,
  })),
  'company-contact': lazy(async () => ({
    default: (await import('../company/directory/CompanyContactPage.tsx')).CompanyContactPage,
  })),
  'company-account': lazy(async () => ({
    default: (await import('../company/directory/CompanyAccountPage.tsx')).CompanyAccountPage,
  })),
}
