import type { Epistemic, ItemKind, RelationType } from '../../../../common/memory/records.ts'

/** Words that were found in the transcript line which the model pointed to. */
export interface VerifiedQuote {
  utteranceId: string
  speakerId: number
  label: string
  startSec: number
  endSec: number
  quote: string
}

export interface ExtractedItem {
  kind: ItemKind
  epistemic: Epistemic
  subject: string
  predicate: string
  statement: string
  object: string | null
  owner: string | null
  counterparty: string | null
  due: string | null
  project: string | null
  /** The key under which the prompt showed what another meeting said of the same thing: "K3". */
  known: string | null
  validFrom: string | null
  confidence: number
  evidence: VerifiedQuote[]
}

export interface ExtractedRelation {
  from: string
  to: string
  type: RelationType
  role: string | null
  context: string | null
  validFrom: string | null
  validTo: string | null
  evidence: VerifiedQuote[]
}

export interface ExtractedPerson {
  name: string
  speaker: number | null
  org: string | null
  evidence: VerifiedQuote[]
}

/** An earlier promise that was delivered or chased. */
export interface CommitmentMention {
  statement: string
  owner: string | null
  /** The key under which the prompt showed the promise: "C3". */
  ref: string | null
  /** The new date of a promise that was moved. */
  due: string | null
  evidence: VerifiedQuote[]
}

/** An earlier promise that nobody waits for any more. */
export interface Withdrawal extends CommitmentMention {
  /** Who does it instead. */
  by: string | null
}

export interface ExtractedProject {
  name: string
  /** What it was called until this meeting. */
  formerly: string | null
  evidence: VerifiedQuote[]
}

/** What the model found in a meeting or a note, after every quote was checked. Dates may be partial, or "now". */
export interface ExtractionReply {
  items: ExtractedItem[]
  relations: ExtractedRelation[]
  people: ExtractedPerson[]
  /** Tells them from the people among the names of the other lists. */
  organizations: string[]
  projects: ExtractedProject[]
  completions: CommitmentMention[]
  reminders: CommitmentMention[]
  withdrawn: Withdrawal[]
  gists: Array<{ speaker: number; gist: string }>
}

export const minExtractionConfidence = 0.6
