import { request, send } from './contract.ts'

export const files = {
  saveMeeting: request<[unknown, unknown, unknown, unknown, unknown], unknown>(),
  saveMeetingAs: request<[unknown, unknown, unknown, unknown, unknown], unknown>(),
  getMeetingsList: request<[], unknown>(),
  getMeetingData: request<[unknown], unknown>(),
  downloadRecording: request<[unknown, unknown], unknown>(),
  deleteMeeting: request<[unknown], unknown>(),
  updateMeetingTitle: request<[unknown, unknown], unknown>(),
  updateSpeakerLabel: request<[unknown, unknown, unknown], unknown>(),
  updateTranscript: request<[unknown, unknown, unknown, unknown], unknown>(),
  reprocessTranscript: request<[unknown, unknown, unknown, unknown], unknown>(),
  generateMeetingId: request<[], unknown>(),
  createMergedMeeting: request<[unknown, unknown, unknown, unknown], unknown>(),
  ensureCloudAudio: request<[unknown], unknown>(),
  beginPartialTranscript: request<[unknown, unknown], unknown>(),
  appendPartialUtterance: send<[unknown, unknown]>(),
  writeLiveInterim: send<[unknown, unknown]>(),
  discardPartialTranscript: request<[unknown], unknown>(),
}
