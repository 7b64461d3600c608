/*
 * Lists past dictations by day, with a search and a button for more. What is typed settles into a
 * query after a short delay, the query and a row limit form the request, and the answer is
 * flattened into one list of headings and rows for the virtual list. A change event from the
 * history runs the same request again, which is how edits made in a row show up here.
 */
import { useMemo, useState } from 'react'
import { groupHistoryByDay } from '../../../common/dictation/history.ts'
import type { DictationStatus } from '../../../common/dictation/status.ts'
import { useBridgeQuery } from '../../bridge/query.ts'
import { Button } from '../../kit/Button.tsx'
import { usePassing, useTyped } from '../../kit/passing.ts'
import { SearchField } from '../../kit/SearchField.tsx'
import { VirtualList } from '../../kit/VirtualList.tsx'
import { useLanguage, useTranslate } from '../../texts/language.tsx'
import { formatShortDate } from '../../texts/short-date.ts'
import { TextWithKeyCaps } from '../keys/KeyCaps.tsx'
import { holdVariant, useBindingLabel } from '../keys/trigger-text.ts'
import styles from './DictationHistory.module.css'
import { HistoryRow } from './HistoryRow.tsx'

const HISTORY_PAGE_SIZE = 100
const MORE_ROWS = 200
const SEARCH_DELAY_MS = 120

export function DictationHistory({ state }: { state: DictationStatus }) {
  const t = useTranslate()
  const { lang } = useLanguage()
  const [typed, setTyped] = useState('')
  const query = useTyped(typed, SEARCH_DELAY_MS)
  const [longer, setLonger] = useState({ query, limit: HISTORY_PAGE_SIZE })
  // A longer limit belongs to the query it was asked for. After one "load more" the limit is 300;
  // another query starts at 100 again, without an effect to reset it. Going back to the first
  // query finds its 300 again, unless more was loaded for the other one.
  const asked = longer.query === query ? longer : { query, limit: HISTORY_PAGE_SIZE }
  const [message, flash] = usePassing<string>(2000)
  const { data, isError } = useBridgeQuery(
    ['dictation', 'history', 'list', asked],
    pellwyn => pellwyn.dictation.history.list(asked),
    {
      keepPrevious: true,
      refetchOn: (pellwyn, refetch) => [pellwyn.dictation.history.onChanged(refetch)],
    },
  )
  // Each day is followed by its rows. Only rows have an `id`, and that is how the list below tells
  // them from headings. The days are reckoned from the time of the last answer, not of each
  // render.
  const lines = useMemo(
    () => groupHistoryByDay(data?.rows ?? [], Date.now()).flatMap(day => [day, ...day.rows]),
    [data],
  )

  // The header counts the whole history (`total`), while the button for more compares the loaded
  // rows with those that fit the query (`matched`).
  return (
    <section aria-label={t('dictation.page.historyTitle')}>
      <header className={styles.header}>
        <h2>{t('dictation.page.historyTitle')}</h2>
        <span>{t('dictation.history.count', { n: (data?.total ?? 0).toLocaleString(lang) })}</span>
        <span role="status" className={styles.flash}>
          {message ?? (isError && t('dictation.history.failed'))}
        </span>
        <SearchField label={t('dictation.page.search')} value={typed} onChange={setTyped} />
      </header>
      {data?.rows.length === 0 && <NoRows state={state} query={query.trim()} />}
      <VirtualList items={lines} itemKey={line => ('id' in line ? line.id : line.day)} height={() => 44}>
        {line =>
          'id' in line ? (
            <HistoryRow row={line} flash={flash} />
          ) : (
            <h3 className={styles.day}>
              {line.kind === 'date' ? formatShortDate(line.day, lang) : t(`dictation.page.${line.kind}`)}
            </h3>
          )
        }
      </VirtualList>
      {data && data.rows.length < data.matched && (
        <Button
          variant="secondary"
          size="sm"
          onClick={() => setLonger({ ...asked, limit: asked.limit + MORE_ROWS })}
        >
          {t('dictation.page.loadMore')}
        </Button>
      )}
    </section>
  )
}

/**
 * The order decides: a history that is switched off is named first, even during a search. The
 * query arrives trimmed, so a search for spaces alone reads as an empty history.
 */
function NoRows({ state, query }: { state: DictationStatus; query: string }) {
  const t = useTranslate()
  const holdKey = useBindingLabel(state)('hold')
  if (!state.settings.historyEnabled) return <p className={styles.empty}>{t('dictation.page.historyOff')}</p>
  if (query) return <p className={styles.empty}>{t('dictation.page.emptySearch', { q: query })}</p>
  return (
    <p className={styles.empty}>
      <strong>{t('dictation.page.emptyTitle')}</strong>
      {state.settings.enabled && (
        <TextWithKeyCaps text={t(`dictation.page.emptyBody${holdVariant(state)}`)} label={holdKey} />
      )}
    </p>
  )
}
