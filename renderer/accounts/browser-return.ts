import { useEffect, useRef } from 'react'

/** Opening the browser takes the focus away and may give it back for a moment. */
const EARLIEST_RETURN_MS = 10_000

/**
 * What goes on in the browser can end there without a word. So the user who comes back to the window after a while
 * gets the waiting buttons back. Returns a function that notes the start, or with false its end.
 */
export function useBrowserReturn(onReturn: () => void): (started: boolean) => void {
  const startedAt = useRef(0)
  const latest = useRef(onReturn)
  latest.current = onReturn
  useEffect(() => {
    const onFocus = () => {
      if (!startedAt.current || Date.now() - startedAt.current < EARLIEST_RETURN_MS) return
      startedAt.current = 0
      latest.current()
    }
    window.addEventListener('focus', onFocus)
    return () => window.removeEventListener('focus', onFocus)
  }, [])
  return started => {
    startedAt.current = started ? Date.now() : 0
  }
}
