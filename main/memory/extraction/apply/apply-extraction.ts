/*
 * Carries a parsed extraction reply into memory for one meeting or note. It builds a run that
 * holds the read context, the lookups and the result, then passes the reply's entries through a
 * fixed series of steps. The steps share the run: they write directly, count their outcomes in its
 * result, or leave changes on it for the user to decide. Those changes become a single proposal at
 * the end, so it has to be written after the last step.
 */
import { normalizeNameKey } from '../../../../common/identity/name-key.ts'
import { SELF_ID } from '../../../../common/identity/vault-store.ts'
import { distinctValues } from '../../../../common/values.ts'
import { holdersOfFormerIds } from '../../contacts/follow-identity.ts'
import type { MemoryContext } from '../../context/context.ts'
import { ProposalTexts } from '../../review/proposal-texts.ts'
import { insertProposal } from '../../rows/proposals.ts'
import type { ExtractionReply } from '../reply/parse-reply.ts'
import { notAskedYet } from './asked-before.ts'
import {
  applyCompletion,
  applyReminder,
  applyWithdrawal,
  moveDueDates,
  noteKeptPromises,
} from './commitments.ts'
import { isBlockedSubject } from './gates.ts'
import { applyItems, keepFormerWords } from './items.ts'
import { askWhoIsMeant, listedKinds, listedThings, noteListedNames, proposeNewEntities } from './new-names.ts'
import { followTasks, withdrawOlderCopies } from './note-tasks.ts'
import { applyRelation, jobsToldOnce } from './relations.ts'
import {
  type ApplyContext,
  type ApplyResult,
  type ApplyRun,
  type Outcome,
  rosterEntityId,
  startRun,
} from './run.ts'

type ReadSource = Pick<ApplyContext, 'source'> &
  Partial<Pick<ApplyContext, 'meeting' | 'noteId' | 'noteEntityId' | 'noteTasks'>>

/**
 * Turns a checked reply into memory, inside the caller's transaction. What is safe and new is written, what is
 * known gains evidence, and the rest waits in proposals. What the user removed stays away.
 */
export function applyExtraction(ctx: MemoryContext, read: ReadSource, given: ExtractionReply): ApplyResult {
  const { store } = ctx.identity
  const present = [read.noteEntityId, ...(read.meeting?.roster ?? []).map(({ entityId }) => entityId)]
  // The null and empty defaults come before the spread of read, so a meeting read supplies its
  // meeting and a note read its note fields, while the rest stay at their defaults. Projects with
  // a former name are renames and don't count as new.
  const run = startRun({
    ...ctx.readCtx(),
    selfName: store.profile?.name || null,
    autoApply: ctx.settings.autoApplyLowRisk,
    attendees: new Set(distinctValues(present)),
    kinds: listedKinds(given),
    things: listedThings(given),
    newProjects: new Set(
      given.projects.filter(({ formerly }) => !formerly).map(({ name }) => normalizeNameKey(name)),
    ),
    mergedInto: holdersOfFormerIds(store),
    meeting: null,
    noteId: null,
    noteEntityId: null,
    noteTasks: [],
    ...read,
  })
  const { result } = run
  // An entry without an outcome isn't counted. Gists, for example, return nothing and so don't
  // show in the result.
  const phase = <Entry>(entries: Entry[], apply: (run: ApplyRun, entry: Entry) => Outcome) => {
    for (const entry of entries) {
      const outcome = apply(run, entry)
      if (outcome) result[outcome]++
    }
  }
  // Only a note has its tasks followed, and the steps below read this adjusted reply. The kinds,
  // things and new projects in the run were still taken from the reply as given.
  const reply = run.noteId ? followTasks(run, given) : given
  moveDueDates(run, reply)
  noteKeptPromises(run, reply.completions)
  for (const outcome of applyItems(run, reply.items)) if (outcome) result[outcome]++
  phase(jobsToldOnce(run, reply), applyRelation)
  keepFormerWords(run)
  noteListedNames(run, reply)
  proposeNewEntities(run)
  phase(reply.completions, applyCompletion)
  phase(reply.reminders, applyReminder)
  phase(reply.withdrawn, applyWithdrawal)
  phase(reply.gists, storeGist)
  result.proposalIds.push(...writeProposal(run), ...askWhoIsMeant(run))
  return result
}

/** The prompt numbers the speakers from 1, as their labels do. */
function storeGist(run: ApplyRun, { speaker, gist }: ExtractionReply['gists'][number]): Outcome {
  // Speaker 1 is roster index 0. A speaker without a known entity, the user, and blocked subjects
  // get no gist.
  const entityId = rosterEntityId(run, speaker - 1)
  if (!entityId || entityId === SELF_ID || isBlockedSubject(run, entityId)) return
  run.db.run(
    `UPDATE meeting_entities SET gist = ? WHERE meeting_id = ? AND entity_id = ? AND role = 'attendee'`,
    gist,
    run.meeting?.id,
    entityId,
  )
}

function writeProposal(run: ApplyRun): string[] {
  const { db, meeting, noteId, noteEntityId, lang } = run
  // Questions that were put before are dropped first. If none remain, no proposal is written, so
  // the user isn't shown an empty one.
  const changes = notAskedYet(run, run.changes)
  if (changes.length === 0) return []
  // Runs before the insert, so the proposal about to be written can't be taken for one of the
  // older copies.
  if (noteId) withdrawOlderCopies(run, changes)
  const about = meeting
    ? ({
        source: 'meeting',
        sourceRef: meeting.id,
        title: ProposalTexts.meetingUpdatesTitle(meeting.title, lang),
      } as const)
    : ({
        source: 'note',
        sourceRef: noteId,
        title: ProposalTexts.noteTitle(run.names.name(noteEntityId), lang),
      } as const)
  return [insertProposal(db, { ...about, entityId: noteEntityId, changes }).id]
}
