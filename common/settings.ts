import type { UiLanguage } from './text-lookup.ts'

/** The user's choices, shared by the whole application; a key that was never written has its default. */
export interface Settings {
  /** "default" is the system's default device; the recording screen uses `selectedMicId`. */
  defaultMicrophoneId: string
  audioFormat: 'mp3' | 'webm' | 'wav'
  /** "auto" follows the meeting. */
  summaryLanguage: string
  /** Empty: the interface language. */
  translationTargetLanguage: string
  /** "auto" follows the meeting. */
  notesLanguage: string
  defaultLlmModel: string
  chatLlmModel: string
  homeChatModel: string
  customSummaryPrompt: string
  /** The two older language settings, read only when a settings file of an older build is taken over. */
  transcriptionMode: string
  transcriptionLanguage: string
  /** Empty: automatic. */
  primaryLanguages: string[]
  defaultSavePath: string
  /** Only false makes the recording page ask for a place. */
  autoSave: boolean
  screenRecordingQuality: string
  theme: 'dark' | 'light'
  transcriptFontSize: number
  shareIncludeAudio: boolean
  shareIncludeVideo: boolean
  /** Empty: no notes-app folder is connected. */
  obsidianVaultPath: string
  obsidianAutoSync: boolean
  /** Meetings shorter than this many seconds are not exported; 0 means 180 too. */
  obsidianMinSeconds: number

  /** Absent: the system's language decides. */
  uiLanguage?: UiLanguage
  primaryLanguagesMigrated?: boolean
  obsidianLastSync?: string
  selectedMicId?: string
  /** Exactly false turns the live notes of a running meeting off. */
  liveNotesEnabled?: boolean
  /** Labels speakers on this computer while a meeting runs. */
  liveSpeakersEnabled?: boolean
}

/** The user's own service keys stand beside the choices and never leave with them. */
export type SecretSlot = 'llmApiKey' | 'sttApiKey'
export const SECRET_SLOTS: readonly SecretSlot[] = ['llmApiKey', 'sttApiKey']
