/*
 * Shows the company's audit log with filters, loads it page by page and exports it as CSV. The
 * filter fields make up one query, which both the list and the export use, so the exported file
 * follows the filters on screen. A changed query loads the first page again, while the button
 * below the table appends the next one. useAuditLog keeps the rows and the cursor and sees to it
 * that a late answer to an older request is dropped.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import {
  AUDIT_PAGE_SIZE,
  type AuditPage,
  type AuditQuery,
  type AuditRow,
  auditActorKinds,
  dayBoundIso,
} from '../../../common/company/audit.ts'
import { memberDisplayName } from '../../../common/company/roles.ts'
import { Button } from '../../kit/Button.tsx'
import { inputClass } from '../../kit/fields.ts'
import layout from '../../kit/layout.module.css'
import { Message } from '../../kit/Message.tsx'
import { formatDateTime } from '../../texts/short-date.ts'
import { askCompany } from '../company-api.ts'
import { ErrorLine, Facts, ListRow, Note, Progress } from '../controls/Blocks.tsx'
import { LabelledField, type Option, optionsOf, Select } from '../controls/Fields.tsx'
import { useCompanyAction, useMembers } from '../controls/requests.ts'
import { dotted, textIfKnown, useCompanyTexts } from '../controls/texts.ts'
import { AdminTable } from './AdminTable.tsx'
import { actionFamilyLabel, auditActionFilters } from './action-families.ts'

/**
 * An empty string means that the field doesn't filter; the clear button shows as soon as one field
 * holds something else.
 */
const noFilters = { action: '', actor: '', kind: '', since: '', until: '' }

export function AdminAuditTab() {
  const { t } = useCompanyTexts()
  const members = useMembers().data ?? []
  const [filters, setFilters] = useState(noFilters)
  // A new object on every render, which is why useAuditLog compares it by its JSON text.
  const query = {
    ...filters,
    since: dayBoundIso(filters.since, false),
    until: dayBoundIso(filters.until, true),
  }
  const log = useAuditLog(query)
  const exporting = useCompanyAction()
  const [exportedTo, setExportedTo] = useState<string | null>(null)

  const set = (name: keyof typeof filters, value: string) => setFilters({ ...filters, [name]: value })
  // Called as a plain function, not used as a component: a component defined in here would be a
  // new type on each render, and its fields would be mounted afresh.
  const select = (name: keyof typeof filters, label: string, any: string, options: Option[]) => (
    <LabelledField label={label}>
      <Select
        label={label}
        any={any}
        options={options}
        value={filters[name]}
        onChange={value => set(name, value)}
      />
    </LabelledField>
  )
  const exportCsv = () => {
    // Takes away the path of the previous export, so that it doesn't stand beside the progress or
    // the error of this one.
    setExportedTo(null)
    void exporting.run(company => company.exportAudit(query), setExportedTo)
  }
  return (
    <>
      <Note>{t('company.manage.audit.intro')}</Note>
      <div className={layout.wrap} style={{ alignItems: 'end' }}>
        {select(
          'action',
          t('company.manage.audit.filterAction'),
          t('company.manage.audit.filterAnyAction'),
          optionsOf(auditActionFilters, family => t(`company.admin.actions.${family}`)),
        )}
        {select(
          'actor',
          t('company.manage.audit.filterPerson'),
          t('company.manage.audit.filterAnyone'),
          members.map(member => [member.user_id, memberDisplayName(member)]),
        )}
        {select(
          'kind',
          t('company.manage.audit.filterKind'),
          t('company.manage.audit.filterAnyKind'),
          optionsOf(auditActorKinds, kind => t(`company.manage.audit.kinds.${kind}`)),
        )}
        {(['since', 'until'] as const).map(bound => (
          <LabelledField key={bound} label={t(`company.manage.audit.${bound}`)}>
            <input
              type="date"
              className={inputClass}
              aria-label={t(`company.manage.audit.${bound}`)}
              value={filters[bound]}
              onChange={event => set(bound, event.target.value)}
            />
          </LabelledField>
        ))}
        {Object.values(filters).some(Boolean) && (
          <Button variant="ghost" onClick={() => setFilters(noFilters)}>
            {t('company.manage.audit.clear')}
          </Button>
        )}
        <Button variant="secondary" disabled={exporting.busy} onClick={exportCsv}>
          {t(`company.manage.audit.${exporting.busy ? 'exporting' : 'export'}`)}
        </Button>
      </div>
      {exportedTo && <Message>{t('company.manage.audit.exported', { path: exportedTo })}</Message>}
      {exporting.error && <Message kind="error">{t('company.manage.audit.exportFailed')}</Message>}
      <ErrorLine code={log.error} />
      <AdminTable
        label={t('company.manage.tabs.audit')}
        rows={log.rows.length === 0 && (log.loading || log.error) ? undefined : log.rows}
        rowKey={({ id }) => id}
        empty={t('company.manage.audit.empty')}
      >
        {row => <AuditEntry row={row} />}
      </AdminTable>
      {log.loading && <Progress>{t('company.admin.loading')}</Progress>}
      {!log.loading && log.nextBefore !== null && (
        <div>
          <Button variant="secondary" onClick={log.loadMore}>
            {t('company.manage.audit.more')}
          </Button>
        </div>
      )}
    </>
  )
}

/** The pages loaded so far. They stay when a load fails, and only the latest request may change them. */
function useAuditLog(query: AuditQuery) {
  // Starts as loading, so that the first render shows progress and not the note for an empty log.
  const [log, setLog] = useState<AuditPage & { loading: boolean; error?: string }>({
    rows: [],
    nextBefore: null,
    loading: true,
  })
  // A ref and not state, because load has to see the newest number after its await, not the one
  // from its own render.
  const latest = useRef(0)
  // With null it fetches the first page and replaces the rows; with a cursor it appends. The old
  // rows stay visible meanwhile, and an earlier error is cleared.
  async function load(before: number | null): Promise<void> {
    const request = ++latest.current
    // the cursor of other filters would append rows that don't belong to those shown
    setLog(({ rows }) => ({ rows, nextBefore: before, loading: true }))
    const page = await askCompany(company => company.auditPage({ ...query, before, limit: AUDIT_PAGE_SIZE }))
    // If the filters change while request 1 is under way, request 2 raises the counter, and the
    // answer to 1 is dropped even when it comes last.
    if (request !== latest.current) return
    // A page with fewer rows than the limit is the last one, so its cursor is discarded and the
    // button goes. A full page keeps its cursor even if nothing follows; the next load then
    // appends no rows and ends it. After a failure the cursor is still the one just tried, so the
    // button asks for the same page again.
    setLog(shown =>
      page.ok
        ? {
            rows: before === null ? page.data.rows : [...shown.rows, ...page.data.rows],
            nextBefore: page.data.rows.length >= AUDIT_PAGE_SIZE ? page.data.nextBefore : null,
            loading: false,
          }
        : { ...shown, loading: false, error: page.error },
    )
  }
  // An effect event reads the query of the latest render without being a dependency of the effect.
  const loadFirst = useEffectEvent(() => void load(null))
  // Depending on the query object itself would run this after every render, and since load sets
  // state, it would go on without end.
  useEffect(() => loadFirst(), [JSON.stringify(query)])
  return { ...log, loadMore: () => void load(log.nextBefore) }
}

/**
 * The actor falls back from name to email to the kind of actor. A target without a name shows the
 * first 8 characters of its ID after its type, and without an ID the target is left out.
 */
function AuditEntry({ row }: { row: AuditRow }) {
  const { t, lang } = useCompanyTexts()
  const actor =
    row.actor_name || row.actor_email || textIfKnown(t, `company.manage.audit.kinds.${row.actor_kind}`)
  const target = `${row.target_type} ${row.target_name || row.target_id.slice(0, 8)}`.trim()
  return (
    <ListRow
      title={dotted(actor, actionFamilyLabel(t, row.action))}
      aside={<Facts>{formatDateTime(row.created_at, lang)}</Facts>}
    >
      <Facts>
        {dotted(
          row.action,
          row.target_id && t('company.manage.audit.target', { target }),
          row.ip && t('company.manage.audit.ip', { ip: row.ip }),
        )}
      </Facts>
    </ListRow>
  )
}
