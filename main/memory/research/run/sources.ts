import type { MemoryItem } from '../../../../common/memory/records.ts'
import type { Citation, SearchRequest, SearchResult } from '../../../../common/memory/search.ts'
import type { SegmentPassage } from '../../search/passages/segment-rows.ts'

/** What a research run reads of the memory. */
export interface ResearchSources {
  search(request: SearchRequest): Promise<SearchResult>
  knownNames(): string[]
  resolveNames(names: string[]): string[]
  ownerName(): string | null
  likelyDoneCommitments(): MemoryItem[]
  /** By item id: the passage that shows the commitment delivered. */
  deliveryPassages(itemIds: string[]): Map<string, SegmentPassage & { quote: string }>
  /** The meetings of "this week", newest first, for a question that asks for nothing in particular. */
  meetingsOfPeriod(question: string): Promise<string[]>
  /** Up to `count` passages, evenly spread over a meeting. */
  spreadSegments(meetingId: string, count: number): SegmentPassage[]
  /** The citations with the ids of their transcript lines. */
  citedUtterances(citations: readonly Citation[]): Promise<Citation[]>
  /** The segment's text with the one before and the one after it. */
  widenedText(rid: number): string
}
