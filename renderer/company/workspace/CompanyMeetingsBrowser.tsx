/*
 * Lists the company meetings with a search field and filters for person, team, account, date and
 * visibility. The filter forms the key of the query, so a change leads to a new request, and the
 * answer is narrowed once more by visibility before it is drawn. The choices for person are
 * gathered from the unfiltered list, as no separate list of owners is loaded. MeetingRow draws
 * each entry, and protected ones get a reduced row that can't be opened.
 */
import { useEffect, useState } from 'react'
import { DAY_MS } from '../../../common/clock.ts'
import { withAltName } from '../../../common/company/deals.ts'
import { type CompanyMeetingSummary, MAX_LISTED_MEETINGS } from '../../../common/company/meetings.ts'
import { visibilityLevels } from '../../../common/company/visibility.ts'
import { Button } from '../../kit/Button.tsx'
import { Tag } from '../../kit/Chip.tsx'
import layout from '../../kit/layout.module.css'
import { useTyped } from '../../kit/passing.ts'
import { SearchField } from '../../kit/SearchField.tsx'
import { VirtualList } from '../../kit/VirtualList.tsx'
import { MeetingTitle, ProtectedMeetingBadge } from '../access/Badges.tsx'
import { useCompanyMember, useCompanyStore } from '../company-store.ts'
import { ErrorLine, Facts, ListRow, Note } from '../controls/Blocks.tsx'
import { type Option, optionsOf, Select } from '../controls/Fields.tsx'
import { formatDate, formatMinutesShort } from '../controls/formatters.ts'
import { useCompanyQuery, useDealAccounts, useTeams } from '../controls/requests.ts'
import { dotted, useCompanyTexts } from '../controls/texts.ts'

const SEARCH_AFTER_MS = 300
/**
 * An empty string means that a filter isn't set. Apart from range, the names are also those of the
 * request's fields, so renaming one changes what is sent.
 */
const emptyMeetingsFilter = { q: '', person: '', team: '', account: '', range: '', visibility: '' }

/**
 * With '7' this is the moment seven times 24 hours ago, not the start of a calendar day. An empty
 * range gives null, for no lower limit.
 */
const sinceForRange = (days: string) =>
  days ? new Date(Date.now() - Number(days) * DAY_MS).toISOString() : null

/** The company meetings that the member may open. It scrolls with the page around it. */
export function CompanyMeetingsBrowser() {
  const { t, lang, counted } = useCompanyTexts()
  const myId = useCompanyMember()?.userId
  const [typed, setTyped] = useState('')
  // The field shows typed at once, while the query uses q, which follows after a pause so that not
  // every key press sends a request.
  const q = useTyped(typed, SEARCH_AFTER_MS)
  const [chosen, setFilter] = useState(emptyMeetingsFilter)
  // The q in chosen is always overridden here, so the search text has one source.
  const filter = { ...chosen, q }
  const [owners, setOwners] = useState<Option[]>([])
  const teams = useTeams().data ?? []
  const accounts = useDealAccounts().data ?? []
  // Range is taken out because the request wants a point in time, not a number of days.
  const { range, ...sent } = filter
  // The key holds the range and not the computed time. That time differs on every render and would
  // make each one look like a new query.
  const { data, error } = useCompanyQuery(['meetings', filter], company =>
    company.meetings({ ...sent, since: sinceForRange(range), limit: MAX_LISTED_MEETINGS }),
  )
  const isFiltered = Object.values(filter).some(Boolean)

  useEffect(() => {
    // Owners are taken from an unfiltered answer only. Otherwise choosing one person would shrink
    // the list to that person and leave no way to switch to another.
    if (!data || isFiltered) return
    // A Map keeps the last value set for a key. Reversing the list makes the name from the
    // earliest listed meeting win when an owner appears under two names.
    const names = new Map(data.toReversed().map(({ ownerUserId, ownerName }) => [ownerUserId, ownerName]))
    setOwners([...names].sort(([, a], [, b]) => a.localeCompare(b, lang)))
  }, [data, isFiltered, lang])

  // A protected entry carries no level to compare here, so it drops out as soon as a visibility is
  // chosen.
  const shown = filter.visibility
    ? data?.filter(meeting => !meeting.protected && meeting.visibility === filter.visibility)
    : data
  // Supplies the value and change handler for one Select, so each filter is tied to its field by
  // name alone.
  const bind = (name: keyof typeof filter) => ({
    value: filter[name],
    onChange: (value: string) => setFilter({ ...filter, [name]: value }),
  })
  // The typed text lives outside the filter, so both have to be reset.
  const clear = () => {
    setTyped('')
    setFilter(emptyMeetingsFilter)
  }
  return (
    <div className={layout.stack} style={{ gap: 8 }}>
      <SearchField label={t('company.meetings.search')} value={typed} onChange={setTyped} />
      <div className={layout.wrap}>
        <Select
          label={t('company.meetings.person')}
          any={t('company.meetings.anyPerson')}
          options={owners.map(([id, name]) => [
            id,
            id === myId ? `${name} (${t('company.meetings.you')})` : name,
          ])}
          {...bind('person')}
        />
        <Select
          label={t('company.meetings.team')}
          any={t('company.meetings.anyTeam')}
          options={teams.map(({ id, name }) => [id, name])}
          {...bind('team')}
        />
        <Select
          label={t('company.meetings.account')}
          any={t('company.meetings.anyAccount')}
          options={accounts.map(({ name, alt }) => [name, withAltName(name, alt)])}
          {...bind('account')}
        />
        <Select
          label={t('company.meetings.date')}
          any={t('company.meetings.anyDate')}
          options={optionsOf(['7', '30', '42'] as const, days => t(`company.meetings.last${days}`))}
          {...bind('range')}
        />
        <Select
          label={t('company.filters.visibility')}
          any={t('company.filters.anyVisibility')}
          options={optionsOf(visibilityLevels, level => t(`company.visibility.${level}`))}
          {...bind('visibility')}
        />
        {isFiltered && (
          <Button variant="ghost" size="sm" onClick={clear}>
            {t('company.meetings.clear')}
          </Button>
        )}
      </div>
      <ErrorLine code={error} />
      {!error && (
        <Facts>
          {shown
            ? counted(shown.length, 'company.meetings.countOne', 'company.meetings.count')
            : t('company.meetings.loading')}
        </Facts>
      )}
      {shown?.length === 0 && (
        <Note>{t(isFiltered ? 'company.meetings.empty' : 'company.meetings.emptyAll')}</Note>
      )}
      <VirtualList items={shown ?? []} itemKey={({ id }) => id} height={() => 80}>
        {meeting => (
          <MeetingRow
            meeting={meeting}
            isMine={meeting.ownerUserId === myId}
            teamName={teams.find(({ id }) => id === meeting.teamId)?.name}
          />
        )}
      </VirtualList>
    </div>
  )
}

/**
 * One row of the list. The team name is looked up by the parent, and a team meeting without a
 * match is labelled as open to all teams.
 */
function MeetingRow({
  meeting,
  isMine,
  teamName,
}: {
  meeting: CompanyMeetingSummary
  isMine: boolean
  teamName?: string
}) {
  const { t, lang } = useCompanyTexts()
  const recordedBy = t('company.meetings.owner', { name: meeting.ownerName })
  const date = formatDate(meeting.date, lang)
  // Must come before the normal row: this branch shows only the owner and date, with no title,
  // preview or onOpen.
  if (meeting.protected) {
    return (
      <ListRow
        title={
          <>
            <ProtectedMeetingBadge />
            <Facts>{t('company.meetings.protectedNote')}</Facts>
          </>
        }
      >
        <Facts>{dotted(recordedBy, date)}</Facts>
      </ListRow>
    )
  }
  // The owner's row already says "you", so the note about having taken part is kept for meetings
  // of others.
  const tookPart = meeting.access === 'participant' && !isMine
  return (
    <ListRow
      title={
        <>
          <MeetingTitle meeting={meeting} />
          {meeting.visibility === 'team' && <Tag>{teamName ?? t('company.meetings.allTeams')}</Tag>}
        </>
      }
      onOpen={() => useCompanyStore.getState().openMeeting(meeting.id)}
    >
      <Facts>
        {dotted(
          isMine ? t('company.meetings.you') : recordedBy,
          date,
          formatMinutesShort(meeting.durationSeconds, lang),
          tookPart && t('company.meetings.tookPart'),
        )}
      </Facts>
      {meeting.summaryPreview && (
        <span className={`${layout.twoLines} ${layout.soft}`}>{meeting.summaryPreview}</span>
      )}
    </ListRow>
  )
}
