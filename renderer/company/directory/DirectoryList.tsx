import { type ReactNode, useMemo, useState } from 'react'
import { sortDirectory } from '../../../common/company/directory-search.ts'
import layout from '../../kit/layout.module.css'
import { SearchField } from '../../kit/SearchField.tsx'
import { VirtualList } from '../../kit/VirtualList.tsx'
import { ErrorLine, Facts } from '../controls/Blocks.tsx'
import type { Option } from '../controls/Fields.tsx'
import { useCompanyTexts } from '../controls/texts.ts'
import styles from './directory.module.css'

interface DirectoryListProps<Entry> {
  /** The group of its texts. */
  kind: 'employees' | 'contacts' | 'companies'
  entries: Entry[] | undefined
  error: string | undefined
  filters: ReactNode
  matches: (entry: Entry, query: string) => boolean
  /** Shown when there are no rows; it is told whether the directory itself is empty. */
  empty: (isDirectoryEmpty: boolean) => ReactNode
  rowHeight: number
  children: (entry: Entry) => ReactNode
}

/** A list that is loaded whole and filtered here. It is sorted once, not with every letter typed. */
export function DirectoryList<
  Entry extends { id: string; nameJa: string; nameEn: string; readableMeetings: number },
>(props: DirectoryListProps<Entry>) {
  const { kind, entries, error, filters, matches, empty, rowHeight, children } = props
  const { t, lang, counted } = useCompanyTexts()
  const [query, setQuery] = useState('')
  const sorted = useMemo(() => sortDirectory(entries ?? [], lang), [entries, lang])
  const shown = sorted.filter(entry => matches(entry, query))
  return (
    <div className={layout.stack} style={{ gap: 8 }}>
      <div className={layout.wrap}>
        <SearchField
          label={t(`company.${kind}.search`)}
          value={query}
          onChange={setQuery}
          className={styles.search}
        />
        {filters}
      </div>
      <Facts>
        {entries || error
          ? counted(shown.length, `company.${kind}.countOne`, `company.${kind}.count`)
          : t('common.loading')}
      </Facts>
      <ErrorLine code={error} />
      {entries && shown.length === 0 && empty(entries.length === 0)}
      <VirtualList items={shown} itemKey={({ id }) => id} height={rowHeight} rowClassName={styles.entry}>
        {children}
      </VirtualList>
    </div>
  )
}

/** Each value once, in the order of its label. */
export function distinctOptions(options: Option[], language: string): Option[] {
  const { compare } = new Intl.Collator(language)
  return [...new Map(options.filter(([value]) => value))].sort(([, a], [, b]) => compare(a, b))
}
