/**
 * Does what moves the page under a pressed button only once it is let go, or the press would miss what it was aimed at.
 * The click comes after that, and finds the work done.
 */
export function afterPress(work: () => void): void {
  if (!document.querySelector(':active')) return work()
  const listening = new AbortController()
  const onEvent = ({ type, buttons }: MouseEvent) => {
    if (type === 'mousemove' && buttons > 0) return
    listening.abort()
    work()
  }
  // a finger is up before the focus moves, and a video's controls keep the end of a press to themselves
  for (const type of ['pointerup', 'mouseup', 'mousemove'] as const)
    window.addEventListener(type, onEvent, { capture: true, signal: listening.signal })
}
