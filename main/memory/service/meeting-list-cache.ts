import type { MeetingIndexEntry } from '../../../common/meeting.ts'
import type { MeetingsProvider } from '../context/context.ts'

const VALID_MS = 3_000

/** A back-fill asks for the library's list once for each meeting; callers within a few seconds share one answer. */
export function cachedMeetings(library: MeetingsProvider): MeetingsProvider & { forget(): void } {
  let cached: { at: number; list: Promise<MeetingIndexEntry[]> } | null = null
  return {
    get: meetingId => library.get(meetingId),
    list() {
      const at = Date.now()
      if (cached && at - cached.at < VALID_MS) return cached.list
      const list = library.list()
      cached = { at, list }
      list.catch(() => {
        if (cached?.list === list) cached = null
      })
      return list
    },
    forget() {
      cached = null
    },
  }
}
