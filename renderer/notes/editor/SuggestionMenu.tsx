/*
 * Draws the suggestion list for an editor field as a portal under `document.body`, with its
 * content, position and `select` callback all read from the `menu` store. A state that is null or
 * lacks a rect draws nothing. Moving the mouse over an option writes its index back to the store,
 * and a click passes the item to `select`.
 */
import { Fragment, useEffect, useId } from 'react'
import { createPortal } from 'react-dom'
import { useStore } from 'zustand'
import { scrollIntoView } from '../../kit/behaviour/active-option.ts'
import floating from '../../kit/floating.module.css'
import { useTranslate } from '../../texts/language.tsx'
import styles from './NoteEditor.module.css'
import type { MenuStore } from './note-suggestions.ts'

const WIDTH = 280
const MIN_HEIGHT = 160

/** The focus stays in `field`, which points assistive technology at the active item. */
export function SuggestionMenu({ menu, field }: { menu: MenuStore; field: HTMLElement }) {
  const t = useTranslate()
  const id = useId()
  const state = useStore(menu)
  const activeId = state?.items[state.active] ? `${id}-${state.active}` : ''
  // Stands above the early return because hooks must run on every render. A closed menu or one
  // without matches writes an empty id, so the field doesn't name an option that is gone.
  useEffect(() => field.setAttribute('aria-activedescendant', activeId), [field, activeId])
  if (!state?.rect) return null

  const { items, active, rect, select } = state
  // The 14 pixels are the gap of 6 to the line and 8 to the window's edge. With a window height of
  // 800 and a line that ends at 700, 86 are left. That is under 160, so the menu hangs above the
  // line, fixed by its bottom edge.
  const below = innerHeight - rect.bottom - 14
  const place =
    below >= MIN_HEIGHT
      ? { top: rect.bottom + 6, maxHeight: below }
      : { bottom: innerHeight - rect.top + 6, maxHeight: rect.top - 14 }
  return createPortal(
    <div
      role="listbox"
      aria-label={t('notesFeature.menu.blocks')}
      className={`${floating.list} ${styles.menu}`}
      style={{ ...place, width: WIDTH, left: Math.max(8, Math.min(rect.left, innerWidth - WIDTH - 8)) }}
      onMouseDown={event => event.preventDefault()}
    >
      {items.length === 0 && <div className={floating.label}>{t('notesFeature.menu.noMatches')}</div>}
      {items.map((item, i) => (
        <Fragment key={item.key}>
          {item.group !== items[i - 1]?.group && (
            <div className={floating.label}>{t(`notesFeature.menu.${item.group}`)}</div>
          )}
          <button
            type="button"
            role="option"
            id={`${id}-${i}`}
            tabIndex={-1}
            ref={i === active ? scrollIntoView : undefined}
            aria-selected={i === active}
            className={floating.item}
            onMouseMove={() => menu.setState({ active: i })}
            onClick={() => select(item)}
          >
            <span>{item.label}</span>
            {item.hint && <small>{item.hint}</small>}
          </button>
        </Fragment>
      ))}
    </div>,
    document.body,
  )
}
