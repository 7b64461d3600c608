/*
 * Shows a small menu for cut, copy and paste where the user right-clicks. A listener on the window
 * turns the click into a position and a list of commands, or into null when there is nothing to
 * edit or copy. The commands act on whatever has the focus and the selection, so the menu must
 * take neither.
 */
import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import menu from '../kit/floating.module.css'
import { useTranslate } from '../texts/language.tsx'
import styles from './EditMenu.module.css'

/**
 * Read-only and disabled fields don't match :read-write, so they offer at most Copy.
 */
const EDITABLE = 'input:read-write, textarea:read-write, [contenteditable=true]'

const commands = {
  cut: () => document.execCommand('cut'),
  copy: () => document.execCommand('copy'),
  paste: async () => {
    const text = await navigator.clipboard.readText()
    // of a picture there is none, and what is marked would only go
    if (text) document.execCommand('insertText', false, text)
  },
}

interface Opened {
  x: number
  y: number
  items: Array<keyof typeof commands>
}

/** Replaces the browser's context menu. Not the kit's menu, which would take the focus and with it the selection. */
export function EditMenu() {
  const t = useTranslate()
  const [opened, setOpened] = useState<Opened | null>(null)
  const element = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const listening = new AbortController()
    const { signal } = listening
    window.addEventListener('contextmenu', event => setOpened(menuFor(event)), { signal })
    // A press on an item gets here too, but only after React has handled it, so the command starts
    // first and the same press then closes the menu.
    for (const type of ['mousedown', 'keydown', 'wheel', 'blur']) {
      window.addEventListener(type, () => setOpened(null), { signal })
    }
    return () => listening.abort()
  }, [])
  // the top layer, so that it also shows above a dialog
  useLayoutEffect(() => void (opened && element.current?.showPopover()), [opened])
  if (!opened) return null
  // Keeps the menu inside the window: a click at x 1000 in a window 1100px wide puts it at 940px.
  const place = { left: `min(${opened.x}px, 100vw - 160px)`, top: `min(${opened.y}px, 100vh - 120px)` }
  return (
    <div ref={element} popover="manual" role="menu" className={`${menu.list} ${styles.menu}`} style={place}>
      {opened.items.map(name => (
        <button
          key={name}
          type="button"
          role="menuitem"
          className={`${menu.item} ${styles.item}`}
          onPointerDown={event => event.stopPropagation()}
          onMouseDown={event => {
            // The default action of a press would move the focus to the button and take it from
            // the field that the command is meant for.
            event.preventDefault()
            void commands[name]()
          }}
        >
          {t(`common.edit.${name}`)}
        </button>
      ))}
    </div>
  )
}

function menuFor({ target, clientX: x, clientY: y }: MouseEvent): Opened | null {
  if (target instanceof Element && target.closest(EDITABLE)) return { x, y, items: ['cut', 'copy', 'paste'] }
  // Outside a field only marked text can be copied; an empty selection gives no menu.
  return String(getSelection()) ? { x, y, items: ['copy'] } : null
}
