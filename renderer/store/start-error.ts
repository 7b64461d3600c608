import { useLayoutEffect, useState } from 'react'

const START_ERROR_EVENT = 'tavrine:start-error'

/** What went wrong while no home screen was there to say it. */
let pendingStartError: string | null = null

/** Says below the start bar why no meeting began, now or when the home screen comes back; null takes it away. */
export function reportStartError(message: string | null): void {
  pendingStartError = message
  window.dispatchEvent(new CustomEvent(START_ERROR_EVENT, { detail: message }))
}

export function useStartError(): string | null {
  const [error, setError] = useState<string | null>(null)
  useLayoutEffect(() => {
    const show = (message: string | null) => {
      pendingStartError = null
      setError(message)
    }
    const onReport = (event: Event) => show((event as CustomEvent<string | null>).detail)
    show(pendingStartError)
    window.addEventListener(START_ERROR_EVENT, onReport)
    return () => window.removeEventListener(START_ERROR_EVENT, onReport)
  }, [])
  return error
}
