import { onAccountChange } from '../../bridge/account.ts'
import { type AppView, useMeetingStore } from '../../store/meeting-store.ts'
import type { ContactSort } from '../model/contact-rows.ts'
import type { KindFilter } from './contact-search.ts'

interface BrowserState {
  search: string
  kind: KindFilter
  sort: ContactSort
  view: 'list' | 'graph'
  scrollTop: number
}

const FRESH: BrowserState = { search: '', kind: 'all', sort: 'lastMet', view: 'list', scrollTop: 0 }

let left = FRESH
let isReturning = false
onAccountChange(() => {
  left = FRESH
})

/** Whoever comes back from a contact finds the page as it was; whoever opens it anew finds it fresh. */
export function goBackTo(view: AppView): void {
  isReturning = view === 'vault-browser'
  useMeetingStore.getState().setCurrentView(view)
}

export function initialBrowserState(): BrowserState {
  return isReturning ? left : FRESH
}

export function keepBrowserState(state: BrowserState): void {
  left = state
  isReturning = false
}
