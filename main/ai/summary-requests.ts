import type { MeetingData } from '../../common/meeting.ts'
import { messageOf } from '../../common/values.ts'
import type { Handle } from '../basics/requests.ts'
import { mainText } from '../texts/main-text.ts'
import type { Track } from '../usage/track.ts'
import type { SummaryGenerator } from './summary-generator.ts'

interface SummaryRequestsDeps {
  summaries: Pick<SummaryGenerator, 'generateSummary' | 'generateTitle'>
  library: {
    getMeetingData: (meetingId: string) => Promise<MeetingData | null>
    updateMeetingTitle: (meetingId: string, title: string, source: 'auto') => Promise<unknown>
  }
  track: Track
}

export function registerSummaryHandlers(handle: Handle, deps: SummaryRequestsDeps): void {
  const { summaries, library, track } = deps

  async function load(meetingId: string): Promise<MeetingData> {
    const meeting = await library.getMeetingData(meetingId)
    if (!meeting) throw new Error(mainText('errors.meetingNotFound'))
    return meeting
  }

  async function retitle(meetingId: string, { metadata, utterances }: MeetingData): Promise<string | null> {
    if (metadata.title_source === 'user') return null
    const title = await summaries.generateTitle(metadata, utterances)
    // the user may have typed a title while the model thought
    if (!title || (await load(meetingId)).metadata.title_source === 'user') return null
    await library.updateMeetingTitle(meetingId, title, 'auto')
    return title
  }

  const beingTitled = new Set<string>()

  handle('summary', {
    generate: async meetingId => {
      const meeting = await load(meetingId)
      const text = await summaries.generateSummary(meetingId, meeting.metadata, meeting.utterances)
      try {
        // after a recording the page has it titled beside the summary
        if (!beingTitled.has(meetingId)) {
          const now = await load(meetingId)
          if (now.metadata.title === meeting.metadata.title) await retitle(meetingId, now)
        }
      } catch (error) {
        console.warn('[Title] auto-title failed:', messageOf(error))
      }
      track('Summary Generated', { properties: { source: 'desktop' } })
      return text
    },
    regenerate: async meetingId => {
      const { metadata, utterances } = await load(meetingId)
      return await summaries.generateSummary(meetingId, metadata, utterances)
    },
    title: async meetingId => {
      beingTitled.add(meetingId)
      const attempt = async () => retitle(meetingId, await load(meetingId))
      try {
        return await attempt().catch(attempt)
      } finally {
        beingTitled.delete(meetingId)
      }
    },
  })
}
