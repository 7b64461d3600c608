import { listener, request } from './contract.ts'

export interface SpeakerCandidate {
  entityId: string
  name: string
  disambiguator: string | null
  lastMetAt: string | null
  sharedMeetings: number
  coAttendeeOverlap: number
  /** 0 to 1; null without a known voice. */
  voiceScore: number | null
  score: number
}

/** Whom a name that the user gave a speaker may mean. */
export interface SpeakerResolution {
  status: 'none' | 'unique' | 'ambiguous'
  candidates: SpeakerCandidate[]
  /** The user deleted a contact of this name then. */
  deletedNameAt: string | null
}

export interface SpeakerQuestion {
  name: string
  meetingId: string | null
  speakerId: number
  /** Who already sits in the meeting. */
  linkedEntityIds: string[]
}

export interface SpeakerLink {
  meetingId: string
  speakerId: number
  /** Null takes the link away. */
  entityId: string | null
  label: string
  live: boolean
}

export const memory = {
  status: request<[], unknown>(),
  hub: request<[], unknown>(),
  search: request<[unknown], unknown>(),
  listEntities: request<[unknown], unknown>(),
  entity: request<[unknown], unknown>(),
  timeline: request<[unknown], unknown>(),
  createItem: request<[unknown], unknown>(),
  updateItem: request<[unknown], unknown>(),
  retractItem: request<[unknown], unknown>(),
  deleteItem: request<[unknown], unknown>(),
  setRelation: request<[unknown], unknown>(),
  endRelation: request<[unknown], unknown>(),
  deleteRelation: request<[unknown], unknown>(),
  listLabels: request<[], unknown>(),
  saveLabel: request<[unknown], unknown>(),
  submitNote: request<[unknown], unknown>(),
  deleteNote: request<[unknown], unknown>(),
  listProposals: request<[unknown], unknown>(),
  decideProposal: request<[unknown], unknown>(),
  duplicates: request<[unknown], unknown>(),
  merge: request<[unknown], unknown>(),
  unmerge: request<[unknown], unknown>(),
  resolveSpeaker: request<[SpeakerQuestion], SpeakerResolution>(),
  linkSpeaker: request<[SpeakerLink]>(),
  liveContext: request<[unknown], unknown>(),
  deletionPreview: request<[unknown], unknown>(),
  deleteEntity: request<[unknown], unknown>(),
  restoreEntity: request<[unknown], unknown>(),
  undo: request<[unknown], unknown>(),
  listProjects: request<[], unknown>(),
  project: request<[unknown], unknown>(),
  meetingProjects: request<[unknown], unknown>(),
  createProject: request<[unknown], unknown>(),
  setMeetingProject: request<[unknown], unknown>(),
  rebuild: request<[unknown], unknown>(),
  getSettings: request<[], unknown>(),
  setSettings: request<[unknown], unknown>(),
  exportAll: request<[], unknown>('memory:export'),
  usage: request<[unknown], unknown>(),
  syncStatus: request<[], unknown>(),
  syncNow: request<[], unknown>(),
  notesList: request<[unknown], unknown>(),
  noteGet: request<[unknown], unknown>(),
  noteSave: request<[unknown], unknown>(),
  notesSearch: request<[unknown], unknown>(),
  notesBacklinks: request<[unknown], unknown>(),
  notesTasks: request<[], unknown>(),
  noteSetTask: request<[unknown], unknown>(),
  noteSuggestionDecide: request<[unknown], unknown>(),
  meetingActions: request<[], unknown>(),
  onStatus: listener<unknown, 'memory:statusChanged'>('memory:statusChanged'),
  onChanged: listener<unknown>(),
}
