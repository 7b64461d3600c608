import type { HistoryPassage } from '../../common/answers/citations.ts'

/** What the user's memory adds to one question. */
export interface ChatMemory {
  /** Text for the prompt. */
  block: string
  /** The passages that the block cites. */
  history: HistoryPassage[]
  cacheBlock1: boolean
  /** The question is about earlier meetings. */
  needed: boolean
}

export const NO_MEMORY: ChatMemory = { block: '', history: [], cacheBlock1: false, needed: false }
