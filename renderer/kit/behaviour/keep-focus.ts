interface Place {
  element: Element
  parent: Element | null
  next: Element | null
  previous: Element | null
}

const CONTROL = 'a, button, input, select, textarea, summary'

/**
 * A `ref` for a page whose controls vanish with what they did: the keyboard goes on from where the last one stood. It never
 * lands on another control, which a key that is held down would press.
 */
export function keepFocus(page: HTMLElement | null): (() => void) | undefined {
  if (!page) return
  /** The focused control and all that it is in, as they stood. */
  let places: Place[] = []
  const remember = ({ target }: FocusEvent) => {
    places = []
    for (
      let element = target as Element | null;
      element && element !== page;
      element = element.parentElement
    ) {
      places.push({
        element,
        parent: element.parentElement,
        next: element.nextElementSibling,
        previous: element.previousElementSibling,
      })
    }
  }
  const forget = () => {
    places = []
  }
  const observer = new MutationObserver(() => {
    const [control] = places
    if (!control || document.activeElement !== document.body) return
    // it was only disabled while its request ran
    if (control.element.isConnected) return focus(control.element)
    const heir = heirOf(places)
    if (heir && !heir.matches(CONTROL) && !heir.hasAttribute('tabindex')) heir.setAttribute('tabindex', '-1')
    focus(heir)
  })
  page.addEventListener('focusin', remember)
  page.addEventListener('pointerdown', forget)
  observer.observe(page, { childList: true, subtree: true, attributeFilter: ['disabled'] })
  return () => {
    observer.disconnect()
    page.removeEventListener('focusin', remember)
    page.removeEventListener('pointerdown', forget)
  }
}

function heirOf(places: readonly Place[]): Element | null | undefined {
  const row = places.find(({ element }) => element.matches('li'))
  const rowMoved = row?.element.isConnected && row.next !== row.element.nextElementSibling
  if (rowMoved && row.next?.isConnected) return row.next
  const gone = places.findLast(({ element }) => !element.isConnected)
  return (
    [gone?.next, gone?.previous].find(each => each?.isConnected && !each.matches(CONTROL)) ?? gone?.parent
  )
}

function focus(element: Element | null | undefined): void {
  if (element instanceof HTMLElement) element.focus({ preventScroll: true })
}
