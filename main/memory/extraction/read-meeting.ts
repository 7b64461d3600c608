/*
 * Turns the lines of one meeting into a single extraction reply. The lines are cut into windows,
 * and each window's prompt is built from a shared background, the items found so far and the
 * window's own lines. The items of each reply join a running list that goes into the next prompt,
 * so the windows have to run one after the other. At the end the replies are merged, and the keys
 * that stood for earlier items in the prompt are mapped back to item ids.
 */
import { SELF_ID } from '../../../common/identity/vault-store.ts'
import { distinctValues, isRecord, parseJson } from '../../../common/values.ts'
import { recordBackfillSpend } from '../context/backfill.ts'
import type { MemoryContext } from '../context/context.ts'
import { allowNetwork } from '../context/queue-work.ts'
import type { ItemRow, MeetingRow } from '../db/row-types.ts'
import type { IndexUtterance } from '../indexing/segments.ts'
import {
  buildExtractionPrompt,
  type KnownValue,
  type PromptCommitment,
} from '../prompts/meeting-extraction-prompt.ts'
import { listEntityRows, rowAliases } from '../rows/entities.ts'
import type { NameResolver } from '../rows/names.ts'
import { roleDisambiguator } from '../search/names/role-line.ts'
import type { SpeakerRosterEntry } from './apply/run.ts'
import { knownBefore } from './known-items.ts'
import { mergeExtractionWindows, withItemsOfWindow } from './reply/merge-windows.ts'
import { type ExtractedItem, type ExtractionReply, readExtraction } from './reply/parse-reply.ts'
import { readItemChanges, withItemChanges } from './reply/said-before.ts'
import { extractionWindows } from './reply/windows.ts'

interface MeetingReading {
  reply: ExtractionReply
  refs: Map<string, string>
}

interface ReadRequest {
  meeting: MeetingRow
  lines: readonly IndexUtterance[]
  roster: readonly SpeakerRosterEntry[]
  backfill: boolean
  /** Asked before each window. */
  mayGoOn(): Promise<boolean>
}

/** Has the model read a transcript, window by window. Writes no memory. Null when it had to stop. */
export async function readMeeting(
  ctx: MemoryContext,
  { meeting, lines, roster, backfill, mayGoOn }: ReadRequest,
): Promise<MeetingReading | null> {
  const { db } = ctx
  const names = ctx.names()
  const ownerName = ctx.identity.store.profile?.name || null
  const people = distinctValues(roster.map(({ entityId }) => entityId))
  const before = await knownBefore({ db, names, meeting, lines, people })
  // The letters keep the keys of the two lists apart, since both end up in the one map of refs.
  const [commitments, known] = [keyed('C', before.commitments), keyed('K', before.known)]
  const windows = extractionWindows(lines)
  const background = {
    ownerName,
    meetingTitle: meeting.title,
    meetingDate: meeting.date,
    roster: roster.map(({ speakerId, label, entityId, self }) => ({
      number: speakerId + 1,
      label,
      entityId,
      self,
      name: self ? ownerName : entityId && names.name(entityId),
      disambiguator: entityId && !self ? roleDisambiguator(db, entityId, names) : null,
    })),
    projects: listEntityRows(db, { kind: 'project' }).map(row => ({
      name: row.name,
      aliases: rowAliases(row),
    })),
    windowCount: windows.length,
    openCommitments: [...commitments].map(([key, row]) => promptCommitment(key, row, names)),
    known: [...known].map(([key, row]) => knownValue(key, row, names)),
  }
  // With several windows the next one is the request that follows soon, so the queue is looked at
  // only for a meeting of one window.
  const cache = windows.length > 1 || moreExtractionsQueued(ctx, meeting.id)
  const replies: ExtractionReply[] = []
  let items: ExtractedItem[] = []
  for (const window of windows) {
    // Stopping also drops the replies of the windows already read, so the caller never gets half a
    // meeting.
    if (!(await mayGoOn())) return null
    const { system, user } = buildExtractionPrompt({
      ...background,
      saidBefore: items,
      windowLines: window.lines,
      windowIndex: window.index,
    })
    const { text, usage } = await ctx.llm.complete({
      task: 'extraction',
      ref: meeting.id,
      system: cache ? [{ text: system, cache }] : system,
      user,
      maxTokens: 4_000,
      effort: 'low',
      signal: ctx.signal,
    })
    // The database may have been closed while the model was answering, so this comes before the
    // spend is written.
    if (!db.isOpen) return null
    // Recorded per window, so the cost counts even when a later window is stopped.
    if (backfill) recordBackfillSpend(db, usage.usd, 0)
    const reply = readExtraction(text, window)
    replies.push(reply)
    // A reply may also change items of earlier windows. Those changes are read against the list
    // that this prompt showed, before the window's new items are added to it.
    const saidBefore = withItemChanges(items, readItemChanges(text, items, window))
    items = withItemsOfWindow(saidBefore, reply)
  }
  // The running list replaces the merged items, because it alone carries the changes that later
  // windows made to earlier ones.
  return {
    reply: { ...mergeExtractionWindows(replies), items },
    refs: new Map([...commitments, ...known].map(([key, { id }]) => [key, id])),
  }
}

/** Under C1, C2… or K1, K2…, by which the reply names them. */
const keyed = (letter: string, rows: readonly ItemRow[]) =>
  new Map(rows.map((row, i) => [`${letter}${i + 1}`, row]))

const calledIn = (names: NameResolver) => (id: string) => (id === SELF_ID ? 'self' : names.name(id))

function knownValue(key: string, row: ItemRow, names: NameResolver): KnownValue {
  const { observed_at: date, subject_id, predicate, statement, object_text } = row
  return {
    key,
    date,
    subject: calledIn(names)(subject_id),
    predicate,
    statement,
    value: object_text ?? statement,
  }
}

/**
 * Without an owner the subject counts as the one who promised. A missing counterparty stays null
 * and is not looked up.
 */
function promptCommitment(key: string, row: ItemRow, names: NameResolver): PromptCommitment {
  const called = calledIn(names)
  return {
    key,
    date: row.observed_at,
    owner: called(row.owner_id ?? row.subject_id),
    counterparty: row.counterparty_id && called(row.counterparty_id),
    statement: row.statement,
    due: row.due_date,
  }
}

/** Having the provider cache the system text pays only when another request follows soon. */
function moreExtractionsQueued(ctx: MemoryContext, meetingId: string): boolean {
  // Looks at no more than five other extractions that are due within a minute. One that may use
  // the network is enough, and for that check only the backfill flag is taken from the queued
  // payload.
  return ctx.db
    .column(
      `SELECT payload_json FROM jobs WHERE kind = 'extract' AND state = 'queued' AND key <> ? AND next_run_at <= ? LIMIT 5`,
      `extract:${meetingId}`,
      new Date(Date.now() + 60_000).toISOString(),
    )
    .map(parseJson)
    .some(
      payload =>
        isRecord(payload) &&
        allowNetwork(ctx, { kind: 'extract', payload: { meetingId, backfill: payload.backfill === true } }),
    )
}
