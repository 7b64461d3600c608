import type { MouseEvent, RefObject } from 'react'

const FOCUSABLE_SELECTOR = [
  'a[href]',
  'button:not([disabled])',
  'input:not([disabled]):not([type="hidden"])',
  'select:not([disabled])',
  'textarea:not([disabled])',
  '[contenteditable="true"]',
  '[tabindex]:not([tabindex="-1"])',
].join(', ')

export function focusableElements(container: Element): HTMLElement[] {
  return [...container.querySelectorAll<HTMLElement>(FOCUSABLE_SELECTOR)].filter(
    element => element.getAttribute('aria-hidden') !== 'true',
  )
}

/** Keeps Tab inside the container: from the last element to the first and back. */
export function wrapTab(event: KeyboardEvent, container: HTMLElement): void {
  const elements = focusableElements(container)
  const first = elements[0]
  const last = elements.at(-1)
  const focused = document.activeElement
  const outside = !container.contains(focused)
  const next = event.shiftKey
    ? focused === first || outside || focused === container
      ? last
      : null
    : focused === last || outside
      ? first
      : null
  if (first && next === null) return
  event.preventDefault()
  ;(next ?? container).focus()
}

/** For the box around a field: whoever presses a button in it can go on typing. */
export function focusOnPress(field: RefObject<HTMLElement | null>) {
  return {
    onMouseDown(event: MouseEvent) {
      if (event.target === field.current) return
      event.preventDefault()
      field.current?.focus()
    },
  }
}
