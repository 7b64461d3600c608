import type { MeetingNotes, MeetingSpeaker, NotesSection, StoredLine } from '../common/meeting.ts'
import { listener, request } from './contract.ts'

export type NotesLine = Pick<StoredLine, 'speaker_id' | 'text'>

export interface RollingNotesRequest {
  sections: NotesSection[]
  headline: string | null
  /** Every final line so far. */
  lines: NotesLine[]
  /** The index of the first line that the notes don't cover yet. */
  from: number
  partial: NotesLine[]
  speakers: MeetingSpeaker[]
  /** Its English name, such as "Japanese". */
  language: string
  minutes: number
}

/** The structured notes of a meeting, and translations of what it holds. */
export const notes = {
  /** Returns the model's raw reply, which the page merges into its notes. */
  rolling: request<[request: RollingNotesRequest], { text: string; selfName: string | null }>(),
  savePartial: request<[meetingId: string, notes: MeetingNotes]>(),
  get: request<[meetingId: string], MeetingNotes | null>(),
  generate: request<[meetingId: string, options?: { force?: boolean }], MeetingNotes>(),
  /** `sections` are those of a running meeting; without them the stored notes are translated. */
  translate: request<[meetingId: string, language: string, sections?: NotesSection[]], MeetingNotes>(),
  translateTranscript: request<[meetingId: string, language: string], StoredLine[]>('transcript:translate'),
  onUpdated: listener<{ id: string }>(),
}
