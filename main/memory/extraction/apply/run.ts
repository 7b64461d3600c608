import { SELF_ID } from '../../../../common/identity/vault-store.ts'
import type { EntityKind, ProposalChange } from '../../../../common/memory/proposals.ts'
import type { EvidenceRef, MemoryLanguage } from '../../../../common/memory/records.ts'
import type { PersonCandidate } from '../../../../common/memory/search.ts'
import type { TaskLine } from '../../../../common/notes/note-tasks.ts'
import { withoutBoxes } from '../../../../common/notes/note-text.ts'
import type { MemoryDb } from '../../db/memory-db.ts'
import type { ItemRow } from '../../db/row-types.ts'
import { nowIso } from '../../db/times.ts'
import type { IndexUtterance } from '../../indexing/segments.ts'
import { ProposalTexts } from '../../review/proposal-texts.ts'
import { insertAudit, type NewAudit } from '../../rows/audit.ts'
import type { NameResolver } from '../../rows/names.ts'
import type { FormerLine } from '../former-lines.ts'
import type { CommitmentMention, VerifiedQuote } from '../reply/parse-reply.ts'
import type { CommitmentCache } from './commitment-matching.ts'
import type { EarlierItem } from './earlier-reading.ts'

export interface SpeakerRosterEntry {
  speakerId: number
  label: string
  entityId: string | null
  self: boolean
}

export interface SourceMeeting {
  id: string
  title: string
  date: string
  createdAt: string | null
  roster: readonly SpeakerRosterEntry[]
  utterances: readonly IndexUtterance[]
  /** The keys under which the model was shown what is known, and the item ids. */
  refs: ReadonlyMap<string, string>
  readBefore: boolean
  /** Of a merged meeting, by line: where it was said first. */
  formerLines: ReadonlyMap<string, FormerLine>
  /** What the last reading of this meeting stored. */
  earlier: readonly EarlierItem[]
  /** By `toldKey`, what it stored or proposed from each line. */
  told: ReadonlySet<string>
}

/** What a reply is applied to, and where it came from: a meeting or a note. */
export interface ApplyContext {
  db: MemoryDb
  lang: MemoryLanguage
  names: NameResolver
  selfName: string | null
  /** Low-risk additions are written without asking. */
  autoApply: boolean
  /** "import": somebody else's meeting, taken in from a share link. */
  source: 'meeting' | 'import' | 'note'
  meeting: SourceMeeting | null
  noteId: string | null
  noteEntityId: string | null
  noteTasks: readonly TaskLine[]
  attendees: ReadonlySet<string>
  /** What the reply takes each name for, by name key. */
  kinds: ReadonlyMap<string, EntityKind>
  /** Name keys that are no known person here, though somebody may be called so. */
  things: ReadonlySet<string>
  /** Name keys of listed projects, but for those that only got another name. */
  newProjects: ReadonlySet<string>
  /** Id that was merged away → the entity that absorbed it. */
  mergedInto: ReadonlyMap<string, string>
}

export interface ApplyResult {
  appliedItems: string[]
  appliedRelations: string[]
  /** Entries that only added evidence to what was known. */
  corroborated: number
  /** Entries that a gate refused. */
  skipped: number
  /** The main proposal first, then the identity questions. */
  proposalIds: string[]
  touchedEntities: Set<string>
  touchedProjects: Set<string>
}

export interface PendingName {
  name: string
  kind: 'person' | 'org'
  evidence: EvidenceRef[]
  /** Worth proposing as a new contact. */
  strong: boolean
  fromSpeaker: boolean
}

/** One application of a reply: its context and what the phases gather. */
export interface ApplyRun extends ApplyContext {
  /** The meeting's date; now for a note. */
  observedAt: string
  result: ApplyResult
  changes: ProposalChange[]
  /** Names that nobody in the memory has, by name key. */
  pendingNames: Map<string, PendingName>
  pendingProjects: Map<string, { name: string; formerName?: string; evidence: EvidenceRef[] }>
  /** Names that fit several people, by placeholder id. */
  identityQuestions: Map<string, { name: string; candidates: PersonCandidate[]; evidence: EvidenceRef[] }>
  commitmentCache: CommitmentCache
  /** What this reply reports as kept: a like promise beside it is a new one. */
  kept: Map<CommitmentMention, ItemRow>
  /** What this reply gives another day. */
  moved: Map<CommitmentMention, ItemRow>
  /** Items that weren't learned because the user removed something that their lines said. */
  notRead: Array<{ subjectIds: readonly string[]; lines: readonly string[] }>
}

export function startRun(context: ApplyContext): ApplyRun {
  return {
    ...context,
    observedAt: context.meeting?.date || nowIso(),
    result: {
      appliedItems: [],
      appliedRelations: [],
      corroborated: 0,
      skipped: 0,
      proposalIds: [],
      touchedEntities: new Set(),
      touchedProjects: new Set(),
    },
    changes: [],
    pendingNames: new Map(),
    pendingProjects: new Map(),
    identityQuestions: new Map(),
    commitmentCache: { removed: new Set(), repeated: new Set(), tasks: new Map() },
    kept: new Map(),
    moved: new Map(),
    notRead: [],
  }
}

/** What became of one entry of the reply; undefined when there is nothing to count. */
export type Outcome = 'skipped' | 'corroborated' | undefined

export function rosterEntityId({ meeting }: ApplyContext, speakerId: number): string | null {
  const entry = meeting?.roster.find(speaker => speaker.speakerId === speakerId)
  return entry?.self ? SELF_ID : (entry?.entityId ?? null)
}

export function evidenceEntries(run: ApplyContext, quotes: readonly VerifiedQuote[]): EvidenceRef[] {
  const { meeting, noteId } = run
  return quotes.map(({ utteranceId, startSec, endSec, speakerId, label, quote }) => ({
    ...(meeting
      ? {
          meetingId: meeting.id,
          meetingTitle: meeting.title,
          meetingDate: meeting.date,
          utteranceId,
          startSec,
          endSec,
          speakerId,
          speakerLabel: label,
          speakerEntityId: rosterEntityId(run, speakerId),
        }
      : { ...NO_TRANSCRIPT_LINE, noteId }),
    quote: meeting ? quote : withoutBoxes(quote),
    verified: true,
  }))
}

/** The same quotes from where a merged meeting has them from. The user may have removed there what they tell. */
export function withFormerLines({ meeting }: ApplyContext, evidence: readonly EvidenceRef[]): EvidenceRef[] {
  const former = evidence.flatMap(line => {
    const place = meeting?.formerLines.get(line.utteranceId ?? '')
    return place ? { ...line, ...place } : []
  })
  return [...evidence, ...former]
}

export const NO_TRANSCRIPT_LINE = {
  meetingId: null,
  utteranceId: null,
  startSec: null,
  endSec: null,
  speakerId: null,
  speakerLabel: null,
  speakerEntityId: null,
}

/** The fields that every item and relation written by extraction has. */
export function provenance({ source, meeting, noteId }: ApplyContext) {
  return {
    origin: source === 'import' ? ('imported' as const) : ('ai_inferred' as const),
    sticky: false,
    createdBy: meeting ? `extraction:${meeting.id}` : `note:${noteId}`,
  }
}

/** Why a change waits, when there is no better reason: where it came from. */
export function sourceLine({ meeting, lang }: ApplyContext): string {
  return meeting ? ProposalTexts.fromMeeting(meeting.date, lang) : ProposalTexts.fromNote(lang)
}

export function auditRun(run: ApplyContext, entry: Omit<NewAudit, 'actor'>): void {
  insertAudit(run.db, { ...entry, actor: run.meeting ? 'extraction' : 'note' })
}
