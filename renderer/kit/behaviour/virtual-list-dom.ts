export function scrollParent(element: Element): Element {
  let parent = element.parentElement
  while (parent && !/auto|scroll/.test(getComputedStyle(parent).overflowY)) parent = parent.parentElement
  return parent ?? document.documentElement
}

/** Reports how far the list's top is scrolled out of the scroller: now, on scrolling, and when content moves it. */
export function observeListOffset(
  list: Element,
  scroller: Element,
  report: (offset: number) => void,
): () => void {
  const measure = () => report(scroller.getBoundingClientRect().top - list.getBoundingClientRect().top)
  // whatever grows or shrinks above the list resizes one of its ancestors
  const observer = new ResizeObserver(measure)
  for (let box: Element | null = list; box && box !== scroller; box = box.parentElement) observer.observe(box)
  scroller.addEventListener('scroll', measure, { passive: true })
  return () => {
    observer.disconnect()
    scroller.removeEventListener('scroll', measure)
  }
}

/** The mounted rows in which the user is typing, has something open, or has selected text. */
export function indexesInUse(list: Element | null): number[] {
  const selection = hasSelection ? getSelection() : null
  return [...(list?.querySelectorAll<HTMLElement>(':scope > [data-index]') ?? [])]
    .filter(
      row =>
        row.contains(document.activeElement) ||
        row.querySelector('[aria-expanded=true]') !== null ||
        selection?.containsNode(row, true),
    )
    .map(row => Number(row.dataset.index))
}

/** Cached, because reading the selection makes the browser lay out the page. */
let hasSelection = false
globalThis.document?.addEventListener('selectionchange', () => {
  hasSelection = getSelection()?.type === 'Range'
})
