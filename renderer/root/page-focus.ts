import { type RefObject, useEffect, useRef } from 'react'

const CONTROLS = 'a[href], button, summary'
/** In a page that doesn't scroll as a whole: Page Down, Space and the arrows move only what has the keyboard. */
const SCROLLED_PART = '[data-fills-window] > [tabindex="-1"]'
/** A page may load its data before it can show the control again, and draw it anew with more. */
const WAIT_MS = 3000
const MOST_PLACES = 50

/** A control as it can be found again after its page was drawn anew. */
interface Mark {
  name: string
  position: number
}

interface Place {
  id: string
  /** What was pressed last there, and so led away. */
  control: Mark | null
}

/**
 * A page that opens takes away the control that opened it, and the next Tab would start over at the first control of the
 * window. So the keyboard goes on in the page, and after the way back on the control that had led away.
 */
export function usePageFocus(placeId: string): RefObject<HTMLElement | null> {
  const main = useRef<HTMLElement>(null)
  const visited = useRef<Place[]>([])
  const isWayBack = useRef(false)

  useEffect(() => {
    const onClick = ({ target }: MouseEvent) => {
      const control = target instanceof Element ? target.closest(CONTROLS) : null
      isWayBack.current = control?.matches('[data-back]') ?? false
      const place = visited.current.at(-1)
      if (control && place && main.current?.contains(control)) place.control = markOf(main.current, control)
    }
    // wherever the page is read, Tab begins at its first control
    const onKeyDown = ({ key, target }: KeyboardEvent) => {
      if (key === 'Tab' && target instanceof Element && target.matches(SCROLLED_PART))
        main.current?.focus({ preventScroll: true })
    }
    window.addEventListener('click', onClick, true)
    window.addEventListener('keydown', onKeyDown, true)
    return () => {
      window.removeEventListener('click', onClick, true)
      window.removeEventListener('keydown', onKeyDown, true)
    }
  }, [])

  useEffect(() => {
    // Select All would still copy the former page; of a field, this is the caret
    if (!document.activeElement?.matches(':read-write')) getSelection()?.removeAllRanges()
    const places = visited.current
    // a link may well lead to an earlier page, too
    const earlier = isWayBack.current ? places.findLastIndex(({ id }) => id === placeId) : -1
    isWayBack.current = false
    if (earlier >= 0) places.length = earlier + 1
    else visited.current = [...places, { id: placeId, control: null }].slice(-MOST_PLACES)
    return goOnIn(main.current, places[earlier]?.control ?? null)
  }, [placeId])
  return main
}

/** Leaves the keyboard where it is when the page, a dialog or the user has already put it somewhere. */
function goOnIn(main: HTMLElement | null, mark: Mark | null): (() => void) | undefined {
  if (!main) return
  const waiting = new AbortController()
  const { signal } = waiting
  const step = () => {
    const { activeElement } = document
    // the page that was left is only hidden until the next one has loaded
    const isFree = activeElement === document.body || !activeElement?.checkVisibility()
    const part = main.querySelector<HTMLElement>(SCROLLED_PART) ?? main
    if (!isFree && activeElement !== main && activeElement !== part) return
    const control = mark && controlsNamed(main, mark.name)[mark.position]
    if (control) control.focus()
    else if (activeElement !== part) part.focus({ preventScroll: true })
  }
  const observer = new MutationObserver(step)
  observer.observe(main, { childList: true, subtree: true })
  signal.addEventListener('abort', () => observer.disconnect())
  const timer = setTimeout(() => waiting.abort(), WAIT_MS)
  signal.addEventListener('abort', () => clearTimeout(timer))
  for (const type of ['keydown', 'pointerdown', 'wheel'])
    window.addEventListener(type, () => waiting.abort(), { signal, capture: true })
  step()
  return () => waiting.abort()
}

function markOf(main: HTMLElement, control: Element): Mark {
  const name = nameOf(control)
  return { name, position: controlsNamed(main, name).indexOf(control as HTMLElement) }
}

function controlsNamed(main: HTMLElement, name: string): HTMLElement[] {
  return [...main.querySelectorAll<HTMLElement>(CONTROLS)].filter(control => nameOf(control) === name)
}

function nameOf(control: Element): string {
  return control.getAttribute('aria-label') ?? control.textContent.trim()
}
