let locks = 0
let earlierOverflow = ''

/** Stops the page behind a dialog from scrolling until every lock is released again. */
export function lockBodyScroll(): () => void {
  if (locks === 0) {
    earlierOverflow = document.body.style.overflow
    document.body.style.overflow = 'hidden'
  }
  locks += 1
  let released = false
  return () => {
    if (released) return
    released = true
    locks -= 1
    if (locks === 0) document.body.style.overflow = earlierOverflow
  }
}
