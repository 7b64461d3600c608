/*
 * Turns whole meetings into passages of text for a model, each fitted to a token budget. Requests
 * are matched only against meetings that aren't excluded; each match is then loaded and its
 * utterances written out as timed speaker lines. A transcript over the budget gives way to notes
 * on the meeting plus an excerpt. The passages handed in supply nothing but the start times of
 * hits, which steer what the excerpt keeps.
 */
import { formatElapsed } from '../../../common/clock.ts'
import type { MeetingData, MeetingIndexEntry } from '../../../common/meeting.ts'
import type { Passage } from '../../../common/memory/search.ts'
import { estimateTokens, trimToTokens } from '../../../common/memory/token-budget.ts'
import { defaultSpeakerLabel, type OwnNames, withUserAsMe } from '../../../common/speakers/speaker-labels.ts'
import { hasSummaryPlaceholder } from '../../../common/summary/summary-placeholder.ts'
import { distinctValues } from '../../../common/values.ts'
import { matchOpenRequests } from '../../identity/home-chat/open-request.ts'
import type { MemoryContext } from '../context/context.ts'
import { ownerSpeakerNames } from '../indexing/speakers.ts'

const OPEN_MEETINGS_PER_REQUEST = 3
const OPENED_EXCERPT_BUDGET = 12_000

/** Every meeting but those that the user excluded. */
export async function includedMeetings(ctx: MemoryContext): Promise<MeetingIndexEntry[]> {
  const excluded = new Set(ctx.identity.store.excludedMeetingIds)
  return (await ctx.meetings.list()).filter(({ id }) => !excluded.has(id))
}

/** The meetings that the model asked for. */
export async function openRequested(
  ctx: MemoryContext,
  items: readonly string[],
  passages: readonly Passage[],
): Promise<Passage[]> {
  const requested = matchOpenRequests(items, await includedMeetings(ctx), OPEN_MEETINGS_PER_REQUEST)
  return openMeetings(ctx, requested, passages)
}

/** Each meeting as one long passage, which keeps the lines around the passages that were found in it. */
export async function openMeetings(
  ctx: MemoryContext,
  entries: readonly MeetingIndexEntry[],
  passages: readonly Passage[],
  budget = OPENED_EXCERPT_BUDGET,
): Promise<Passage[]> {
  const owner = ownerSpeakerNames(ctx.db, ctx.identity.store)
  const opened: Array<Passage | null> = []
  for (const entry of entries) {
    // A meeting that can't be loaded becomes null, so one failure doesn't cost the others.
    const meeting = await ctx.meetings.get(entry.id).catch(() => null)
    const hitTimes = passages
      .filter(({ meetingId }) => meetingId === entry.id)
      .map(({ startSec }) => startSec)
    opened.push(meeting && openedPassage(entry, meeting, hitTimes, budget, owner))
  }
  return distinctValues(opened)
}

/**
 * A transcript that is too long keeps its beginning and its end, where decisions are summed up, then the lines
 * around each hit. Room that is left goes to what follows the beginning and precedes the end.
 */
export function excerptTranscript(
  lines: ReadonlyArray<{ start: number; text: string }>,
  hitTimes: readonly number[],
  budget: number,
): string {
  const whole = lines.map(({ text }) => text).join('\n')
  if (estimateTokens(whole) <= budget) return whole
  const last = lines.length - 1
  // Each end holds 8% of the lines, but at least one: of 100 lines, those at 0 to 7 and 92 to 99.
  const edge = Math.max(1, Math.floor(0.08 * lines.length))
  // A hit stands at the first line that starts at or after its time; a time beyond all lines
  // counts as the last line.
  const hits = hitTimes
    .map(time => lines.findIndex(({ start }) => start >= time))
    .map(at => (at < 0 ? last : at))
  // Lower groups are served first: 0 for the two ends, 1 for lines near a hit, 2 for the rest. The
  // cost has two tokens on top for each line.
  const ranked = lines.map(({ text }, at) => {
    const fromEnds = Math.min(at, last - at)
    // The window is lopsided, 15 lines before a hit and 24 after it. Where windows overlap, the
    // nearest hit sets the distance.
    const fromHits = hits.filter(hit => at >= hit - 15 && at <= hit + 24).map(hit => Math.abs(at - hit))
    const isNearHit = fromEnds >= edge && fromHits.length > 0
    return {
      at,
      cost: estimateTokens(text) + 2,
      group: fromEnds < edge ? 0 : isNearHit ? 1 : 2,
      distance: isNearHit ? Math.min(...fromHits) : fromEnds,
    }
  })

  const taken = new Set<number>()
  let room = budget
  for (const { at, cost } of ranked.sort((a, b) => a.group - b.group || a.distance - b.distance)) {
    // Skips the line but goes on, since a shorter one may still fit: with room for 30, a line of
    // 40 is passed over and one of 12 is taken.
    if (cost > room) continue
    room -= cost
    taken.add(at)
  }
  // Back in spoken order, with one mark for each run of gaps: if 0, 1 and 5 of seven lines are
  // taken, marks stand for 2 to 4 and for 6.
  return lines
    .flatMap(({ text }, at) => (taken.has(at) ? text : at === 0 || taken.has(at - 1) ? '[...]' : []))
    .join('\n')
}

/** What was written up of a meeting; nothing until that is done. */
function notesText({ notes, summary }: MeetingData): string {
  const sections = notes?.sections.flatMap(({ title, bullets }) => [
    title,
    ...bullets.map(({ kind, text }) => `- ${kind === 'point' ? '' : `${kind}: `}${text}`),
  ])
  if (sections?.length) return sections.join('\n')
  return summary && !hasSummaryPlaceholder(summary) ? summary : ''
}

function openedPassage(
  entry: MeetingIndexEntry,
  meeting: MeetingData,
  hitTimes: number[],
  budget: number,
  owner: OwnNames,
): Passage | null {
  const { metadata, utterances } = meeting
  const speakers = withUserAsMe(metadata.speakers ?? [], metadata, owner)
  const labels = new Map(speakers.map(({ id, label }) => [id, label]))
  const lines = utterances
    .filter(({ is_final, text }) => is_final !== false && text?.trim())
    .map(({ id, start, speaker_id, text }) => ({
      id,
      start,
      text: `[${formatElapsed(start)}] ${labels.get(speaker_id) || defaultSpeakerLabel(speaker_id)}: ${text.trim()}`,
    }))
  const transcript = lines.map(line => line.text).join('\n')
  let text = transcript
  if (estimateTokens(transcript) > budget) {
    // Notes get at most a third, 4,000 of 12,000; what they don't use goes to the excerpt.
    const notes = trimToTokens(notesText(meeting), Math.floor(budget / 3))
    const excerpt = excerptTranscript(lines, hitTimes, budget - estimateTokens(notes))
    text = notes ? `NOTES ON THE WHOLE MEETING:\n${notes}\n\nPARTS OF ITS TRANSCRIPT:\n${excerpt}` : excerpt
  }
  const [first, last] = [lines[0], lines.at(-1)]
  // Without a final utterance that has text there is nothing to cite, so no passage.
  if (!text || !first || !last) return null
  return {
    key: '',
    meetingId: entry.id,
    meetingTitle: entry.title,
    meetingDate: entry.date,
    utteranceId: first.id ?? '',
    endUtteranceId: last.id ?? '',
    startSec: first.start,
    endSec: last.start,
    speakerLabels: distinctValues(labels.values()),
    speakerEntityIds: [],
    text,
    transcript,
    score: 1,
    signals: [],
    projectIds: [],
  }
}
