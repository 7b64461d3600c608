import { onAccountChange } from '../../bridge/account.ts'
import type { ContactSort } from '../model/contact-rows.ts'
import type { KindFilter } from './contact-search.ts'

export interface BrowserState {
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
export function returnToContacts(): void {
  isReturning = true
}

export function initialBrowserState(): BrowserState {
  return isReturning ? left : FRESH
}

export function keepBrowserState(state: BrowserState): void {
  left = state
  isReturning = false
}
