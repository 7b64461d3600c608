import type { Citation, NoteCitation, SearchCoverage, SearchStatus } from './search.ts'

/** What an answer from the memory brings besides its text. */
export interface HomeAnswerExtras {
  citations: Citation[]
  noteCitations: NoteCitation[]
  coverage: SearchCoverage
  resultStatus: SearchStatus
  researchTaskId: string | null
  researchSuggestion: string | null
  /** The same question about another person of the name that was asked about. */
  otherPerson: { name: string; detail: string | null; question: string } | null
}

/** What the page shows with an answer for as long as the conversation is kept. */
export type AnswerExtras = Partial<Omit<HomeAnswerExtras, 'researchTaskId'>>
