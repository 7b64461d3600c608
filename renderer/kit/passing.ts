import { useCallback, useEffect, useState } from 'react'

/** What shows for a moment and goes by itself; setting it again, also to the same, starts the time anew. */
export function usePassing<Value>(shownMs: number | ((value: Value) => number)) {
  const [shown, setShown] = useState<{ value: Value } | null>(null)
  useEffect(() => {
    if (!shown) return
    const ms = typeof shownMs === 'number' ? shownMs : shownMs(shown.value)
    const timer = setTimeout(() => setShown(null), ms)
    return () => clearTimeout(timer)
  }, [shown])
  const show = useCallback((value: Value | null) => setShown(value === null ? null : { value }), [])
  return [shown?.value ?? null, show] as const
}

/** What was typed, once the user pauses; an emptied field counts at once. */
export function useTyped(typed: string, pauseMs: number): string {
  const [settled, setSettled] = useState(typed)
  useEffect(() => {
    const timer = setTimeout(() => setSettled(typed), typed ? pauseMs : 0)
    return () => clearTimeout(timer)
  }, [typed, pauseMs])
  return settled
}
