/*
 * Has the model read a changed note and stores what it states as a proposal for the user.
 * runNoteExtraction compares a stored fingerprint, withdraws outdated questions, asks the model
 * through proposeFromNote and then saves the new fingerprint. The model's answer takes time, so
 * the note is read again afterwards, and an answer to an older text is dropped.
 */
import { hash64 } from '../../../common/memory/hash64.ts'
import type { MemoryProposal } from '../../../common/memory/proposals.ts'
import type { EvidenceRef } from '../../../common/memory/records.ts'
import { parseTaskLines } from '../../../common/notes/note-tasks.ts'
import { noteTextWithBoxes, withoutBoxes } from '../../../common/notes/note-text.ts'
import { tokenOverlap } from '../../../common/search/tokenize.ts'
import type { MemoryContext } from '../context/context.ts'
import type { MemoryDb } from '../db/memory-db.ts'
import { getMeta, setMeta } from '../db/meta.ts'
import type { NoteRow } from '../db/row-types.ts'
import { dayOf } from '../db/times.ts'
import { applyExtraction } from '../extraction/apply/apply-extraction.ts'
import { readExtraction } from '../extraction/reply/parse-reply.ts'
import { buildNoteExtractionPrompt } from '../prompts/note-extraction-prompt.ts'
import { withoutDue } from '../review/accept-items.ts'
import { listEntityRows } from '../rows/entities.ts'
import { getNoteRow } from '../rows/notes.ts'
import { changesOf, getProposalRow, proposalView, quotedId, saveChanges } from '../rows/proposals.ts'
import { editWaitingChanges } from '../rows/waiting-changes.ts'
import { promiseTerms, SAME_PROMISE } from '../rules/promise-terms.ts'
import { mayBeSamePromise } from '../rules/same-promise.ts'

/** Proposes what a changed note states; a text that was read before costs no request. */
export async function runNoteExtraction(ctx: MemoryContext, noteId: string): Promise<void> {
  const { db } = ctx
  const note = getNoteRow(db, noteId)
  const text = note && noteTextWithBoxes(note)
  const marker = `note_extracted:${noteId}`
  if (!note || !text || note.deleted_at || getMeta(db, marker) === stateOf(db, note)) return
  // Must come before the request, since the note's row may point to another proposal afterwards.
  withdrawQuestions(db, note)
  await proposeFromNote(ctx, noteId, note.text.trim(), note.entity_id)
  // The row is read again because proposeFromNote may have linked a new proposal, which is part of
  // the fingerprint. If the text changed meanwhile or the request failed, no marker is set and the
  // next run reads the note again.
  if (isCurrent(db, noteId, text)) setMeta(db, marker, stateOf(db, getNoteRow(db, noteId)!))
  ctx.emitChanged([note.entity_id])
}

/** They are asked anew, but for the tick of a task that was deleted since. One in like words is the same, reworded. */
function withdrawQuestions(db: MemoryDb, { id, text, proposal_id }: NoteRow): void {
  // one that waits beside answered ones isn't asked anew, but goes with its line
  const isGone = ({ noteId, quote }: EvidenceRef) =>
    noteId === id && !text.includes(withoutDue(withoutBoxes(quote)))
  // A change without evidence stays: every() is true for an empty list and would withdraw it too.
  editWaitingChanges(db, quotedId(id), change =>
    change.action === 'create_item' && change.evidence.length > 0 && change.evidence.every(isGone)
      ? []
      : change,
  )
  const proposal = getProposalRow(db, proposal_id ?? '')
  // Answered proposals are left alone.
  if (proposal?.status !== 'pending') return
  const isLike = (quote: string) => (line: string) =>
    tokenOverlap(promiseTerms(quote, []), promiseTerms(line, [])) >= SAME_PROMISE &&
    mayBeSamePromise({ text: quote }, { text: line })
  // Lines are compared one by one, so a reworded task counts as still there and its tick is asked
  // anew from the new wording. A task with no similar line left can't be found by reading the text
  // again, so its tick has to be kept here.
  const isDeleted = ({ quote }: EvidenceRef) => !text.split('\n').some(isLike(quote))
  const kept = changesOf(proposal).filter(
    ({ action, evidence }) => action === 'complete_item' && evidence.length > 0 && evidence.every(isDeleted),
  )
  if (kept.length > 0) saveChanges(db, proposal.id, kept)
  else db.run(`UPDATE proposals SET status = 'expired' WHERE id = ?`, proposal.id)
}

/** Another computer may have read another text since, and asked or withdrawn something: then this one is news again. */
function stateOf(db: MemoryDb, note: NoteRow): string {
  const isWithdrawn = getProposalRow(db, note.proposal_id ?? '')?.status === 'expired'
  // If the same text is read but proposal p7 has expired elsewhere, the end changes from "p7
  // false" to "p7 true", and the hash no longer matches the marker.
  return hash64(`${noteTextWithBoxes(note)}\n${note.proposal_id} ${isWithdrawn}`)
}

/** Null when the note states nothing new, or was changed or deleted while the model read it. */
export async function proposeFromNote(
  ctx: MemoryContext,
  noteId: string,
  submitted: string,
  entityId: string | null,
): Promise<MemoryProposal | null> {
  const { db } = ctx
  // The caller must make sure that the note exists.
  const note = getNoteRow(db, noteId)!
  const noteText = noteTextWithBoxes(note)
  const prompt = buildNoteExtractionPrompt({
    ownerName: ctx.identity.store.profile?.name || null,
    entityName: entityId && ctx.names().name(entityId),
    entityId,
    knownEntities: listEntityRows(db),
    noteText,
    // "tomorrow" counts from the day on which it was written
    today: dayOf(note.updated_at),
  })
  const answer = await ctx.llm.complete({
    ...prompt,
    task: 'note_extraction',
    ref: noteId,
    maxTokens: 3_000,
    effort: 'low',
    signal: ctx.signal,
  })
  if (!isCurrent(db, noteId, noteText)) return null
  // The whole note poses as a single utterance, so the reader for transcript replies can check it;
  // the speaker and times are only fillers.
  const reply = readExtraction(answer.text, {
    utterances: [{ id: noteId, speakerId: -1, label: 'Note', text: noteText, start: 0, end: 0 }],
  })
  // The proposal, its original text and the note's link to it are stored together or not at all.
  return db.tx(() => {
    const noteTasks = parseTaskLines(note.markdown ?? note.text)
    const read = { source: 'note', noteId, noteEntityId: entityId, noteTasks } as const
    const [proposalId] = applyExtraction(ctx, read, reply).proposalIds
    if (!proposalId) return null
    // COALESCE keeps a contact that the extraction has already set, and uses the note's own only
    // where there is none.
    db.run(
      'UPDATE proposals SET original_text = ?, entity_id = COALESCE(entity_id, ?) WHERE id = ?',
      submitted,
      entityId,
      proposalId,
    )
    db.run('UPDATE notes SET proposal_id = ? WHERE id = ?', proposalId, noteId)
    return proposalView(getProposalRow(db, proposalId)!)
  })
}

/**
 * False for a missing or deleted note as well as for another text.
 */
function isCurrent(db: MemoryDb, noteId: string, text: string): boolean {
  const note = getNoteRow(db, noteId)
  return note !== undefined && !note.deleted_at && noteTextWithBoxes(note) === text
}
