/*
 * Shows the company's employees in two tabs, a searchable directory and an org chart, with an
 * invitation dialog for admins. Both queries are held by the page rather than by the tabs, and
 * their results are handed down, so a tab change doesn't unmount the hooks that hold them.
 * PeopleList adds the team and title filters and passes the entries to DirectoryList for search,
 * sorting and display. The open tab is in the company store, whereas the dialog's state is local.
 */
import { useMemo, useState } from 'react'
import type { DirectoryPeople } from '../../../common/company/directory.ts'
import { matchesEmployee, pickLocalizedName } from '../../../common/company/directory-search.ts'
import { Button } from '../../kit/Button.tsx'
import { Tag } from '../../kit/Chip.tsx'
import layout from '../../kit/layout.module.css'
import { ModalDialog } from '../../kit/ModalDialog.tsx'
import { Tabs } from '../../kit/Tabs.tsx'
import { InvitePanel } from '../admin/members/InvitePanel.tsx'
import { employeesTabs, useCompanyMember, useCompanyStore } from '../company-store.ts'
import { ErrorLine, Facts, ListRow, Note, PageHeader } from '../controls/Blocks.tsx'
import { Select } from '../controls/Fields.tsx'
import frame from '../controls/frame.module.css'
import { BothNames, InitialsAvatar } from '../controls/Marks.tsx'
import { type CompanyQuery, useCompanyQuery } from '../controls/requests.ts'
import { dotted, useCompanyTexts } from '../controls/texts.ts'
import { DirectoryList, distinctOptions } from './DirectoryList.tsx'
import { OrgChart } from './OrgChart.tsx'

export function CompanyEmployees() {
  const { t, org } = useCompanyTexts()
  const me = useCompanyMember()
  const tab = useCompanyStore(store => store.employeesTab)
  // The member can be null, which is why the last argument tests for it and later reads use
  // optional chaining.
  const people = useCompanyQuery(['people'], company => company.people(), me !== null)
  // The last argument is true only while the org tab is open; the directory tab makes no use of
  // the chart.
  const chart = useCompanyQuery(['orgChart'], company => company.orgChart(), tab === 'org')
  const [inviting, setInviting] = useState(false)
  const inviteTitle = t('company.manage.members.inviteTitle')
  // The loading text depends on there being no error, otherwise a failed chart would show its
  // error and still claim to be loading. OrgChart gets an empty list until the data is there. A
  // tab change unmounts PeopleList and OrgChart, so chosen filters and unfolded branches are lost.
  return (
    <div className={frame.page}>
      <PageHeader title={t('company.employees.title')} subtitle={t('company.employees.subtitle', { org })}>
        {me?.can.admin && (
          <Button variant="secondary" onClick={() => setInviting(true)}>
            {inviteTitle}
          </Button>
        )}
      </PageHeader>
      <Tabs
        label={t('company.employees.title')}
        tabs={employeesTabs.map(value => ({ value, label: t(`company.employees.tabs.${value}`) }))}
        value={tab}
        onChange={useCompanyStore.getState().setEmployeesTab}
        panelClassName={frame.tabPanel}
      >
        {tab === 'directory' ? (
          <PeopleList query={people} myId={me?.userId} />
        ) : (
          <div className={layout.lines}>
            <ErrorLine code={chart.error} />
            {!chart.error && (
              <Facts>
                {chart.data
                  ? t('company.employees.orgCount', { n: chart.data.count, d: chart.data.depth })
                  : t('common.loading')}
              </Facts>
            )}
            <OrgChart roots={chart.data?.roots ?? []} />
          </div>
        )}
      </Tabs>
      <ModalDialog
        open={inviting}
        title={inviteTitle}
        closeLabel={t('company.manage.cancel')}
        onClose={() => setInviting(false)}
      >
        <InvitePanel />
      </ModalDialog>
    </div>
  )
}

function PeopleList({
  query: { data, error },
  myId,
}: {
  query: CompanyQuery<DirectoryPeople>
  myId: string | undefined
}) {
  const { t, lang, pick, meetings, lastMeeting } = useCompanyTexts()
  const [teamId, setTeamId] = useState('')
  const [title, setTitle] = useState('')
  // Titles have no id, so the displayed text serves as value and label alike. Two people titled
  // Engineer and one Designer give the options Designer and Engineer; people without a title add
  // none.
  const titles = useMemo(() => {
    const shown = (data?.people ?? []).map(({ titleJa, titleEn }) =>
      pickLocalizedName(lang, titleJa, titleEn),
    )
    return distinctOptions(
      shown.map(each => [each, each]),
      lang,
    )
  }, [data, lang])
  // The title filter compares displayed texts, so a person's title has to be picked here by the
  // same rule that made the options, or a chosen title would match nobody. The callback for no
  // rows ignores its argument: the same note appears for an empty directory and for filters that
  // match no one, unlike in the contacts and accounts lists.
  return (
    <DirectoryList
      kind="employees"
      entries={data?.people}
      error={error}
      rowHeight={74}
      filters={
        <>
          <Select
            label={t('company.meetings.team')}
            any={t('company.meetings.anyTeam')}
            options={(data?.teams ?? []).map(({ id, name }) => [id, name])}
            value={teamId}
            onChange={setTeamId}
          />
          <Select
            label={t('company.employees.titleFilter')}
            any={t('company.employees.anyTitle')}
            options={titles}
            value={title}
            onChange={setTitle}
          />
        </>
      }
      matches={(person, query) =>
        (!teamId || person.teamId === teamId) &&
        (!title || pick(person.titleJa, person.titleEn) === title) &&
        matchesEmployee(person, query)
      }
      empty={() => <Note>{t('company.employees.empty')}</Note>}
    >
      {person => (
        <ListRow
          lead={<InitialsAvatar name={pick(person.nameJa, person.nameEn)} accent={person.onTavrine} />}
          title={
            <>
              <BothNames of={person} />
              {person.userId === myId && <Tag tone="accent">{t('company.employees.you')}</Tag>}
            </>
          }
          onOpen={() => useCompanyStore.getState().openSubject('person', person.id)}
        >
          <Facts>{dotted(pick(person.titleJa, person.titleEn), person.teamName)}</Facts>
          <Facts>
            {dotted(
              meetings(person.readableMeetings),
              lastMeeting(person.lastActive),
              !person.onTavrine && t('company.employees.directoryOnly'),
            )}
          </Facts>
        </ListRow>
      )}
    </DirectoryList>
  )
}
