import type {
  MeetingData,
  MeetingIndexEntry,
  MeetingMetadata,
  MeetingSpeaker,
  StoredLine,
  Utterance,
} from '../common/meeting.ts'
import type { MeetingText } from '../common/transcript/meeting-text.ts'
import type { TranscriptEdit } from '../common/transcript/transcript-edit.ts'
import { request, send } from './contract.ts'

/** Without a recording the crash-safe copy on disk is taken; the video is a file of the same place. */
type SaveMeeting = [
  meetingId: string,
  metadata: MeetingMetadata,
  utterances: StoredLine[],
  audioBytes?: Uint8Array | null,
  videoTempPath?: string | null,
]

type ReplaceTranscript = [
  meetingId: string,
  utterances: StoredLine[],
  speakers: MeetingSpeaker[],
  /** Further fields of the metadata. */
  patch?: Partial<MeetingMetadata>,
]

export const files = {
  /** Returns the meeting's folder. */
  saveMeeting: request<SaveMeeting, string>(),
  /** Asks for a place first; null when the user cancelled and nothing was saved. */
  saveMeetingAs: request<SaveMeeting, string | null>(),
  /** Newest first. */
  getMeetingsList: request<[], MeetingIndexEntry[]>(),
  getMeetingData: request<[meetingId: string], MeetingData | null>(),
  getMeetingText: request<[meetingId: string], MeetingText | null>(),
  /** Returns where the copy went, or null when the user cancelled. */
  downloadRecording: request<[path: string, suggestedName?: string], string | null>(),
  deleteMeeting: request<[meetingId: string]>(),
  updateMeetingTitle: request<[meetingId: string, title: string]>(),
  updateSpeakerLabel: request<[meetingId: string, speakerId: number, label: string]>(),
  /** What the user corrects, in the lines as they are stored by now. */
  correctTranscript: request<[meetingId: string, edit: TranscriptEdit]>(),
  /** The same as `reprocessTranscript`. */
  updateTranscript: request<ReplaceTranscript>(),
  /**
   * What a run found; the meeting's folder keeps a copy of the transcript before. Refused with "no improvement
   * found" when the new lines tell the speakers apart worse, unless the user `accepted` that. `shown` are the
   * speakers before; whoever got another name since keeps it.
   */
  reprocessTranscript: request<[...ReplaceTranscript, accepted?: boolean, shown?: MeetingSpeaker[]]>(),
  generateMeetingId: request<[], string>(),
  createMergedMeeting: request<
    [meetingId: string, metadata: MeetingMetadata, utterances: StoredLine[], audioBytes?: Uint8Array | null],
    string
  >(),
  /** The path of the meeting's recording, fetched from the cloud when it is only there; null without one. */
  ensureCloudAudio: request<[meetingId: string], string | null>(),
  beginPartialTranscript: request<[meetingId: string, startedAt: string, inPerson?: boolean]>(),
  /** Sent again whenever the line changes. */
  appendPartialUtterance: send<[meetingId: string, utterance: Utterance]>(),
  /** Sent again whenever somebody joins or gets a name. */
  keepPartialSpeakers: send<[meetingId: string, speakers: MeetingSpeaker[]]>(),
  writeLiveInterim: send<[meetingId: string, utterance: Utterance]>(),
  discardPartialTranscript: request<[meetingId: string]>(),
}
