/*
 * Decides whether the losing side of a merged record is worth showing to the user, and stores it
 * if so. keepLostVersion picks by kind: a note becomes a second note, and a sticky item becomes a
 * proposal against the item that was kept. Both helpers may still decline, and then nothing is
 * written and undefined is returned.
 */
import type { MemoryLanguage } from '../../../common/memory/records.ts'
import { conflictCopyOf, noteVersion } from '../../../common/notes/note-conflict.ts'
import { noteMarkdownToPlainText, sameNoteContent } from '../../../common/notes/note-text.ts'
import type { MemoryDb } from '../../memory/db/memory-db.ts'
import type { ItemRow, NoteRow } from '../../memory/db/row-types.ts'
import { ProposalTexts } from '../../memory/review/proposal-texts.ts'
import { insertNote } from '../../memory/rows/notes.ts'
import { insertProposal } from '../../memory/rows/proposals.ts'
import { proposedItemOf } from '../../memory/rows/record-views.ts'
import { newChange } from '../../memory/rows/waiting-changes.ts'
import { type Payload, partOf } from './kinds.ts'
import { WHOLE } from './stamps.ts'

export interface LostVersion {
  kind: string
  lost: Payload
  /** Null when the record is deleted. */
  kept: Payload | null
  /** What was lost of it. */
  parts: string[]
}

type KeptRecord = { kind: string; id: string } | undefined
type Keep<Row> = (db: MemoryDb, lost: Row, kept: Row | null, lang: MemoryLanguage) => KeptRecord

/** Puts what lost where the user finds it, and returns the record that it made for that. */
export function keepLostVersion(
  db: MemoryDb,
  { kind, lost, kept, parts }: LostVersion,
  lang: MemoryLanguage,
): KeptRecord {
  // WHOLE among the parts counts as a loss of whichever field is asked about.
  const isLost = (...names: string[]) => [...names, WHOLE].some(name => parts.includes(name))
  if (kind === 'note' && isLost('text', 'title'))
    return copyNote(db, lost as NoteRow, kept as NoteRow | null, lang)
  // only the user's own words are worth a question
  if (kind === 'item' && lost.sticky && isLost('statement', 'due_date')) {
    // Fields that belong together move together. If only "statement" was lost, object_text,
    // predicate and dedupe_key also come from the losing version, while due_date stays as it was
    // kept.
    const own = Object.entries(lost).filter(([field]) => isLost(partOf(kind, field)))
    const wanted = { ...kept, ...Object.fromEntries(own) }
    return proposeItem(db, wanted as ItemRow, kept as ItemRow | null, lang)
  }
}

/** Notes are written by hand, so the version that loses lives on as a note of its own. */
const copyNote: Keep<NoteRow> = (db, lost, kept, lang) => {
  const [lostVersion, keptVersion] = [noteVersion(lost), noteVersion(kept)]
  // Equal content needs no copy as long as the kept note still exists. If that one is deleted, the
  // copy is made even when the text is the same.
  if (lostVersion.deleted || (!keptVersion.deleted && sameNoteContent(lostVersion, keptVersion))) return
  const { title, markdown, projectId } = conflictCopyOf(lostVersion, lang)
  const text = noteMarkdownToPlainText(markdown)
  const source = lost.source ?? 'memory'
  const { id } = insertNote(db, { entityId: lost.entity_id, text, markdown, title, projectId, source })
  return { kind: 'note', id }
}

const proposeItem: Keep<ItemRow> = (db, lost, kept, lang) => {
  // A deleted item arrives here as null, so it ends here too, like one that is no longer active.
  if (kept?.status !== 'active') return
  const { id, subject_id, statement, due_date } = kept
  const isReworded = lost.statement !== statement
  // With the same wording, only a different due date is worth asking about. One that was merely
  // removed is not.
  if (!isReworded && (!lost.due_date || lost.due_date === due_date)) return
  // When both wording and date differ, the summary names the wording, and the date still travels
  // in the item.
  const change = newChange({
    action: 'supersede_item',
    summary: isReworded
      ? ProposalTexts.addItem(lost.statement)
      : ProposalTexts.newDueDate(statement, due_date, lost.due_date!, lang),
    reason: ProposalTexts.reasonConflict(lang),
    consequential: true,
    item: { ...proposedItemOf(lost), subjectId: subject_id, dueDate: lost.due_date },
    targetItemId: id,
  })
  const title = ProposalTexts.addItem(statement)
  const about = { source: 'meeting', sourceRef: null, entityId: subject_id } as const
  return { kind: 'proposal', id: insertProposal(db, { ...about, title, changes: [change] }).id }
}
