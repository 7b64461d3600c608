import { create } from 'zustand'
import { resetOnAccountChange } from '../bridge/account.ts'

export interface SummaryState {
  writing: boolean
  error: string | null
}

/** By meeting: one may still be written while the user reads another. */
export const useSummaries = create<Record<string, SummaryState>>()(() => ({}))

resetOnAccountChange(useSummaries)
