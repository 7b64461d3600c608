/*
 * Renders the contacts area as tabs: the personal view handed in by the caller, the company's
 * contacts and its accounts. The open tab is kept in the company store, which lets the empty
 * contacts list send the user to the personal tab. Each company list loads its entries with one
 * query and holds its dropdown filters in local state. Search text, sorting and the list of rows
 * are left to DirectoryList, which calls matches for each entry and the child function for a row.
 */
import { Building2 } from 'lucide-react'
import { type ReactNode, useMemo, useState } from 'react'
import { accountStatuses, contactRoleEdgeKinds } from '../../../common/company/directory.ts'
import {
  matchesAccount,
  matchesContact,
  pickLocalizedName,
} from '../../../common/company/directory-search.ts'
import { Button } from '../../kit/Button.tsx'
import { EmptyState } from '../../kit/QueryState.tsx'
import { Tabs } from '../../kit/Tabs.tsx'
import { contactsTabs, useCompanyStore } from '../company-store.ts'
import { Facts, ListRow } from '../controls/Blocks.tsx'
import { optionsOf, Select } from '../controls/Fields.tsx'
import frame from '../controls/frame.module.css'
import { AccountStatusChip, BothNames, InitialsAvatar, RoleChips, StrengthBars } from '../controls/Marks.tsx'
import { useCompanyQuery } from '../controls/requests.ts'
import { dotted, useCompanyTexts } from '../controls/texts.ts'
import { DirectoryList, distinctOptions } from './DirectoryList.tsx'

/** The contacts of a company member: `personal` is the browser of their own memory. */
export function CompanyContactsHub({ personal }: { personal: ReactNode }) {
  const { t } = useCompanyTexts()
  const tab = useCompanyStore(store => store.contactsTab)
  // One value drives the label key and the element name: 'mine' gives company.contacts.tabs.mine
  // and contacts-tab-mine. A value added to contactsTabs therefore needs a text of its own, and a
  // branch below, where whatever is neither 'mine' nor 'contacts' shows the accounts.
  const tabs = contactsTabs.map(value => ({
    value,
    label: t(`company.contacts.tabs.${value}`),
    elementName: `contacts-tab-${value}`,
  }))
  // The personal view is placed without the page frame that the two company lists get. Only the
  // open tab's content is in the tree, so changing tabs unmounts a list, and its filters and
  // search text start afresh when the user comes back.
  return (
    <Tabs
      label={t('nav.contacts')}
      tabs={tabs}
      value={tab}
      onChange={useCompanyStore.getState().setContactsTab}
      className={frame.hub}
      listClassName={frame.hubTabs}
      panelClassName={frame.hubPanel}
    >
      {tab === 'mine' ? (
        personal
      ) : (
        <div className={frame.page}>
          {tab === 'contacts' ? <CompanyContactsList /> : <CompanyAccountsList />}
        </div>
      )}
    </Tabs>
  )
}

function CompanyContactsList() {
  const { t, lang, pick, meetings } = useCompanyTexts()
  // Actions are read from the current state without subscribing to it. They are called detached
  // from the store object, so their implementation can't depend on `this`.
  const { openSubject, setContactsTab } = useCompanyStore.getState()
  const { data, error } = useCompanyQuery(['contacts'], company => company.contacts())
  const [accountId, setAccountId] = useState('')
  const [role, setRole] = useState('')
  // The accounts on offer are those of the loaded contacts, so an account without contacts is
  // missing here. Contacts of a1 Beta, a2 Alpha and a1 Beta again give two options, Alpha then
  // Beta; a contact without an accountId adds none. Labels and their order both depend on lang,
  // hence its place among the dependencies.
  const accounts = useMemo(
    () =>
      distinctOptions(
        (data ?? []).map(each => [
          each.accountId,
          pickLocalizedName(lang, each.accountNameJa, each.accountNameEn),
        ]),
        lang,
      ),
    [data, lang],
  )
  // A contact must pass both dropdowns and the search; a dropdown without a choice lets everything
  // through, and one matching role out of several is enough. The empty state with its button is
  // for a directory that has no contacts. When filters merely hide them all, the callback returns
  // false and just the count line tells of it.
  return (
    <DirectoryList
      kind="contacts"
      entries={data}
      error={error}
      rowHeight={56}
      filters={
        <>
          <Select
            label={t('company.contacts.company')}
            any={t('company.meetings.anyAccount')}
            options={accounts}
            value={accountId}
            onChange={setAccountId}
          />
          <Select
            label={t('company.contacts.role')}
            any={t('company.contacts.anyRole')}
            options={optionsOf(contactRoleEdgeKinds, each => t(`company.dir.roles.${each}`))}
            value={role}
            onChange={setRole}
          />
        </>
      }
      matches={(contact, query) =>
        (!accountId || contact.accountId === accountId) &&
        (!role || contact.roles.some(each => each === role)) &&
        matchesContact(contact, query)
      }
      empty={isDirectoryEmpty =>
        isDirectoryEmpty && (
          <EmptyState text={t('company.contacts.empty')}>
            <Button variant="secondary" onClick={() => setContactsTab('mine')}>
              {t('company.contacts.openMine')}
            </Button>
          </EmptyState>
        )
      }
    >
      {contact => (
        <ListRow
          lead={<InitialsAvatar name={pick(contact.nameJa, contact.nameEn)} />}
          title={<BothNames of={contact} />}
          aside={
            <>
              <RoleChips roles={contact.roles} />
              <StrengthBars strength={contact.strength} />
              <Facts>{meetings(contact.readableMeetings)}</Facts>
            </>
          }
          onOpen={() => openSubject('contact', contact.id)}
        >
          <Facts>
            {dotted(
              pick(contact.titleJa, contact.titleEn),
              pick(contact.accountNameJa, contact.accountNameEn),
            )}
          </Facts>
        </ListRow>
      )}
    </DirectoryList>
  )
}

function CompanyAccountsList() {
  const { t, pick, meetings, lastMeeting } = useCompanyTexts()
  const { data, error } = useCompanyQuery(['directoryAccounts'], company => company.directoryAccounts())
  // The choices come from the fixed accountStatuses, not from the loaded accounts, so a status
  // that no account has can be picked and gives an empty list.
  const [status, setStatus] = useState('')
  // Rows are 74 high against 56 for contacts, as they carry a second line of facts; a change to
  // the row's lines needs a matching rowHeight. The test on the deal's stage keeps t from being
  // asked for a key that ends in undefined when an account has no deal.
  return (
    <DirectoryList
      kind="companies"
      entries={data}
      error={error}
      rowHeight={74}
      filters={
        <Select
          label={t('company.companies.status')}
          any={t('company.companies.anyStatus')}
          options={optionsOf(accountStatuses, each => t(`company.dir.status.${each}`))}
          value={status}
          onChange={setStatus}
        />
      }
      matches={(account, query) => (!status || account.status === status) && matchesAccount(account, query)}
      empty={isDirectoryEmpty => isDirectoryEmpty && <EmptyState text={t('company.companies.empty')} />}
    >
      {account => (
        <ListRow
          lead={<Building2 size={20} strokeWidth={1.5} aria-hidden />}
          title={
            <>
              <BothNames of={account} />
              <AccountStatusChip status={account.status} />
            </>
          }
          onOpen={() => useCompanyStore.getState().openSubject('account', account.id)}
        >
          <Facts>
            {dotted(
              pick(account.industryJa, account.industryEn),
              pick(account.hqCityJa, account.hqCityEn),
              account.deal?.stage && t(`company.admin.stages.${account.deal.stage}`),
            )}
          </Facts>
          <Facts>
            {dotted(
              t('company.companies.contacts', { n: account.contactCount }),
              meetings(account.readableMeetings),
              lastMeeting(account.lastReadableMeetingAt),
            )}
          </Facts>
        </ListRow>
      )}
    </DirectoryList>
  )
}
