import { useEffect, useState } from 'react'

/** A message that goes away by itself; a newer one starts the time again. */
export function useFlash(durationMs: number): [message: string | null, flash: (message: string) => void] {
  const [shown, setShown] = useState<{ message: string } | null>(null)
  useEffect(() => {
    if (!shown) return
    const timer = setTimeout(() => setShown(null), durationMs)
    return () => clearTimeout(timer)
  }, [shown, durationMs])
  return [shown?.message ?? null, message => setShown({ message })]
}
