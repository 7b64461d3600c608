import { useEffect, useState } from 'react'

/** A line that tells what just happened. Its Undo and its timer go when another notice replaces it. */
export interface Notice {
  text: string
  shownMs: number
  undo?: () => Promise<void>
}

export type Notify = (notice: Notice | null) => void

export function useNotice(): [Notice | null, Notify] {
  const [notice, setNotice] = useState<Notice | null>(null)
  useEffect(() => {
    if (!notice) return
    const timer = setTimeout(() => setNotice(null), notice.shownMs)
    return () => clearTimeout(timer)
  }, [notice])
  return [notice, setNotice]
}
