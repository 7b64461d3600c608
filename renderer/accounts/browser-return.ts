import { useRef } from 'react'
import { useWindowEvent } from '../kit/behaviour/window-event.ts'

/** Opening the browser takes the focus away and may give it back for a moment. */
const EARLIEST_RETURN_MS = 10_000

/**
 * What goes on in the browser can end there without a word. So the user who comes back to the window after a while
 * gets the waiting buttons back. Returns a function that notes the start, or with false its end.
 */
export function useBrowserReturn(onReturn: () => void): (started: boolean) => void {
  const startedAt = useRef(0)
  useWindowEvent('focus', () => {
    if (!startedAt.current || Date.now() - startedAt.current < EARLIEST_RETURN_MS) return
    startedAt.current = 0
    onReturn()
  })
  return started => {
    startedAt.current = started ? Date.now() : 0
  }
}
