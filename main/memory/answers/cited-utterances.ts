/*
 * Gives citations without an utterance id the id and exact start of the line they quote. It first
 * loads the transcript of each meeting concerned, once, then matches lines by second and quote.
 */
import type { Citation } from '../../../common/answers/citations.ts'
import type { MemoryContext } from '../context/context.ts'
import { finalUtterances, type IndexUtterance } from '../indexing/segments.ts'

/** A passage tells a line's time in whole seconds only. The meeting's own transcript tells which line it was. */
export async function withCitedUtterances(
  { meetings }: Pick<MemoryContext, 'meetings'>,
  citations: readonly Citation[],
): Promise<Citation[]> {
  const transcripts = new Map<string, IndexUtterance[]>()
  for (const { meetingId, utteranceId } of citations) {
    if (utteranceId || transcripts.has(meetingId)) continue
    const meeting = await meetings.get(meetingId).catch(() => null)
    // A meeting that can't be read gets an empty list, so it isn't tried again and its citations
    // stay as they were.
    transcripts.set(meetingId, meeting ? finalUtterances(meeting) : [])
  }
  return citations.map(citation => {
    if (citation.utteranceId) return citation
    const inSecond = (transcripts.get(citation.meetingId) ?? []).filter(
      ({ start }) => Math.floor(start) === citation.startSec,
    )
    // Several lines may start within one second; the quote decides, else the first of them.
    const said = inSecond.find(({ text }) => text.startsWith(citation.quote)) ?? inSecond[0]
    return said ? { ...citation, utteranceId: said.id, startSec: said.start } : citation
  })
}
