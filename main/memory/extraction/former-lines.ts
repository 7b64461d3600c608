import type { MeetingData } from '../../../common/meeting.ts'
import type { MemoryContext } from '../context/context.ts'
import { finalUtterances } from '../indexing/segments.ts'

export interface FormerLine {
  meetingId: string
  utteranceId: string
}

/** By its id, what each line of a merged meeting was in the meeting that it comes from, unless it was corrected since. */
export async function formerLines(ctx: MemoryContext, data: MeetingData): Promise<Map<string, FormerLine>> {
  const former = new Map<string, FormerLine>()
  const parts = data.metadata.merged_from ?? []
  const lines = parts.length > 0 ? Map.groupBy(finalUtterances(data), ({ text }) => text) : new Map()
  for (const meetingId of parts) {
    const part = await ctx.meetings.get(meetingId)
    for (const { id: utteranceId, text } of part ? finalUtterances(part) : []) {
      const merged = lines.get(text)?.shift()
      if (merged) former.set(merged.id, { meetingId, utteranceId })
    }
  }
  return former
}
