import { create } from 'zustand'
import type { MeetingIndexEntry, Utterance } from '../../common/meeting.ts'
import type { ScreenCaptureConfig } from '../../common/screen-capture.ts'
import { onAccountChange } from '../bridge/account.ts'
import { bridge } from '../bridge/pellwyn.ts'
import {
  addUtterance,
  editLine,
  type LiveTranscript,
  moveSpeakerLines,
  overlayFinalLines,
  overlayTranslation,
  type TakeoverTally,
  updateInterimUtterance,
} from './live-transcript.ts'
import { storedMicId } from './selected-microphone.ts'

export type AppView =
  | 'home'
  | 'meeting'
  | 'needs-speakers'
  | 'review'
  | 'settings'
  | 'vault'
  | 'vault-browser'
  | 'person'
  | 'dictation'
  | 'dictation-history'
  | 'notes'
  | 'projects'
  | 'project'
  | 'company'
  | 'company-meeting'
  | 'company-agentic'
  | 'company-admin'
  | 'company-employees'
  | 'company-person'
  | 'company-contact'
  | 'company-account'

/** Pausing is the flag `isPaused` beside it. */
export type RecordingState = 'idle' | 'starting' | 'recording' | 'stopping'

/** Where the review page jumps to when it opens. */
interface ReviewFocus {
  meetingId: string
  utteranceId: string | null
  startSec: number | null
}

export interface ResolvedParticipant {
  label: string
  entityId?: string | null
  action: string
}

/** Everything about the meeting being recorded; it starts anew with each one. */
interface CurrentMeeting extends Pick<LiveTranscript, 'utterances' | 'speakers' | 'translations'> {
  state: RecordingState
  meetingId: string | null
  startTime: Date | null
  elapsedSeconds: number
  isPaused: boolean
  isRecordingAudio: boolean
  isRecordingScreen: boolean
  screenCaptureConfig: ScreenCaptureConfig | null
  resolvedParticipants: ReadonlyMap<number, ResolvedParticipant>
  languagesDetected: ReadonlySet<string>
  isAutoScrollEnabled: boolean
  highlightUtteranceId: string | null
  notice: string | null
  /** Which sound is missing from the recording right now, in the user's language. */
  soundProblem: string | null
  liveHeadline: string | null
  /** Why nothing is translated, in the user's language. */
  translationProblem: string | null
  expectedSpeakers: number
  inPerson: boolean
  isSttConnected: boolean
}

interface Fields extends CurrentMeeting {
  selectedMicId: string
  audioLevel: { mic: number; system: number }
  /** Empty until the first translation arrives or the user chooses. */
  translationTarget: string
  meetings: MeetingIndexEntry[]
  selectedMeetingId: string | null
  selectedEntityId: string | null
  selectedProjectId: string | null
  selectedNoteId: string | null
  dictationTab: string
  reviewFocus: ReviewFocus | null
  needsSpeakers: Array<{ id: string; title: string }>
  currentView: AppView
  entityReturnView: AppView
  reviewReturnView: AppView
  projectReturnView: AppView
}

/** By their names: the field that each of them sets. */
const SETTERS = {
  setState: 'state',
  setMeetingId: 'meetingId',
  setStartTime: 'startTime',
  setElapsedSeconds: 'elapsedSeconds',
  setIsPaused: 'isPaused',
  setRecordingAudio: 'isRecordingAudio',
  setRecordingScreen: 'isRecordingScreen',
  setScreenCaptureConfig: 'screenCaptureConfig',
  setSelectedMicId: 'selectedMicId',
  setAudioLevel: 'audioLevel',
  setNotice: 'notice',
  setSoundProblem: 'soundProblem',
  setLiveHeadline: 'liveHeadline',
  setTranslationProblem: 'translationProblem',
  setHighlightUtteranceId: 'highlightUtteranceId',
  setSpeakers: 'speakers',
  setResolvedParticipants: 'resolvedParticipants',
  setAutoScroll: 'isAutoScrollEnabled',
  setMeetings: 'meetings',
  setSelectedMeetingId: 'selectedMeetingId',
  setSelectedEntityId: 'selectedEntityId',
  setReviewFocus: 'reviewFocus',
  setSttConnected: 'isSttConnected',
} as const satisfies Record<string, keyof Fields>

type Setters = { [Name in keyof typeof SETTERS]: (value: Fields[(typeof SETTERS)[Name]]) => void }

interface Actions extends Setters {
  incrementElapsed: () => void
  setDiarizationHints: (hints: { expectedSpeakers: number; inPerson: boolean }) => void
  addLanguage: (code: string) => void
  addUtterance: (line: Utterance) => void
  updateInterimUtterance: (line: Utterance) => void
  applyTranslation: (translation: { id: string; lang: string; source: string; text: string }) => void
  setTranslationTarget: (language: string) => void
  clearUtterances: () => void
  moveSpeakerLines: (fromId: number, toId: number) => void
  /** The changed line, or null when nothing is different. */
  editLiveLine: (id: string, change: { text?: string; speakerId?: number | 'new' }) => Utterance | null
  resetMeeting: () => void
  refreshNeedsSpeakers: () => Promise<void>

  setCurrentView: (view: AppView) => void
  /** "Back" leads from these to `fromView`, by default the view that shows now. */
  openMeetingReview: (meetingId: string, fromView?: AppView) => void
  openReviewAt: (focus: ReviewFocus, fromView?: AppView) => void
  openPerson: (entityId: string, fromView?: AppView) => void
  openProject: (projectId: string, fromView?: AppView) => void
  openNote: (noteId: string) => void
  openDictation: (tab?: string) => void
}

const RETURN_VIEWS = {
  person: 'entityReturnView',
  review: 'reviewReturnView',
  project: 'projectReturnView',
} as const

/**
 * Where "Back" leads once a page has opened. The page replaces any earlier one of its kind, so a way back that led
 * through that one now skips it; otherwise a person and a project would lead back to each other for ever.
 */
function returnViewsAfter(
  fields: Fields,
  page: keyof typeof RETURN_VIEWS,
  fromView = fields.currentView,
): Partial<Fields> {
  if (fromView === page) return {}
  const own = RETURN_VIEWS[page]
  const skipping = Object.values(RETURN_VIEWS).filter(field => fields[field] === page)
  return { ...Object.fromEntries(skipping.map(field => [field, fields[own]])), [own]: fromView }
}

function newMeeting(): CurrentMeeting {
  return {
    state: 'idle',
    meetingId: null,
    startTime: null,
    elapsedSeconds: 0,
    isPaused: false,
    isRecordingAudio: false,
    isRecordingScreen: false,
    screenCaptureConfig: null,
    utterances: [],
    translations: new Map(),
    speakers: [{ id: 0, label: 'Speaker 1' }],
    resolvedParticipants: new Map(),
    languagesDetected: new Set(),
    isAutoScrollEnabled: true,
    highlightUtteranceId: null,
    notice: null,
    soundProblem: null,
    liveHeadline: null,
    translationProblem: null,
    expectedSpeakers: 2,
    inPerson: false,
    isSttConnected: false,
  }
}

/** Beside the store, because no view shows it. */
let speakerTakeoverTally: TakeoverTally = new Map()

/** What all views of one window share. A changed list or map is a new one, so identity tells a change. */
export const useMeetingStore = create<Fields & Actions>()((set, get) => {
  const setters = Object.entries(SETTERS).map(([name, field]) => [
    name,
    (value: unknown) => set({ [field]: value }),
  ])
  return {
    ...newMeeting(),
    selectedMicId: storedMicId(),
    audioLevel: { mic: 0, system: 0 },
    translationTarget: '',
    meetings: [],
    selectedMeetingId: null,
    selectedEntityId: null,
    selectedProjectId: null,
    selectedNoteId: null,
    dictationTab: 'home',
    reviewFocus: null,
    needsSpeakers: [],
    currentView: 'home',
    entityReturnView: 'vault-browser',
    reviewReturnView: 'home',
    projectReturnView: 'projects',

    ...(Object.fromEntries(setters) as Setters),
    incrementElapsed: () => set(({ elapsedSeconds }) => ({ elapsedSeconds: elapsedSeconds + 1 })),
    setDiarizationHints: ({ expectedSpeakers, inPerson }) => set({ expectedSpeakers, inPerson }),
    addLanguage: code =>
      set(({ languagesDetected }) =>
        languagesDetected.has(code) ? {} : { languagesDetected: new Set([...languagesDetected, code]) },
      ),

    addUtterance: line => set(state => addUtterance(state, line, speakerTakeoverTally)),
    updateInterimUtterance: line => set(state => updateInterimUtterance(state, line)),
    applyTranslation: ({ id, lang, source, text }) =>
      set(state => {
        const ofLanguage = new Map(state.translations.get(lang)).set(id, { source, text })
        const translations = new Map(state.translations).set(lang, ofLanguage)
        if (!state.translationTarget) {
          return {
            translations,
            translationTarget: lang,
            utterances: overlayFinalLines(state.utterances, lang, translations),
          }
        }
        const at = state.utterances.findIndex(line => line.is_final && line.id === id)
        const line = state.utterances[at]
        if (lang !== state.translationTarget || !line || line.text.trim() !== source) return { translations }
        const overlaid = overlayTranslation(line, lang, translations)
        return overlaid === line
          ? { translations }
          : { translations, utterances: state.utterances.with(at, overlaid) }
      }),
    setTranslationTarget: language =>
      set(state =>
        !language || language === state.translationTarget
          ? {}
          : {
              translationTarget: language,
              utterances: overlayFinalLines(state.utterances, language, state.translations),
            },
      ),
    clearUtterances: () => {
      speakerTakeoverTally = new Map()
      set({ utterances: [], translations: new Map(), languagesDetected: new Set() })
    },
    moveSpeakerLines: (fromId, toId) => set(state => moveSpeakerLines(state, fromId, toId)),
    editLiveLine: (id, change) => {
      const edited = editLine(get(), id, change)
      if (edited) set(edited.change)
      return edited?.line ?? null
    },
    resetMeeting: () => {
      speakerTakeoverTally = new Map()
      set(newMeeting())
    },
    refreshNeedsSpeakers: async () => {
      try {
        const result = await bridge()?.obsidian.getStatus()
        if (!result?.success || !result.data) return
        const { connected, needsSpeakers } = result.data
        set({ needsSpeakers: connected ? (needsSpeakers ?? []) : [] })
      } catch {
        // the banner keeps what it knew
      }
    },

    setCurrentView: view =>
      set(view === 'review' ? { currentView: view, reviewReturnView: 'home' } : { currentView: view }),
    openMeetingReview: (meetingId, fromView) =>
      set({
        selectedMeetingId: meetingId,
        currentView: 'review',
        ...returnViewsAfter(get(), 'review', fromView),
      }),
    openReviewAt: (focus, fromView) => {
      set({ reviewFocus: focus })
      get().openMeetingReview(focus.meetingId, fromView)
    },
    openPerson: (entityId, fromView) =>
      set({
        selectedEntityId: entityId,
        currentView: 'person',
        ...returnViewsAfter(get(), 'person', fromView),
      }),
    openProject: (projectId, fromView) =>
      set({
        selectedProjectId: projectId,
        currentView: 'project',
        ...returnViewsAfter(get(), 'project', fromView),
      }),
    openNote: noteId => set({ selectedNoteId: noteId, currentView: 'notes' }),
    openDictation: (tab = 'home') => set({ dictationTab: tab, currentView: 'dictation' }),
  }
})

onAccountChange(() =>
  useMeetingStore.setState({
    meetings: [],
    needsSpeakers: [],
    selectedEntityId: null,
    selectedProjectId: null,
    selectedNoteId: null,
    reviewFocus: null,
  }),
)
