import type { NoteSource } from '../../common/memory/notes.ts'
import type { TextKey } from '../texts/dictionary.ts'

/** The value of "No project" in a select. */
export const NO_PROJECT = '__none'

export const SOURCE_LABELS: Partial<Record<NoteSource, TextKey>> = {
  dictation: 'notesFeature.sourceDictation',
  memory: 'notesFeature.sourceMemory',
  voice: 'notesFeature.sourceVoice',
  meeting: 'notesFeature.sourceMeeting',
}
