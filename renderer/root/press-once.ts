import { DOUBLE_CLICK_MS } from '../kit/behaviour/double-click.ts'

const WRITING = 'textarea, [contenteditable=true]'
const CONTROL = 'button, a, summary, [role=option], [role^=menuitem]'

/**
 * One press does one thing: a held Enter and the second half of a double click must not press what the first press
 * brought to that place.
 */
export function pressOnce(): void {
  const stop = (event: Event) => {
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  let entered: EventTarget | null = null
  window.addEventListener(
    'keydown',
    event => {
      const { target, repeat, key } = event
      if (!repeat) entered = target
      const isWriting = target === entered && target instanceof Element && target.closest(WRITING)
      if (repeat && key === 'Enter' && !isWriting) stop(event)
    },
    true,
  )
  let pressed: Element | null = null
  let pressedAt = 0
  window.addEventListener(
    'click',
    event => {
      const { target, detail, timeStamp } = event
      // keys and the page itself click too
      if (detail === 0) return
      const control = target instanceof Element ? target.closest(CONTROL) : null
      const isSecondHalf = detail > 1 && timeStamp - pressedAt < DOUBLE_CLICK_MS
      if (isSecondHalf && control && control !== pressed) return stop(event)
      pressed = control
      pressedAt = timeStamp
    },
    true,
  )
}
