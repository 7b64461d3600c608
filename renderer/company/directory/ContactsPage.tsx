import { lazy } from 'react'
import { ContactsView } from '../../contacts/ContactViews.tsx'
import { useCompanyMember } from '../company-store.ts'

const Hub = lazy(async () => ({ default: (await import('./CompanyContactsHub.tsx')).CompanyContactsHub }))

/** Everybody has their own contacts; a company member has the company's beside them. */
export function ContactsPage() {
  return useCompanyMember() ? <Hub personal={<ContactsView />} /> : <ContactsView />
}
