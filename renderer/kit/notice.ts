import { usePassing } from './passing.ts'

/** A line that tells what just happened. Its Undo and its timer go when another notice replaces it. */
export interface Notice {
  text: string
  shownMs: number
  undo?: () => Promise<void>
}

export type Notify = (notice: Notice | null) => void

export const useNotice = () => usePassing<Notice>(notice => notice.shownMs)
