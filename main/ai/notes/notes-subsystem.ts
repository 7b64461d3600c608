/*
 * Wires the notes generator and two translators to one library, account and chat model, and
 * exposes them as request handlers. Events drive the automatic work: a saved meeting gets its
 * final notes, a deleted one has its translations forgotten, and catching up with other devices
 * finishes recent notes. Once the generator has stored notes, the old translations go, a new one
 * is started in the background and the main window is told. Requests are checked for their basic
 * shape before use where the code below demands it.
 */
import { isRecord } from '../../../common/values.ts'
import type { AccountScope } from '../../basics/account-scope.ts'
import { inBackground } from '../../basics/in-background.ts'
import type { Push } from '../../basics/push.ts'
import type { Subsystem } from '../../basics/subsystem.ts'
import type { RecordingService } from '../../library/recording-service.ts'
import type { SettingsStore } from '../../settings/settings-store.ts'
import { mainText } from '../../texts/main-text.ts'
import type { LlmGateway } from '../llm-gateway.ts'
import { chatModel } from '../meeting-request.ts'
import { NotesTranslator } from '../translation/notes-translator.ts'
import { TranscriptTranslator } from '../translation/transcript-translator.ts'
import { MeetingNotesGenerator } from './notes-generator.ts'

interface MeetingNotesDeps {
  gateway: LlmGateway
  settings: SettingsStore
  recordings: RecordingService
  account: () => AccountScope
  selfName: () => string | null
  sendToMainWindow: Push
  /** The meetings of other devices have arrived, with notes that were finished there. */
  onCaughtUp: (listener: () => void) => void
}

/** A meeting's structured notes, and the translation of notes and transcripts. */
export function createMeetingNotesSubsystem(deps: MeetingNotesDeps): Subsystem {
  const { gateway, settings, recordings: library, account, selfName, sendToMainWindow } = deps
  // One set of dependencies for the generator and both translators, so they ask the same model and
  // read the same library.
  const shared = { ask: chatModel(settings, gateway), library, account }
  const notesTranslator = new NotesTranslator(shared)
  const transcriptTranslator = new TranscriptTranslator(shared)
  const generator = new MeetingNotesGenerator({
    ...shared,
    settings,
    selfName,
    onWritten: id => {
      // Forgetting has to come before the new translation starts, since the stored one belongs to
      // the replaced notes.
      notesTranslator.forget(id)
      // In the background, so the window hears of the new notes without waiting for a translation,
      // and a failed translation doesn't fail the notes.
      inBackground('notes', 'translating the notes failed', () => notesTranslator.ensureSecondary(id))
      sendToMainWindow('notes:updated', { id })
    },
  })
  library.subscribeMeetingEvents((kind, id) => {
    // A meeting may be saved more than once; finalize decides whether notes are still lacking.
    if (kind === 'saved')
      inBackground('notes', 'writing the final notes failed', () => generator.finalize(id))
    if (kind === 'deleted') notesTranslator.forget(id)
  })
  // Waiting for this event lets notes that another device finished count as finished, so they
  // aren't written a second time.
  deps.onCaughtUp(() => inBackground('notes', 'finishing notes failed', () => generator.finishRecent()))

  return {
    registerHandlers: handle =>
      handle('notes', {
        rolling: request => {
          demand(isRecord(request) && Array.isArray(request.lines) && Array.isArray(request.sections))
          return generator.rollingUpdate(request)
        },
        savePartial: (meetingId, notes) => {
          // Version 1 is the version the generator writes. This save goes straight to the library
          // and not through onWritten.
          demand(meetingId && notes?.version === 1 && Array.isArray(notes.sections))
          return library.saveNotes(meetingId, notes)
        },
        get: meetingId => library.loadNotes(meetingId),
        // Just the value true forces a rewrite; missing options or another truthy value do not.
        generate: (meetingId, options) => generator.generate(meetingId, { force: options?.force === true }),
        translate: (meetingId, language, sections) =>
          notesTranslator.translate(meetingId, language, sections),
        translateTranscript: (meetingId, language) => {
          demand(meetingId && language)
          return transcriptTranslator.translate(meetingId, language)
        },
      }),
  }
}

/**
 * Goes by truthiness, so an empty meeting id is turned away like a missing one, with an error in
 * the user's wording.
 */
function demand(isValid: unknown): void {
  if (!isValid) throw new Error(mainText('errors.invalidRequest'))
}
