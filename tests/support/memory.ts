/** An open memory with a real database, and the library, identity store and clock in the test's hands. */

import { mock } from 'node:test'
import { applyVaultOps } from '../../common/identity/apply-vault-op.ts'
import { emptyVaultStore, type VaultStore } from '../../common/identity/vault-store.ts'
import type { MeetingData, MeetingIndexEntry } from '../../common/meeting.ts'
import type { Push } from '../../main/basics/push.ts'
import type { MemoryContext } from '../../main/memory/context/context.ts'
import { IN_MEMORY, openMemoryDb } from '../../main/memory/db/open.ts'
import type { ItemRow, RelationRow } from '../../main/memory/db/row-types.ts'
import { nowIso } from '../../main/memory/db/times.ts'
import { addEvidence } from '../../main/memory/rows/evidence.ts'
import { insertItem, type NewItem } from '../../main/memory/rows/items.ts'
import { insertRelation, type NewRelation } from '../../main/memory/rows/relations.ts'
import { MemoryService, type MemoryServiceDeps } from '../../main/memory/service/memory-service.ts'
import { projectStore } from '../../main/memory/vault/project-store.ts'

export interface TestMeeting {
  id: string
  title?: string
  date?: string
  /** Speaker label and words; each line takes ten seconds. "Me" is the user. */
  lines: ReadonlyArray<readonly [string, string]>
}

/**
 * `llm` is merged method by method, whereas any other dependency given here replaces the default
 * whole.
 */
export interface TestMemoryOptions extends Partial<Omit<MemoryServiceDeps, 'llm'>> {
  store?: VaultStore
  llm?: Partial<MemoryServiceDeps['llm']>
  /** The test's clock stands still until it is moved; otherwise time passes as it does. */
  ownClock?: boolean
}

/**
 * Both the moment at which the test's clock starts and the date of a meeting that gives none.
 */
export const TEST_NOW = '2026-03-10T12:00:00.000Z'

/**
 * Also stops this process's clock. The job queue isn't started: `runJobs` works it off. Without an `llm` there are no
 * embeddings and empty replies.
 */
export async function openTestMemory({
  store: initial,
  llm,
  ownClock = true,
  ...overrides
}: TestMemoryOptions = {}) {
  // An earlier call may have left the clock mocked, and enabling it twice throws. The reset also
  // gives real time back to a test that wants no clock of its own.
  mock.timers.reset()
  // Only `Date` is mocked: timeouts and intervals still run in real time.
  if (ownClock) mock.timers.enable({ apis: ['Date'], now: Date.parse(TEST_NOW) })
  const clock = {
    get ms() {
      return Date.now()
    },
    // Works only with `ownClock`, since setting the time of a clock that isn't mocked throws.
    // `runJobs` sets it too and so has the same need.
    set ms(time) {
      mock.timers.setTime(time)
    },
  }
  const library = new Map<string, MeetingData>()
  const pushed: Array<[channel: string, payload: unknown]> = []
  // Replaced by each `applyOps`, so `getStore` gives the latest store and not the one the test
  // passed in.
  let store = initial ?? emptyVaultStore()
  const usage = {
    inputTokens: 0,
    outputTokens: 0,
    cachedInputTokens: 0,
    usd: 0,
    ttftMs: null,
    totalMs: 0,
    tier: 'memory',
  } as const
  // An empty JSON object, so a caller that parses the reply finds nothing in it. As `stream` it
  // gives the whole text at the end and no pieces on the way.
  const reply = async () => ({ text: '{}', usage })

  // The overrides are spread last and win. `db` is looked at beforehand as well, so that no
  // database is opened just to be thrown away.
  const ctx = new MemoryService({
    scope: { userId: 'user-1', email: 'ada.lovelace@example.com', signal: new AbortController().signal },
    db: overrides.db ?? openMemoryDb(IN_MEMORY),
    identity: {
      getStore: async () => store,
      async applyOps(ops, source) {
        store = applyVaultOps(store, ops, { now: new Date().toISOString(), source })
        return store
      },
      filePath: () => null,
      eraseTraces: async () => store,
    },
    meetings: {
      // Built anew from the map at each call, so what a test puts into or deletes from `library`
      // shows at once.
      list: async () => [...library.values()].map(indexEntryOf),
      get: async id => library.get(id) ?? null,
    },
    llm: { complete: reply, stream: reply, embed: async () => null, ...llm },
    push: ((channel: string, payload: unknown) => void pushed.push([channel, payload])) as Push,
    isRecording: () => false,
    uiLanguage: () => 'en',
    createSync: null,
    onRemoteApplied: () => {},
    ...overrides,
  })
  await ctx.open()

  /** Moves the clock on, then runs every job that is due. */
  async function runJobs(afterMs = 10_000): Promise<void> {
    // The clock moves first, so that jobs set for up to `afterMs` later have fallen due by the
    // time the queue is drained. Zero runs just those that are due already.
    clock.ms += afterMs
    await ctx.jobs.drain()
  }

  /** Saves or replaces a meeting in the library; `runJobs` indexes it. */
  function saveMeeting(meeting: TestMeeting): void {
    // The meeting has to be in the library before the event tells of it, or whoever then asks for
    // it would get null or the former text.
    library.set(meeting.id, meetingDataOf(meeting))
    ctx.onMeetingEvent('saved', meeting.id)
  }

  return { ctx, db: ctx.db, clock, library, pushed, runJobs, saveMeeting }
}

/**
 * Turns the short form into a full meeting. Line n, counted from zero, gets the id `u` and n + 1
 * and starts at n times ten seconds: the second line is `u2`, from 10 to 19. Two lines make a
 * duration of 20 seconds.
 */
export function meetingDataOf({
  id,
  title = `Meeting ${id}`,
  date = TEST_NOW,
  lines,
}: TestMeeting): MeetingData {
  // "Me" comes first and so has speaker id 0, even without a line. Lines by Ben, Me and Ben give
  // the labels Me and Ben, with Ben as speaker 1.
  const labels = [...new Set(['Me', ...lines.map(([label]) => label)])]
  return {
    metadata: {
      meeting_id: id,
      title,
      date,
      created_at: date,
      duration_seconds: lines.length * 10,
      languages_detected: ['en'],
      speakers: labels.map((label, speakerId) => ({ id: speakerId, label })),
    },
    utterances: lines.map(([label, text], index) => ({
      id: `u${index + 1}`,
      speaker_id: labels.indexOf(label),
      text,
      start: index * 10,
      end: index * 10 + 9,
      is_final: true,
    })),
    audio_path: null,
    video_path: null,
    summary: null,
    notes: null,
  }
}

/**
 * Title, date, duration and languages pass through unchanged. The speaker count includes "Me", so
 * a meeting without lines still has one.
 */
export function indexEntryOf({ metadata }: MeetingData): MeetingIndexEntry {
  const { meeting_id: id, speakers, ...facts } = metadata
  return {
    ...facts,
    id,
    speaker_count: speakers.length,
    participants: speakers.map(({ label }) => label),
    folder_path: `/meetings/${id}`,
  }
}

/** What a contact's card shows. */
export const cardOf = ({ db, identity }: MemoryContext, id: string) =>
  projectStore(db, identity.store).entities[id]?.attributes

/**
 * Spread first wherever it is used, so a test can override each of these values.
 */
const LEARNED = {
  origin: 'ai_inferred',
  status: 'active',
  sticky: false,
  confidence: 0.7,
  createdBy: 'extraction:',
} as const

/** An item as extraction would have stored it, with a quote from each of the meetings. */
export function learnedItem(
  ctx: MemoryContext,
  item: Pick<NewItem, 'subjectId' | 'statement'> & Partial<NewItem>,
  ...meetingIds: string[]
): ItemRow {
  const now = nowIso()
  // Stored before its evidence, which needs the row's id and key. Without meetings the item has
  // neither a source meeting nor evidence.
  const row = insertItem(ctx.db, {
    ...LEARNED,
    kind: 'fact',
    epistemic: 'fact',
    predicate: 'fact',
    observedAt: now,
    sourceMeetingId: meetingIds[0],
    ...item,
  })
  // Each quote is the statement itself and points to the first utterance, whatever the meeting's
  // line says.
  for (const meetingId of meetingIds)
    addEvidence(
      ctx.db,
      'item',
      row.id,
      { meetingId, utteranceId: 'u1', quote: item.statement, verified: true },
      row.dedupe_key,
    )
  // The row as it was inserted; it isn't read again after the evidence was added.
  return row
}

/**
 * The counterpart of `learnedItem` for a link between two entities. Its type serves as the quote,
 * and its own id stands where an item gives its `dedupe_key`.
 */
export function learnedRelation(
  ctx: MemoryContext,
  relation: Pick<NewRelation, 'fromId' | 'toId' | 'type'> & Partial<NewRelation>,
  ...meetingIds: string[]
): RelationRow {
  const row = insertRelation(ctx.db, { ...LEARNED, ...relation })
  for (const meetingId of meetingIds)
    addEvidence(
      ctx.db,
      'relation',
      row.id,
      { meetingId, utteranceId: 'u1', quote: relation.type, verified: true },
      row.id,
    )
  return row
}
