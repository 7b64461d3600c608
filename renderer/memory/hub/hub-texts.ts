/*
 * Turns stored memory records into phrases for the hub. An audit entry is worded by its operation
 * if that is listed, and otherwise by matching its English summary against patterns, whose named
 * groups become the parameters of the translation. A summary that fits no pattern is shown as it
 * stands. For commitments, a separate function picks the phrase that tells which side owes.
 */
import { SELF_ID } from '../../../common/identity/vault-store.ts'
import type { MemoryAuditEntry, MemoryItem } from '../../../common/memory/records.ts'
import { shownName } from '../../speakers/shown-name.ts'
import type { TextKey } from '../../texts/dictionary.ts'
import type { Translate } from '../../texts/language.tsx'

/** The first that matches wins. */
const changeTexts: Array<[pattern: RegExp, text: TextKey]> = [
  [/^Read (?<title>.+): (?<memories>\d+) memories, (?<review>\d+) for review$/s, 'memory.hub.changeRead'],
  [/^Unlinked (?<name>.+) from (?<count>\d+) meetings$/s, 'memory.hub.changeUnlinkedMeetings'],
  [/^Removed memory derived from a deleted meeting$/, 'memory.hub.changePurged'],
  [/^Linked (?<name>.+)$/s, 'memory.hub.changeLinked'],
  [/^Unlinked (?<name>.+)$/s, 'memory.hub.changeUnlinked'],
  [/^Removed (?<name>.+) from Contacts$/s, 'memory.hub.changeHidden'],
  [/^Restored (?<name>.+)$/s, 'memory.hub.changeRestored'],
  [/^Deleted what the AI learned about .+$/s, 'memory.hub.changeForgotten'],
  [/^Merged (?<name>.+) into .+$/s, 'memory.changed.merged'],
  [/^Rejected: (?<what>.+)$/s, 'memory.changed.rejected'],
  [/^(?:Mark done|完了にする): (?<what>.+)$/s, 'memory.changed.done'],
]

/** What was done to a record, whose entry otherwise holds its words alone. */
const recordTexts: Partial<Record<string, TextKey>> = {
  create_item: 'memory.changed.learned',
  create_item_history: 'memory.changed.learned',
  set_fact: 'memory.changed.learned',
  accept_create_item: 'memory.changed.added',
  accept_supersede_item: 'memory.changed.edited',
  update_item: 'memory.changed.edited',
  complete_item: 'memory.changed.done',
  retract_wrong: 'memory.changed.wrong',
  retract_outdated: 'memory.changed.outdated',
  delete_item: 'memory.changed.deleted',
  delete_fact: 'memory.changed.deleted',
  add_note: 'memory.changed.added',
  delete_note: 'memory.changed.deleted',
  create_relation: 'memory.changed.added',
  add_relationship: 'memory.changed.added',
  accept_create_relation: 'memory.changed.added',
  update_relation: 'memory.changed.edited',
  end_relation: 'memory.changed.ended',
  delete_relation: 'memory.changed.deleted',
}

export function changeText({ op, actor, summary: stored }: MemoryAuditEntry, t: Translate): string {
  const summary = shownName(stored)
  const text = recordTexts[op]
  // For an operation that is not in the table, the summary is a whole sentence rather than the
  // words of a record, so it goes to the patterns.
  if (!text) return hubChangeText(summary, t)
  // What the user entered was not learned: create_item reads as added when the actor is 'user',
  // and as learned for any other actor.
  return t(text === 'memory.changed.learned' && actor === 'user' ? 'memory.changed.added' : text, {
    what: summary,
  })
}

/** The audit log is written in English; its usual entries are translated. */
export function hubChangeText(summary: string, t: Translate): string {
  const known = changeTexts.find(([pattern]) => pattern.test(summary))
  if (!known) return summary
  // Groups are undefined for a pattern that names none, hence the empty object. Two counts become
  // numbers, the rest stays text: "Read Q1: plan: 3 memories, 1 for review" gives title "Q1:
  // plan", review "1" and memories 3. A count of "0" survives the checks below, as a non-empty
  // string is truthy.
  const { memories, count, ...words } = known[0].exec(summary)?.groups ?? {}
  return t(known[1], {
    ...words,
    ...(memories && { memories: Number(memories) }),
    ...(count && { count: Number(count) }),
  })
}

/** Who owes whom, when a commitment is between the user and its subject. */
export function counterpartText({ subjectId, ownerId, counterpartyId }: MemoryItem): TextKey | null {
  // With the user as subject, or a subject that is still ambiguous, there is no definite other
  // side to name.
  if (subjectId === SELF_ID || subjectId.startsWith('ambiguous:')) return null
  // The user owes the subject if no counterparty is given or it is the subject; a promise to some
  // third person gets no phrase.
  if (ownerId === SELF_ID) return !counterpartyId || counterpartyId === subjectId ? 'memory.hub.youOwe' : null
  return ownerId === subjectId ? 'memory.hub.theyOwe' : null
}
