import type { HistoryPassage } from '../../common/answers/citations.ts'
import type { ChatAskRequest } from '../../common/meeting-chat.ts'
import type { LookupRequest } from '../../common/memory/lookup.ts'
import type { ResearchStartRequest, ResearchTask } from '../../common/memory/research.ts'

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

/** What the meeting chat needs of the open memory. */
export interface ChatMemoryAccess {
  contextFor(request: ChatAskRequest): Promise<ChatMemory>
  startResearch(request: ResearchStartRequest): ResearchTask
  startLookup(request: LookupRequest): string
  cancelLookup(lookupId: string): boolean
}
