/*
 * Notices when one person takes over what another promised. For a stored commitment,
 * `followHandOver` compares it with the open promises it is given and with later ones from the
 * database, and proposes to call off the one that was let go. `withPromisesTakenOver` works on the
 * model's reply instead and turns reminders that tell of a takeover into new promises. Both need a
 * phrase of taking over, tied to the old owner by speaker or by name.
 */
import { nameWords, normalizeNameKey } from '../../../../common/identity/name-key.ts'
import { SELF_ID } from '../../../../common/identity/vault-store.ts'
import { isPlaceholderId } from '../../../../common/memory/keys.ts'
import { tokenOverlap } from '../../../../common/search/tokenize.ts'
import type { ItemRow } from '../../db/row-types.ts'
import type { IndexUtterance } from '../../indexing/segments.ts'
import { ProposalTexts } from '../../review/proposal-texts.ts'
import { addItemEvidence } from '../../rows/add-evidence.ts'
import { evidenceForTarget, evidenceViews } from '../../rows/evidence.ts'
import { getItemRow } from '../../rows/items.ts'
import { promisedBy, textOf, withTerms } from '../../rules/commitment-terms.ts'
import { containsName } from '../../rules/name-in-text.ts'
import { phraseList } from '../../rules/phrase-list.ts'
import { promiseTerms, SAME_PROMISE, sharesStrongTerm } from '../../rules/promise-terms.ts'
import { haveSameMarks, wordingOf } from '../../rules/same-promise.ts'
import type { CommitmentMention, ExtractedItem, ExtractionReply, VerifiedQuote } from '../reply/reply.ts'
import { proposeCallOff } from './call-off.ts'
import { realId, resolveMention } from './resolve-mention.ts'
import { type ApplyRun, evidenceEntries, rosterEntityId } from './run.ts'

const TAKES_OVER = phraseList(
  String.raw`(take|takes|taking|took|taken) (\S+ ){0,6}over, (hand|hands|handing|handed|pass|passes|passed) (\S+ ){0,6}(over|on)?( to)?
  instead of, in my place, on behalf of, (does|do|doing) (it|that|this) for, übern(ehme|immt|ommen|ahm), anstelle, statt
  (übergebe|übergibt|übergeben), reprend(s|re)?, prend le relais, à la place de, se encarga, en lugar de, subentra, al posto di`,
  '引き継, 代わりに, 代わって, 交代, 引き受け',
)
/** The one who lets go of a promise often says so right before the other takes it. */
const NEAR_LINES = 2

const ownerOf = (row: ItemRow) => row.owner_id ?? row.subject_id

/** Asks whether a promise that somebody seems to take over is still owed by the one who made it. */
export function followHandOver(run: ApplyRun, commitment: ItemRow, open: readonly ItemRow[]): void {
  // Comes first, so that the line it adds is among the evidence that `askIfHandedOver` reads back
  // from the database.
  keepWhoHandedOver(run, commitment)
  askIfHandedOver(run, commitment, open)
  // Covers meetings read out of order: the promise of the one who took over may be stored already,
  // and may even be completed.
  const later = run.db.all<ItemRow>(
    `SELECT * FROM items WHERE kind = 'commitment' AND status IN ('active', 'completed') AND observed_at > ?
     ORDER BY observed_at LIMIT 500`,
    commitment.observed_at,
  )
  // The roles are swapped here: each later row is the one that takes over, and this commitment may
  // be what was let go.
  for (const row of later) askIfHandedOver(run, row, [commitment])
}

function askIfHandedOver(run: ApplyRun, taken: ItemRow, earlier: readonly ItemRow[]): void {
  const { db, lang } = run
  for (const row of earlier) {
    // A promise with the same owner is a repetition, not a handover.
    if (
      run.commitmentCache.removed.has(row.id) ||
      row.status !== 'active' ||
      row.id === taken.id ||
      ownerOf(row) === ownerOf(taken)
    )
      continue
    // Equal times pass, so both promises may come from the same meeting.
    if (
      row.observed_at > taken.observed_at ||
      !isSameThing(run, taken, row) ||
      !isTakenFrom(run, taken, ownerOf(row))
    )
      continue
    proposeCallOff(run, row, {
      evidence: evidenceViews(db, evidenceForTarget(db, 'item', taken.id)),
      reason: ProposalTexts.takenOver(run.names.name(ownerOf(taken)), taken.observed_at, lang),
    })
  }
}

function isSameThing(run: ApplyRun, taken: ItemRow, row: ItemRow): boolean {
  // who takes it over from the user owes it to the user, as the model sees it
  const owedTo = taken.counterparty_id === ownerOf(row) ? null : taken.counterparty_id
  // Two different counterparties rule out a match only if both are known. If Bob takes over from
  // Ann what she owes Cy, and the new promise names Ann as counterparty, `owedTo` is null and Cy
  // is no obstacle.
  if (row.counterparty_id && owedTo && row.counterparty_id !== owedTo) return false
  const { terms } = withTerms(run, row)
  const others = [taken, row].flatMap(({ subject_id, counterparty_id }) => [subject_id, counterparty_id])
  // The names of all parties are left out, or two promises between the same people would look
  // alike for their names alone.
  const said = promiseTerms(
    textOf(taken),
    others.map(id => run.names.name(id)),
  )
  return (
    tokenOverlap(terms, said) >= SAME_PROMISE &&
    sharesStrongTerm(terms, said) &&
    haveSameMarks(promisedBy(row), promisedBy(taken))
  )
}

function isTakenFrom(run: ApplyRun, taken: ItemRow, ownerId: string): boolean {
  if (isPlaceholderId(ownerId)) return false
  const evidence = evidenceForTarget(run.db, 'item', taken.id)
  const isTold =
    tellsOfTakingOver(run, ownerId, taken.statement) ||
    evidence.some(line => tellsOfTakingOver(run, ownerId, line.quote, line.speaker_entity_id))
  if (isTold) return true
  // Searches only the meeting being read now. For a promise from another meeting, the stored
  // evidence checked above has to tell.
  const line = lineNearby(
    run,
    ownerId,
    evidence.map(({ utterance_id }) => utterance_id),
  )
  return line !== undefined
}

/** Should the old promise be read only after the new one, nothing else would tell. */
function keepWhoHandedOver(run: ApplyRun, taken: ItemRow): void {
  const lines = evidenceForTarget(run.db, 'item', taken.id).map(({ utterance_id }) => utterance_id)
  // Looks for the new owner. If Ann says "Bob takes over", the text names Bob; kept as evidence,
  // the line can later be matched to Ann as its speaker.
  const line = lineNearby(run, ownerOf(taken), lines)
  if (line) addItemEvidence(run.db, taken, evidenceEntries(run, [quoteOf(line)]), run.now)
}

/** Said by the one who lets go of it, or of them. */
function tellsOfTakingOver(run: ApplyRun, ownerId: string, text: string, speaker?: string | null): boolean {
  if (!TAKES_OVER.test(text)) return false
  const owner = run.names.name(ownerId)
  // Both the full name and its first word count, so "Ann Reed" is also found as "Ann".
  const names = [normalizeNameKey(owner), nameWords(owner)[0]!]
  return speaker === ownerId || names.some(name => containsName(normalizeNameKey(text), name))
}

function lineNearby(
  run: ApplyRun,
  ownerId: string,
  lineIds: ReadonlyArray<string | null>,
): IndexUtterance | undefined {
  const lines = run.meeting?.utterances ?? []
  const at = lines.findIndex(({ id }) => lineIds.includes(id))
  // With the quoted line at index 1, this takes indexes 0 to 3. Without the lower bound, a
  // negative start would count from the end of the list.
  const near = at < 0 ? [] : lines.slice(Math.max(0, at - NEAR_LINES), at + NEAR_LINES + 1)
  return near.find(({ text, speakerId }) =>
    tellsOfTakingOver(run, ownerId, text, rosterEntityId(run, speakerId)),
  )
}

const quoteOf = ({ id, speakerId, label, start, end, text }: IndexUtterance): VerifiedQuote => ({
  utteranceId: id,
  speakerId,
  label,
  startSec: start,
  endSec: end,
  quote: text,
})

/** Models also report a promise that somebody takes over as a reminder of the old one: that is a new promise. */
export function withPromisesTakenOver(run: ApplyRun, reply: ExtractionReply): ExtractionReply {
  const items: ExtractedItem[] = []
  const reminders = reply.reminders.filter(reminder => {
    const row = getItemRow(run.db, run.meeting?.commitmentRefs.get(reminder.ref ?? '') ?? '')
    const ownerId = realId(resolveMention(run, reminder.owner))
    // It stays a reminder if the promise or its new owner can't be determined, or if that owner is
    // already a party to the promise.
    if (
      !row ||
      !reminder.owner ||
      !ownerId ||
      [ownerOf(row), row.subject_id, row.counterparty_id].includes(ownerId)
    )
      return true
    const lines = reminder.evidence.map(({ utteranceId }) => utteranceId)
    if (!tellsOfTakingOver(run, ownerOf(row), reminder.statement) && !lineNearby(run, ownerOf(row), lines))
      return true
    const { terms } = withTerms(run, row)
    // The model may have listed the new promise as well. Then the reminder is dropped without
    // adding a second one.
    const isListed = reply.items.some(
      ({ kind, owner, subject, statement, object }) =>
        kind === 'commitment' &&
        realId(resolveMention(run, owner ?? subject)) === ownerId &&
        tokenOverlap(terms, promiseTerms(wordingOf(statement, object), [])) >= SAME_PROMISE,
    )
    if (!isListed) items.push(promiseOf(run, row, { ...reminder, owner: reminder.owner }))
    return false
  })
  return { ...reply, items: [...reply.items, ...items], reminders }
}

/**
 * Only owner, due date and evidence come from the reminder; the rest is the old promise, written
 * with names as in a reply. "Ann Reed sends the report" becomes "Bob sends the report".
 */
function promiseOf(
  { names }: ApplyRun,
  row: ItemRow,
  { owner, due, evidence }: CommitmentMention & { owner: string },
): ExtractedItem {
  return {
    kind: 'commitment',
    epistemic: row.epistemic,
    subject: owner,
    predicate: row.predicate,
    statement: row.statement.replaceAll(names.name(ownerOf(row)), owner),
    object: row.object_text,
    owner,
    counterparty:
      row.counterparty_id && (row.counterparty_id === SELF_ID ? 'self' : names.name(row.counterparty_id)),
    due,
    project: row.context_project_id && names.name(row.context_project_id),
    validFrom: null,
    confidence: row.confidence,
    evidence,
  }
}
