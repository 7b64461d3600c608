/*
 * Renders the list from which a screen or a window is picked for capture. The query result and the
 * selected id both come in as props; a click on a tile only reports its id through onSelect, and
 * the mark moves once `selected` changes. The component itself keeps just the search text and
 * whether an input method is composing. Each render works out the tiles from these, and body()
 * puts a note in their place while the list loads or when something stands in the way.
 */
import type { UseQueryResult } from '@tanstack/react-query'
import { AppWindow, Monitor, RefreshCw } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import type { CaptureSource, ScreenSource, SourceList } from '../../bridge/capture.ts'
import { bridge } from '../bridge/pellwyn.ts'
import type { RequestError } from '../bridge/result.ts'
import { Button } from '../kit/Button.tsx'
import { inputClass } from '../kit/fields.ts'
import layout from '../kit/layout.module.css'
import type { TextKey } from '../texts/dictionary.ts'
import { useTranslate } from '../texts/language.tsx'
import styles from './ScreenSourcePicker.module.css'

interface SourceChoiceProps {
  sources: UseQueryResult<SourceList, RequestError>
  wantsWindow: boolean
  selected: string | undefined
  onSelect: (sourceId: string) => void
  onWholeScreen: () => void
}

/** The screens or the windows as tiles, or why there are none. */
export function SourceChoice({ sources, wantsWindow, selected, onSelect, onWholeScreen }: SourceChoiceProps) {
  const t = useTranslate()
  // Held here and not in the field, which is unmounted during a refresh: the text survives and
  // filters the new list too.
  const [search, setSearch] = useState('')
  const [isComposing, setComposing] = useState(false)
  const { data: { screens = [], windows = [] } = {}, error, isFetching } = sources
  // Half-composed text could hide every window, so the filter is lifted until the input method is
  // done: includes('') is true for every name. Otherwise " Notes " is compared as "notes".
  const wanted = isComposing ? '' : search.trim().toLowerCase()
  const shown = wantsWindow ? windows.filter(({ name }) => name.toLowerCase().includes(wanted)) : screens

  const note = (text: TextKey, button?: TextKey, onClick?: () => unknown) => (
    <div className={styles.note} role="status">
      <p>{t(text)}</p>
      {button && (
        <Button size="sm" variant="secondary" onClick={onClick}>
          {t(button)}
        </Button>
      )}
    </div>
  )
  function body(): ReactNode {
    // The order decides which note wins. Fetching comes first, so a refresh after a failure shows
    // the loading note and not the old error.
    if (isFetching) return note('sourcePicker.loading')
    if (error?.code === 'denied')
      return note('sourcePicker.permissionNeeded', 'sourcePicker.openSettings', () =>
        bridge()?.screen.openPermissions(),
      )
    // Must stay below the check for 'denied', or the button that opens the permissions would never
    // appear.
    if (error) return note('sourcePicker.listFailed')
    if (wantsWindow && windows.length === 0)
      return note('sourcePicker.noWindowsAvailable', 'sourcePicker.useFullScreen', onWholeScreen)
    // There are windows, but the search matches none of them.
    if (wantsWindow && shown.length === 0) return note('sourcePicker.noWindows')
    return (
      <div className={styles.tiles}>
        {shown.map(source => (
          <SourceTile
            key={source.id}
            source={source}
            isSelected={source.id === selected}
            onSelect={onSelect}
          />
        ))}
      </div>
    )
  }

  return (
    <section className={styles.sources}>
      <div className={layout.between}>
        <h3>{t(wantsWindow ? 'sourcePicker.chooseWindow' : 'sourcePicker.chooseScreen')}</h3>
        <Button size="xs" variant="ghost" onClick={() => void sources.refetch()}>
          <RefreshCw size={13} aria-hidden />
          {t('sourcePicker.refresh')}
        </Button>
      </div>
      {wantsWindow && !isFetching && !error && windows.length > 0 && (
        <input
          type="search"
          className={inputClass}
          placeholder={t('sourcePicker.searchWindows')}
          aria-label={t('sourcePicker.searchWindows')}
          value={search}
          onChange={event => setSearch(event.target.value)}
          onCompositionStart={() => setComposing(true)}
          onCompositionEnd={() => setComposing(false)}
        />
      )}
      {body()}
    </section>
  )
}

interface SourceTileProps {
  /**
   * Windows go through the same tile, so what only a screen has may be missing.
   */
  source: CaptureSource & Partial<ScreenSource>
  isSelected: boolean
  onSelect: (sourceId: string) => void
}

function SourceTile({ source, isSelected, onSelect }: SourceTileProps) {
  const t = useTranslate()
  const { id, name, position, displayLabel, thumbnailDataUrl } = source
  // A position of 0 or none falls back to the name. The filter drops a missing label, so a window
  // "Notes" reads "Notes" without a trailing dot.
  const caption = [position ? t('sourcePicker.displayN', { n: position }) : name, displayLabel]
    .filter(Boolean)
    .join(' · ')
  const Placeholder = source.isScreen ? Monitor : AppWindow
  return (
    <button
      type="button"
      aria-pressed={isSelected}
      title={caption}
      className={styles.choice}
      onClick={() => onSelect(id)}
    >
      <span className={styles.picture}>
        {thumbnailDataUrl ? <img src={thumbnailDataUrl} alt="" /> : <Placeholder size={24} aria-hidden />}
        {source.isPrimary && <span className={styles.badge}>{t('sourcePicker.primary')}</span>}
      </span>
      <small className={`${layout.oneLine} ${styles.caption}`}>{caption}</small>
    </button>
  )
}
