import { normalizeNameKey } from '../../../../common/identity/name-key.ts'
import type { ProposalChange } from '../../../../common/memory/proposals.ts'
import type { EvidenceRef } from '../../../../common/memory/records.ts'
import { distinctValues } from '../../../../common/values.ts'
import type { MemoryDb } from '../../db/memory-db.ts'
import type { ProposalRow } from '../../db/row-types.ts'
import { quoteFoundIn } from '../../prompts/quotes.ts'
import type { NameResolver } from '../../rows/names.ts'
import { changesOf, isUndecided, quotedId } from '../../rows/proposals.ts'
import { areOnOtherProjects } from '../../rows/relations.ts'
import { promiseTerms } from '../../rules/promise-terms.ts'
import type { ApplyRun } from './run.ts'

/** A second reading doesn't ask again what the user has answered, or for a meeting began to answer. */
export function notAskedYet(
  { db, names, meeting, noteId }: ApplyRun,
  changes: ProposalChange[],
): ProposalChange[] {
  if (changes.length === 0) return changes
  if (!meeting) {
    const answers = answersFor(db, noteId)
    const isOver = (answer: ProposalChange, i: number) =>
      answers.slice(i).some(later => isDoneSince(answer, later))
    return changes.filter(
      change =>
        !answers.some(
          (other, i) =>
            isAnswered(change, other) && !isOver(other, i) && !isAddition(names, change, other, answers),
        ),
    )
  }
  const asked = db
    .all<ProposalRow>(
      `SELECT * FROM proposals WHERE source <> 'note_suggestion' AND (source_ref = ? OR instr(changes_json, ?))`,
      meeting.id,
      quotedId(meeting.id),
    )
    .flatMap(row =>
      changesOf(row).filter(
        ({ evidence }) =>
          row.source_ref === meeting.id || evidence.some(entry => entry.meetingId === meeting.id),
      ),
    )
  return changes.filter(
    change => !asked.some(other => isSameQuestion(change, other)) && !isUnwantedNewcomer(db, change),
  )
}

/** What the user has decided about a note, oldest first. */
export function answersFor(db: MemoryDb, noteId: string | null): ProposalChange[] {
  return (
    db
      .all<ProposalRow>(
        `SELECT * FROM proposals WHERE source = 'note' AND source_ref = ? ORDER BY created_at`,
        noteId,
      )
      // what still waits in one that was half answered isn't asked twice
      .flatMap(row => changesOf(row).filter(change => row.status === 'partial' || !isUndecided(change)))
  )
}

export const isMarkedDone = ({ action, decision }: ProposalChange) =>
  action === 'complete_item' && decision === 'accepted'

/** Whether the task that was accepted then is done by now: if it stands there open again, it is a new one. */
function isDoneSince({ action, decision, evidence }: ProposalChange, later: ProposalChange): boolean {
  if (action !== 'create_item' || decision === 'rejected' || !isMarkedDone(later)) return false
  const [accepted, ticked] = [evidence, later.evidence].map(([said]) => withoutDue(said?.quote ?? ''))
  return isSameQuote(ticked!, accepted!)
}

/** Every meeting that names somebody new asks about them, whom the user may have rejected after another. */
function isUnwantedNewcomer(db: MemoryDb, { action, relation, summary }: ProposalChange): boolean {
  if (action !== 'create_entity' && !relation?.fromId.startsWith('name:')) return false
  const query = `SELECT * FROM proposals WHERE source = 'meeting' AND instr(changes_json, ?)`
  return db
    .all<ProposalRow>(query, quotedId(summary))
    .flatMap(changesOf)
    .some(other => other.decision === 'rejected' && other.summary === summary)
}

/** The summary holds the model's words, which are others each time. */
function isSameQuestion(a: ProposalChange, b: ProposalChange): boolean {
  if (a.action !== b.action || areOnOtherProjects(a.relation, b.relation)) return false
  if (a.summary === b.summary) return true
  if (a.action === 'resolve_identity')
    return normalizeNameKey(a.entity?.name ?? '') === normalizeNameKey(b.entity?.name ?? '')
  const target = a.targetItemId ?? a.targetRelationId
  if (target && target === (b.targetItemId ?? b.targetRelationId))
    return a.action === 'complete_item' || shareLine(a, b)
  if (a.action === 'supersede_item' && a.item?.subjectId === b.item?.subjectId)
    return a.item?.predicate === b.item?.predicate && shareLine(a, b)
  return Boolean(
    a.relation &&
      a.relation.type === b.relation?.type &&
      (a.relation.toId ?? a.relation.toName) === (b.relation.toId ?? b.relation.toName) &&
      shareLine(a, b),
  )
}

/** Of a note that was edited: what the user rejected isn't asked in another form, nor what they accepted in other words. */
function isAnswered(change: ProposalChange, answered: ProposalChange): boolean {
  if (areOnOtherProjects(change.relation, answered.relation)) return false
  const isSameText = change.evidence.every(({ quote }) =>
    answered.evidence.some(other => isSameQuote(quote, other.quote)),
  )
  // without a date of the task's own, "tomorrow" is another day each time the note is read
  const isSameDay =
    isSameText ||
    change.item?.dueDate === answered.item?.dueDate ||
    !change.evidence.some(({ quote }) => dueIn(quote))
  const isSame =
    isSameDay &&
    change.action === answered.action &&
    change.summary === answered.summary &&
    change.targetItemId === answered.targetItemId
  // the date of a task may move to and fro
  if (change.action === 'supersede_item' && change.item?.kind === 'commitment')
    return isSame && answered.decision === 'rejected'
  if (isSame) return true
  const [ids, answeredIds] = [change, answered].map(({ item, relation }) =>
    distinctValues([item?.subjectId ?? item?.subjectName, relation?.fromId, relation?.toId]),
  )
  const isSameForm =
    change.item?.predicate === answered.item?.predicate && change.relation?.type === answered.relation?.type
  return (
    (answered.decision === 'rejected' || isSameForm) &&
    ids!.some(id => answeredIds!.includes(id)) &&
    isSameText
  )
}

const LISTS = /[,、・とや]|\b(?:and|und|or|oder)\b/
/** 卵 is a single character, which is no term. */
const wordsOf = (text: string) => {
  const words = [...promiseTerms(text, []), ...(text.match(/\d+/g) ?? [])]
  return words.length > 0 ? words : [text]
}

/** Whether a sentence that was answered goes on with something else: "nuts and eggs", not "all nuts". */
function isAddition(
  names: NameResolver,
  change: ProposalChange,
  answered: ProposalChange,
  answers: readonly ProposalChange[],
): boolean {
  const [who, before] = [change, answered].map(({ relation }) =>
    relation
      ? [names.name(relation.fromId), relation.toName ?? names.name(relation.toId)].map(normalizeNameKey)
      : [],
  )
  if (who!.length > 0 && before!.length > 0) return who!.some(name => !before!.includes(name))
  const alike = answers.filter(
    other => other.item?.predicate === change.item?.predicate && isAnswered(change, other),
  )
  const [text, former] = [[change], [answered, ...alike]].map(told =>
    told.flatMap(({ evidence }) => evidence.map(({ quote }) => quote.toLowerCase())).join('\n'),
  )
  const [value, known] = [change, answered].map(({ item }) => item?.objectText ?? item?.statement ?? '')
  const words = wordsOf(value!)
  const isLonger = value!.split(LISTS).length > known!.split(LISTS).length
  return (
    words.some(word => text!.includes(word) && !former!.includes(word)) &&
    (isLonger || !wordsOf(known!).every(word => words.includes(word)))
  )
}

/** Of a note's task. */
export const dueIn = (quote: string) => /\bdue:(\S+)/.exec(quote)?.[1] ?? null
export const withoutDue = (quote: string) => quote.replace(/\s*\bdue:\S+/, '')

function isSameQuote(quote: string, other: string): boolean {
  const [a, b] = [withoutDue(quote), withoutDue(other)]
  // models may leave the date out
  const isSameDay = !dueIn(quote) || !dueIn(other) || dueIn(quote) === dueIn(other)
  return isSameDay && (quoteFoundIn(a, b) || (quoteFoundIn(b, a) && b.length > a.length / 2))
}

interface Quoting {
  evidence: readonly EvidenceRef[]
}

export function shareLine(a: Quoting, b: Quoting): boolean {
  return a.evidence.some(({ meetingId, utteranceId }) =>
    b.evidence.some(other => other.meetingId === meetingId && other.utteranceId === utteranceId),
  )
}
