/*
 * Shows a searchable dialog whose rows are grouped by kind but counted through as one list for the
 * keyboard. Each change of the query rebuilds the sections, the flat options and the row to start
 * on, all in one pass so that their positions agree. The active-option hook works with positions
 * in the flat list, and a chosen position is turned back into its option for the caller.
 */
import { CalendarDays, ChevronRight, type LucideIcon, User, UserPlus } from 'lucide-react'
import { useMemo, useState } from 'react'
import { useActiveOption } from '../kit/behaviour/active-option.ts'
import layout from '../kit/layout.module.css'
import { ModalDialog } from '../kit/ModalDialog.tsx'
import { TextField } from '../kit/TextField.tsx'
import { VirtualList } from '../kit/VirtualList.tsx'
import { type Translate, useTranslate } from '../texts/language.tsx'
import styles from './CommandPalette.module.css'
import { createPersonOption } from './create-person.ts'
import { bestFit, type PaletteItem, paletteKinds, rankPaletteItems } from './ranking.ts'

const ROW_HEIGHT = 32
/**
 * There is no heading for createPerson because that row is placed in the person section.
 */
const headings = {
  person: 'command.peopleSection',
  meeting: 'command.meetingsSection',
  action: 'command.actionsSection',
} as const
const icons: Record<PaletteOption['kind'], LucideIcon> = {
  person: User,
  meeting: CalendarDays,
  action: ChevronRight,
  createPerson: UserPlus,
}

/** For "createPerson" the id is the name as it was typed. */
export interface PaletteOption {
  kind: PaletteItem['kind'] | 'createPerson'
  id: string
  label: string
  detail?: string
}

interface CommandPaletteProps {
  items: readonly PaletteItem[]
  /** Whether a person of that name could be new. */
  canCreate: (name: string) => boolean
  onChoose: (option: PaletteOption) => void
  onClose: () => void
}

/** One search field over people, meetings and actions. */
export function CommandPalette({ items, canCreate, onChoose, onClose }: CommandPaletteProps) {
  const t = useTranslate()
  const [query, setQuery] = useState('')
  // Ranking runs again whenever canCreate or items is a new reference, so callers should keep both
  // stable between renders.
  const { sections, options, initial } = useMemo(
    () => paletteSections(items, query, canCreate, t),
    [items, query, canCreate, t],
  )
  const { active, reset, listId, fieldProps, optionProps } = useActiveOption(
    options.length,
    position => {
      // Closing comes first, so whatever onChoose opens or selects comes after the palette's own
      // close.
      onClose()
      onChoose(options[position] as PaletteOption)
    },
    initial,
  )

  return (
    <ModalDialog
      open
      title={t('command.title')}
      closeLabel={t('dialog.closeLabel')}
      onClose={onClose}
      backdropClassName={styles.backdrop}
      panelClassName={styles.panel}
    >
      <TextField
        {...fieldProps}
        autoFocus
        className={styles.field}
        label={t('command.inputPlaceholder')}
        value={query}
        onChange={text => {
          setQuery(text)
          // The active position belonged to the old results and could point to another row, or to
          // none, in the new ones.
          reset()
        }}
      />
      <div
        id={listId}
        role="listbox"
        tabIndex={-1}
        aria-label={t('command.title')}
        className={styles.list}
        onMouseDown={event => event.preventDefault()}
      >
        {sections.map(({ kind, start, rows }) => (
          // biome-ignore lint/a11y/useSemanticElements: a list box holds groups, not field sets
          <div key={kind} role="group" aria-label={t(headings[kind])}>
            <p aria-hidden className={`${layout.label} ${styles.heading}`}>
              {t(headings[kind])}
            </p>
            <VirtualList
              items={rows}
              itemKey={row => `${row.kind}:${row.id}`}
              height={ROW_HEIGHT}
              keepMounted={(_, i) => start + i === active}
            >
              {(row, i) => {
                // Here i counts within the section, while the hook counts through all sections;
                // start + i converts one to the other.
                const Icon = icons[row.kind]
                return (
                  <div {...optionProps(start + i)} {...nameOf(row)} className={styles.option}>
                    <Icon size={15} strokeWidth={1.75} aria-hidden />
                    <bdi className={layout.oneLine}>{row.label}</bdi>
                    {row.detail && (
                      <span className={`${layout.oneLine} ${layout.date} ${styles.detail}`}>
                        {row.detail}
                      </span>
                    )}
                  </div>
                )
              }}
            </VirtualList>
          </div>
        ))}
        {options.length === 0 && <p className={styles.none}>{t('command.noResults')}</p>}
      </div>
    </ModalDialog>
  )
}

/**
 * Names the option by its label alone and gives the detail as a description; without a detail that
 * attribute is left out.
 */
function nameOf({ label, detail }: PaletteOption) {
  return { 'aria-label': label, 'aria-description': detail }
}

function paletteSections(
  items: readonly PaletteItem[],
  query: string,
  canCreate: CommandPaletteProps['canCreate'],
  t: Translate,
) {
  const matches = rankPaletteItems(items, query)
  const ranked = matches.map(({ item }) => item)
  const offered = createPersonOption(query, items)
  // The offer needs both a name taken from the query and the caller's consent.
  const create = offered && canCreate(offered.name) ? offered : null
  let options: PaletteOption[] = []
  const sections = paletteKinds.flatMap(kind => {
    // Filtering keeps the ranking within each kind and passes on the same objects, which the
    // indexOf below relies on.
    const rows: PaletteOption[] = ranked.filter(item => item.kind === kind)
    // The row for a new person comes after the people who match, and gives the section a reason to
    // appear when nobody does.
    if (kind === 'person' && create)
      rows.push({
        kind: 'createPerson',
        id: create.name,
        label: t('command.createPerson', { name: create.name }),
      })
    // Must be read before the rows are appended. With three people, a create row and two meetings,
    // people start at 0 and meetings at 4, so the second meeting is position 5.
    const start = options.length
    options = options.concat(rows)
    return rows.length > 0 ? { kind, start, rows } : []
  })
  // a new name goes before what only has its letters in that order
  const best =
    bestFit(matches, query) ?? options.find(({ kind }) => kind === 'createPerson') ?? matches[0]?.item
  // indexOf compares by identity, so best has to be an object from options, not a copy. With two
  // loosely matching people, no best fit and a create row behind them, the start is position 2. A
  // blank query starts at the first row.
  return { sections, options, initial: query.trim() && best ? options.indexOf(best) : 0 }
}
