/*
 * Carries out the listing, searching and reading that the model asks for, and writes the results
 * as text for its next message. Meetings are shown under short refs, which the model uses in later
 * actions and citations; one refs table therefore lasts for the whole lookup. background() comes
 * first, because it also collects the people's meetings that a general search goes through.
 * Transcripts are kept once read, so repeated searches don't query them again.
 */
import { formatClock } from '../../../../common/clock.ts'
import { SELF_ID } from '../../../../common/identity/vault-store.ts'
import type { LookupRequest, LookupSource } from '../../../../common/memory/lookup.ts'
import { JAPANESE } from '../../../../common/scripts.ts'
import { distinctValues } from '../../../../common/values.ts'
import { newerPassages } from '../../answers/newer-values.ts'
import type { MemoryContext } from '../../context/context.ts'
import type { MemoryDb } from '../../db/memory-db.ts'
import { dayOf, newestFirst, nowIso } from '../../db/times.ts'
import { getEntityRow } from '../../rows/entities.ts'
import { searchDetailed } from '../../search/search.ts'
import type { LookupAction } from './actions.ts'
import { type ListedMeeting, listMeetingsForLookup, readMeetingLines } from './meeting-reads.ts'
import { CURRENT_REF, type MeetingRef, MeetingRefs } from './meeting-refs.ts'
import type { LookupBackground } from './prompts.ts'
import {
  currentLinesWindow,
  fitLines,
  keywordLines,
  linesAround,
  parseClockTime,
} from './transcript-lines.ts'

type ActionOf<Name> = Extract<LookupAction, { action: Name }>

const LOOKUP_READ_SPAN_MIN = 16
const CURRENT_LINES = 4_000
const QUOTED_LINES = 8

/** Carries out the model's actions during one lookup. Each answers the model's next message. */
export class LookupTools {
  /**
   * Read by the agent as well, which resolves the answer's citations against it.
   */
  readonly refs = new MeetingRefs()
  readonly #ctx: MemoryContext
  readonly #request: LookupRequest
  readonly #onStep: (step: string) => void
  readonly #currentLines: string[]
  /**
   * Filled by background() and keyed by meeting id, so a meeting shared by two people is searched
   * once.
   */
  readonly #peopleMeetings = new Map<string, ListedMeeting>()
  readonly #transcripts = new Map<string, string[]>()

  constructor(ctx: MemoryContext, request: LookupRequest, onStep: (step: string) => void) {
    this.#ctx = ctx
    this.#request = request
    this.#onStep = onStep
    // Keeps the end of a long meeting, its most recent lines.
    this.#currentLines = request.currentLines.slice(-CURRENT_LINES)
    // Without lines there is nothing to search or read, so no current ref is set.
    if (this.#currentLines.length === 0) return
    // The title can appear in the final answer, so it follows the language of the question.
    const title = JAPANESE.test(request.question) ? 'この会議' : 'this meeting'
    this.refs.setCurrent({ meetingId: request.meetingId, title, date: nowIso() })
    // A search in the current meeting then uses these live lines instead of a database read.
    this.#transcripts.set(request.meetingId, this.#currentLines)
  }

  /** Who is involved and what the quick answer had, for the first message. */
  background(): Pick<LookupBackground, 'people' | 'excerpts'> {
    const { participantEntityIds, hints, meetingId } = this.#request
    const { db } = this.#ctx
    // The first six ids are taken before the owner and unknown or archived people drop out, so the
    // result can be shorter.
    const people = participantEntityIds.slice(0, 6).flatMap(id => {
      const person = id === SELF_ID ? null : personBrief(db, id)
      if (!person) return []
      const meetings = listMeetingsForLookup(db, { personId: id, excludeId: meetingId, limit: 8 })
      for (const meeting of meetings) this.#peopleMeetings.set(meeting.id, meeting)
      return { ...person, meetings: meetings.map(meeting => this.#row(meeting)) }
    })
    const excerpts = hints.slice(0, 8).map(hint => {
      const text = hint.text.length > 700 ? `${hint.text.slice(0, 700)}…` : hint.text
      return `${this.refs.refOf(hint)} ${titled(hint)} from ${formatClock(hint.startSec)}:\n${text}`
    })
    return { people, excerpts }
  }

  /**
   * Problems such as an unknown ref or an empty result come back as text, not as errors, so the
   * model can try something else in its next step.
   */
  async carryOut(action: Exclude<LookupAction, { action: 'answer' }>): Promise<string> {
    if (action.action === 'meetings') return this.#list(action)
    if (action.action === 'read') return this.#read(action)
    this.#onStep(`search:${action.query.slice(0, 60)}`)
    return action.meeting ? this.#searchIn(action.meeting, action.query) : this.#searchAll(action.query)
  }

  withQuote(source: LookupSource): LookupSource {
    if (source.atSec === null) return source
    // A citation at 2:00 is second 120, so the window runs from 100 to 165.
    const [from, to] = [Math.max(0, source.atSec - 20), source.atSec + 45]
    // whole segments come back, which may begin minutes before the cited line
    const around = readMeetingLines(this.#ctx.db, source.meetingId, from, to)?.lines ?? []
    const { lines } = currentLinesWindow(around, from, to)
    // If no line falls inside the window, the wider segments serve instead; with no lines at all
    // the source stays without a quote.
    const quote = linesAround(lines.length > 0 ? lines : around, source.atSec, QUOTED_LINES).join('\n')
    return quote ? { ...source, quote } : source
  }

  #list({ person, title, from, to }: ActionOf<'meetings'>): string {
    this.#onStep(`meetings:${person ?? ''}`)
    const meetings = listMeetingsForLookup(this.#ctx.db, {
      person,
      title,
      from,
      to,
      excludeId: this.#request.meetingId,
      limit: 20,
    })
    if (meetings.length === 0) return 'MEETINGS: none match. Try another filter, or search.'
    return ['MEETINGS:', ...meetings.map(meeting => this.#row(meeting))].join('\n')
  }

  /**
   * Goes through the whole transcript by keyword alone; the general search below uses the index
   * too.
   */
  #searchIn(ref: string, query: string): string {
    const meeting = this.refs.find(ref)
    if (!meeting) return unknownRef(ref)
    const lines = keywordLines(this.#transcript(meeting.meetingId), query, 12)
    if (lines.length === 0) return `SEARCH RESULTS IN ${meeting.ref}: nothing. Try other words, or read it.`
    return [`SEARCH RESULTS IN ${meeting.ref} (${meeting.title}):`, ...lines].join('\n')
  }

  async #searchAll(query: string): Promise<string> {
    // The current meeting is excluded here because its live lines are searched separately.
    const found = await searchDetailed(
      this.#ctx,
      { query, excludeMeetingId: this.#request.meetingId, limit: 12, includeItems: false },
      { semanticTimeoutMs: 1_500 },
    )
    const passages = [...found.passages, ...newerPassages(this.#ctx.readCtx(), found.passages)]
    // The ref is made inside the map, so a meeting without a matching line doesn't get one on this
    // path.
    const matches = (meeting: Omit<MeetingRef, 'ref'>, lines: string[]) =>
      keywordLines(lines, query, 3).map(line => `${this.refs.refOf(meeting)} ${titled(meeting)} ${line}`)
    // Full transcripts are searched for the four newest of the people's meetings, which finds
    // lines that the passages missed.
    const newest = [...this.#peopleMeetings.values()].sort((a, b) => newestFirst(a.date, b.date)).slice(0, 4)

    // The current meeting comes first, then the people's meetings, then the passages. A line found
    // both in a transcript and in a passage is formatted alike both times, so it is shown once.
    const lines = distinctValues([
      ...keywordLines(this.#currentLines, query, 6).map(line => `${CURRENT_REF} (this meeting) ${line}`),
      ...newest.flatMap(meeting =>
        matches({ ...meeting, meetingId: meeting.id }, this.#transcript(meeting.id)),
      ),
      ...passages.flatMap(({ meetingId, meetingTitle, meetingDate, startSec, text }) => {
        const meeting = { meetingId, title: meetingTitle, date: meetingDate }
        const found = matches(meeting, text.split('\n'))
        const opening = text.replace(/\s+/g, ' ').slice(0, 280)
        // A passage can be found without sharing a keyword with the query; its opening then stands
        // in for matching lines.
        return found.length > 0
          ? found
          : `${this.refs.refOf(meeting)} [${formatClock(startSec)}] ${titled(meeting)}: ${opening}`
      }),
    ])
    return lines.length > 0
      ? ['SEARCH RESULTS:', ...lines].join('\n')
      : 'SEARCH RESULTS: nothing. Try other words, or list meetings.'
  }

  #read({ meeting: ref, at, spanMinutes = LOOKUP_READ_SPAN_MIN }: ActionOf<'read'>): string {
    const meeting = this.refs.find(ref)
    if (!meeting) return unknownRef(ref)
    // Reported once the ref is resolved, so a wrong ref shows no progress step.
    this.#onStep(`read:${meeting.title.slice(0, 80)}`)
    // Minutes are held between 2 and 40, then turned into seconds: 90 gives 2,400, and the default
    // 16 gives 960.
    const span = Math.min(40, Math.max(2, spanMinutes)) * 60
    const time = parseClockTime(at)
    // Centres the window on the time asked for: 1:02:05 is 3,725, so the default span reads 3,245
    // to 4,205. Near the start it begins at 0 and keeps its full length. Without a readable time
    // it reads from the beginning.
    const from = time === null ? 0 : Math.max(0, time - span / 2)
    const to = from + span
    const read =
      meeting.ref === CURRENT_REF
        ? currentLinesWindow(this.#currentLines, from, to)
        : readMeetingLines(this.#ctx.db, meeting.meetingId, from, to)
    // Covers both a meeting that can't be read, which gives null, and a window without lines.
    if (!read?.lines.length) return `${ref} has no transcript there.`
    const length = read.durationSec ? ` of ${formatClock(read.durationSec)}` : ''
    // If the lines are too long to fit, those around the middle are kept when a time was asked
    // for, otherwise those at the start.
    const lines = fitLines(read.lines, time === null ? 0 : Math.floor(read.lines.length / 2))
    return [
      `${ref} ${titled(meeting)} from ${formatClock(from)} to ${formatClock(to)}${length}:`,
      ...lines,
    ].join('\n')
  }

  #transcript(meetingId: string): string[] {
    // A meeting that can't be read is stored as an empty list, so it isn't queried again either.
    const lines = this.#transcripts.get(meetingId) ?? readMeetingLines(this.#ctx.db, meetingId)?.lines ?? []
    this.#transcripts.set(meetingId, lines)
    return lines
  }

  #row({ id, title, date, durationSec, people }: ListedMeeting): string {
    // Gives a row such as "M1 | 2026-03-02 | Pricing | 2 min | with Me, Ben Ito"; an unknown
    // duration or an empty list of people is left out with its separator.
    return [
      this.refs.refOf({ meetingId: id, title, date }),
      dayOf(date),
      title,
      durationSec && `${Math.round(durationSec / 60)} min`,
      people.length > 0 && `with ${people.slice(0, 6).join(', ')}`,
    ]
      .filter(Boolean)
      .join(' | ')
  }
}

function personBrief(db: MemoryDb, entityId: string) {
  const entity = getEntityRow(db, entityId)
  // An archived person is treated like an unknown one and gets no entry in the background.
  if (!entity || entity.archived) return null
  const summary = db.scalar<string>('SELECT text FROM entity_summaries WHERE entity_id = ?', entityId)
  return { name: entity.name, about: summary?.replace(/\s+/g, ' ').slice(0, 300) || null }
}

function titled({ title, date }: { title: string; date: string }): string {
  return `(${title}, ${dayOf(date)})`
}

function unknownRef(ref: string): string {
  return `There is no ${ref}. Use a ref from a meetings list or search result.`
}
