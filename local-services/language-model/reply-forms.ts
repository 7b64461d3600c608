import type { ModelRequest } from './model-request.ts'
import { contactOps, contactRemovals, meetingSelection } from './replies/contacts.ts'
import { entitySummary, extraction, noteExtraction } from './replies/extraction.ts'
import { general } from './replies/general.ts'
import { homeAnswer } from './replies/home-answer/answer.ts'
import { meetingChat, suggestions } from './replies/meeting-chat.ts'
import { finalNotes, rollingNotes } from './replies/meeting-notes.ts'
import { noteSuggestions } from './replies/note-suggestions.ts'
import { lookup, researchPlan, researchRead, researchSynthesis } from './replies/research.ts'
import { summary } from './replies/summary.ts'
import { title } from './replies/title.ts'
import { itemTranslation, liveTranslation } from './replies/translation.ts'

/** One kind of request and the form in which the application expects its answer. */
export interface ReplyForm {
  /** By which tests script a reply for it. */
  name: string
  asks: (request: ModelRequest) => boolean
  reply: (request: ModelRequest) => string
  /** A person reads the reply, so a line is added that says rules wrote it. */
  isProse?: (request: ModelRequest) => boolean
  /** Rules can't do it: refused, except in tests. */
  needsModel?: boolean
}

/** The first that fits answers; the last fits everything. */
export const replyForms: ReplyForm[] = [
  extraction,
  noteExtraction,
  noteSuggestions,
  entitySummary,
  homeAnswer,
  researchPlan,
  researchRead,
  researchSynthesis,
  lookup,
  contactOps,
  contactRemovals,
  meetingSelection,
  meetingChat,
  suggestions,
  rollingNotes,
  finalNotes,
  liveTranslation,
  itemTranslation,
  summary,
  title,
  general,
]
