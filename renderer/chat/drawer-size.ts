/*
 * Gives the chat drawer a resizable height and a stored flag for its expanded state. The upper
 * limit is measured from the drawer's column whenever it is asked for, not kept. While the drawer
 * is open, an observer on that column calls `reclamp` as the room changes.
 */
import { type RefObject, useCallback, useEffect, useState } from 'react'
import { useResizablePanel } from '../kit/behaviour/resizable-panel.ts'
import { readStored, writeStored } from '../kit/page-storage.ts'

const CHAT_DRAWER_MIN_HEIGHT = 180
const DEFAULT_HEIGHT = 420
const EXPANDED_KEY = 'tavrine.chatExpanded'

/** What its column has left beside the siblings that can't shrink. */
function chatDrawerMaxHeight(panel: HTMLElement | null): number {
  const column = panel?.parentElement
  // Without a column, or with one that has no height, 85% of the window serves instead: 680 for a
  // window 800 high.
  if (!column?.clientHeight) return Math.round(innerHeight * 0.85)
  let room = column.clientHeight
  for (const sibling of column.children) {
    const { position, flexShrink } = getComputedStyle(sibling)
    const isInFlow = position !== 'absolute' && position !== 'fixed'
    // Siblings that can shrink may give way to the drawer, and those outside the flow take no
    // room. A column of 700 with one rigid sibling of 60 leaves 640.
    if (sibling !== panel && isInFlow && flexShrink === '0') room -= sibling.getBoundingClientRect().height
  }
  // Keeps the maximum from falling below the minimum in a crowded column.
  return Math.max(CHAT_DRAWER_MIN_HEIGHT, room)
}

export function useDrawerSize(panel: RefObject<HTMLElement | null>, isOpen: boolean) {
  const [expanded, showExpanded] = useState(() => readStored(EXPANDED_KEY) === '1')
  const resizable = useResizablePanel({
    storageKey: 'tavrine.chatDrawerHeight',
    defaultSize: DEFAULT_HEIGHT,
    min: CHAT_DRAWER_MIN_HEIGHT,
    max: useCallback(() => chatDrawerMaxHeight(panel.current), [panel]),
    axis: 'y',
  })
  const { reclamp } = resizable
  useEffect(() => {
    const column = panel.current?.parentElement
    if (!isOpen || !column) return
    // A ResizeObserver also reports once when it begins to observe, so opening the drawer is
    // enough to call `reclamp`.
    const observer = new ResizeObserver(reclamp)
    observer.observe(column)
    return () => observer.disconnect()
  }, [panel, isOpen, reclamp])

  const setExpanded = useCallback((next: boolean) => {
    writeStored(EXPANDED_KEY, next ? '1' : '0')
    showExpanded(next)
  }, [])
  return { ...resizable, expanded, setExpanded }
}
