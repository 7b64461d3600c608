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
  window.addEventListener(
    'click',
    event => {
      const control = event.target instanceof Element ? event.target.closest(CONTROL) : null
      if (event.detail < 2) pressed = control
      else if (control && control !== pressed) stop(event)
    },
    true,
  )
}
