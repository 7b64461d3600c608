import { create } from 'zustand'
import { combine } from 'zustand/middleware'
import type { MeetingIndexEntry, MeetingSpeaker, Utterance } from '../../common/meeting.ts'
import type { ScreenCaptureConfig } from '../../common/screen-capture.ts'
import type { LineCorrection } from '../../common/transcript/transcript-edit.ts'
import { onAccountChange } from '../bridge/account.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'
import { readStored, writeStored } from '../kit/page-storage.ts'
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

/** A name for whoever speaks `at` that second, which the recogniser may tell only later. */
interface GivenName {
  at: number
  label: string
  give: (speakerId: number) => void
  /** As they were called then. */
  speakers: readonly MeetingSpeaker[]
}

/** Everything about the meeting being recorded; it starts anew with each one. */
function newMeeting() {
  return {
    state: 'idle' as RecordingState,
    meetingId: null as string | null,
    startTime: null as Date | null,
    elapsedSeconds: 0,
    isPaused: false,
    isRecordingAudio: false,
    isRecordingScreen: false,
    screenCaptureConfig: null as ScreenCaptureConfig | null,
    utterances: [] as Utterance[],
    translations: new Map() as LiveTranscript['translations'],
    speakers: [{ id: 0, label: 'Speaker 1' }] as MeetingSpeaker[],
    resolvedParticipants: new Map() as ReadonlyMap<number, ResolvedParticipant>,
    givenNames: [] as GivenName[],
    languagesDetected: new Set() as ReadonlySet<string>,
    isAutoScrollEnabled: true,
    highlightUtteranceId: null as string | null,
    notice: null as string | null,
    /** Which sound is missing from the recording right now, in the user's language. */
    soundProblem: null as string | null,
    liveHeadline: null as string | null,
    /** Why nothing is translated, in the user's language. */
    translationProblem: null as string | null,
    expectedSpeakers: 2,
    inPerson: false,
    isSttConnected: false,
  }
}

export const MICROPHONE_KEY = 'tavrine.selectedMicId'
/** The microphone chosen last on this computer; "default" follows the system. */
export const storedMicId = () => readStored(MICROPHONE_KEY) || 'default'

const initial = {
  ...newMeeting(),
  selectedMicId: storedMicId(),
  audioLevel: { mic: 0, system: 0 },
  /** Empty until the first translation arrives or the user chooses. */
  translationTarget: '',
  meetings: [] as MeetingIndexEntry[],
  /** The account whose list has come. */
  meetingsOf: null as string | null,
  selectedMeetingId: null as string | null,
  selectedEntityId: null as string | null,
  selectedProjectId: null as string | null,
  selectedNoteId: null as string | null,
  dictationTab: 'home',
  reviewFocus: null as ReviewFocus | null,
  needsSpeakers: [] as Array<{ id: string; title: string }>,
  currentView: 'home' as AppView,
  entityReturnView: 'vault-browser' as AppView,
  reviewReturnView: 'home' as AppView,
  projectReturnView: 'projects' as AppView,
}

type Fields = typeof initial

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

/** Beside the store, because no view shows it. */
let speakerTakeoverTally: TakeoverTally = new Map()

/** What all views of one window share. A changed list or map is a new one, so identity tells a change. */
export const useMeetingStore = create(
  combine(initial, (set, get) => {
    const setters = Object.entries(SETTERS).map(([name, field]) => [
      name,
      (value: unknown) => set({ [field]: value }),
    ])
    /** "Back" leads from this and the other pages to `fromView`, by default the view that shows now. */
    const openMeetingReview = (meetingId: string, fromView?: AppView) =>
      set({
        selectedMeetingId: meetingId,
        currentView: 'review',
        ...returnViewsAfter(get(), 'review', fromView),
      })
    /** By speaker: the name that they got like this. */
    const given = new Map<number, string | undefined>()
    const giveNames = () => {
      for (const name of get().givenNames) {
        const said = get().utterances.find(
          line => line.is_final && line.start <= name.at && line.end >= name.at,
        )
        if (!said) continue
        set(({ givenNames }) => ({ givenNames: givenNames.filter(other => other !== name) }))
        const id = said.speaker_id
        const labelIn = (speakers: readonly MeetingSpeaker[]) => speakers.find(each => each.id === id)?.label
        const [before, now] = [name.speakers, get().speakers].map(labelIn)
        // who was called otherwise since keeps that
        if (before !== undefined && now !== before && now !== given.get(id)) continue
        name.give(id)
        given.set(id, labelIn(get().speakers))
      }
    }
    return {
      ...(Object.fromEntries(setters) as Setters),
      setSelectedMicId: (selectedMicId: string) => {
        writeStored(MICROPHONE_KEY, selectedMicId)
        set({ selectedMicId })
      },
      incrementElapsed: () => set(({ elapsedSeconds }) => ({ elapsedSeconds: elapsedSeconds + 1 })),
      setDiarizationHints: ({ expectedSpeakers, inPerson }: Pick<Fields, 'expectedSpeakers' | 'inPerson'>) =>
        set({ expectedSpeakers, inPerson }),
      addLanguage: (code: string) =>
        set(({ languagesDetected }) =>
          languagesDetected.has(code) ? {} : { languagesDetected: new Set([...languagesDetected, code]) },
        ),

      addUtterance: (line: Utterance) => {
        set(state => addUtterance(state, line, speakerTakeoverTally))
        giveNames()
      },
      giveName: (name: Omit<GivenName, 'speakers'>) => {
        set(({ givenNames, speakers }) => {
          const corrected = givenNames.find(({ at }) => at === name.at)
          const others = givenNames.filter(given => given !== corrected)
          return { givenNames: [...others, { speakers, ...corrected, ...name }] }
        })
        giveNames()
      },
      updateInterimUtterance: (line: Utterance) => set(state => updateInterimUtterance(state, line)),
      applyTranslation: ({ id, lang, source, text }: Record<'id' | 'lang' | 'source' | 'text', string>) =>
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
          if (lang !== state.translationTarget || !line || line.text.trim() !== source)
            return { translations }
          const overlaid = overlayTranslation(line, lang, translations)
          return overlaid === line
            ? { translations }
            : { translations, utterances: state.utterances.with(at, overlaid) }
        }),
      setTranslationTarget: (language: string) =>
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
      moveSpeakerLines: (fromId: number, toId: number) => set(state => moveSpeakerLines(state, fromId, toId)),
      /** Returns the changed line, or null when nothing is different. */
      editLiveLine: (id: string, change: LineCorrection): Utterance | null => {
        const edited = editLine(get(), id, change)
        if (edited) set(edited.change)
        return edited?.line ?? null
      },
      resetMeeting: () => {
        speakerTakeoverTally = new Map()
        // "Back" leads to no meeting that has ended
        const ways = Object.values(RETURN_VIEWS).filter(field => get()[field] === 'meeting')
        set({ ...newMeeting(), ...Object.fromEntries(ways.map(field => [field, 'home'])) })
      },
      refreshNeedsSpeakers: async () => {
        const result = await resultOf(bridge()?.obsidian.getStatus())
        // the banner keeps what it knew
        if (!result.success || !result.data) return
        const { connected, needsSpeakers } = result.data
        set({ needsSpeakers: connected ? (needsSpeakers ?? []) : [] })
      },

      setCurrentView: (view: AppView) =>
        set(view === 'review' ? { currentView: view, reviewReturnView: 'home' } : { currentView: view }),
      openMeetingReview,
      openReviewAt: (focus: ReviewFocus, fromView?: AppView) => {
        set({ reviewFocus: focus })
        openMeetingReview(focus.meetingId, fromView)
      },
      openPerson: (entityId: string, fromView?: AppView) =>
        set({
          selectedEntityId: entityId,
          currentView: 'person',
          ...returnViewsAfter(get(), 'person', fromView),
        }),
      openProject: (projectId: string, fromView?: AppView) =>
        set({
          selectedProjectId: projectId,
          currentView: 'project',
          ...returnViewsAfter(get(), 'project', fromView),
        }),
      openNote: (noteId: string) => set({ selectedNoteId: noteId, currentView: 'notes' }),
      openDictation: (tab = 'home') => set({ dictationTab: tab, currentView: 'dictation' }),
    }
  }),
)

onAccountChange(() =>
  useMeetingStore.setState({
    meetings: [],
    meetingsOf: null,
    needsSpeakers: [],
    selectedEntityId: null,
    selectedProjectId: null,
    selectedNoteId: null,
    reviewFocus: null,
  }),
)
