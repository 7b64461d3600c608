import { baseLanguage } from '../../../common/languages.ts'
import type { MeetingNotes, NotesSection } from '../../../common/meeting.ts'
import { BASE_LANGUAGE, languageMix, secondaryLanguage } from '../../../common/meeting-notes/language-mix.ts'
import { noteItems, renderSections } from '../../../common/meeting-notes/renderings.ts'
import type { AccountScope } from '../../basics/account-scope.ts'
import type { RecordingService } from '../../library/recording-service.ts'
import { mainText } from '../../texts/main-text.ts'
import type { AskChatModel } from '../meeting-request.ts'
import { translateItems } from './translation-items.ts'

interface NotesTranslatorDeps {
  ask: AskChatModel
  library: Pick<RecordingService, 'loadNotes' | 'editNotes' | 'getMeetingData'>
  account: () => AccountScope
}

/** Keeps translated copies inside a meeting's notes, and asks the model only for what they still lack. */
export class NotesTranslator {
  readonly #deps: NotesTranslatorDeps
  /** Meeting id to language to item id to translation. */
  readonly #cache = new Map<string, Map<string, Map<string, string>>>()

  constructor(deps: NotesTranslatorDeps) {
    this.#deps = deps
  }

  forget(meetingId: string): void {
    this.#cache.delete(meetingId)
  }

  /** Translates fresh final notes into the meeting's other language, when it has one. */
  async ensureSecondary(meetingId: string): Promise<void> {
    const meeting = await this.#deps.library.getMeetingData(meetingId)
    if (!meeting?.notes?.sections.length) return
    const mix = languageMix(meeting.utterances, meeting.metadata.languages_detected)
    const language = secondaryLanguage(mix, meeting.notes.primary_language)
    if (language) await this.translate(meetingId, language)
  }

  /** `liveSections` are the notes of a running meeting as the page holds them. */
  async translate(meetingId: string, language: string, liveSections?: NotesSection[]): Promise<MeetingNotes> {
    const { ask, library, account } = this.#deps
    const { signal } = account()
    const code = baseLanguage(language)
    const stored = await library.loadNotes(meetingId)
    if (!code || code === (stored?.primary_language ?? BASE_LANGUAGE)) {
      if (!stored) throw new Error(mainText('errors.notesNone'))
      return stored
    }
    const sections = liveSections?.length ? liveSections : (stored?.sections ?? [])
    if (sections.length === 0) throw new Error(mainText('errors.notesNothingToTranslate'))

    const known = this.#cached(meetingId, code)
    for (const { id, text } of noteItems(stored?.renderings?.[code] ?? [])) known.set(id, text)
    const items = noteItems(sections).filter(({ id }) => !known.has(id))
    const speakers = (items.length > 0 && (await library.getMeetingData(meetingId))?.metadata.speakers) || []
    const speakerLabels = speakers.map(({ id, label }) => `${id}: ${label}`)
    await translateItems(ask, { items, language: code, speakerLabels }, known, signal)

    const base = stored ?? liveNotes(meetingId)
    const translated = withRendering({ ...base, sections }, code, renderSections(sections, known))
    // The model may have taken minutes. Newer notes, or the meeting's deletion, must not be undone.
    await library.editNotes(meetingId, now => {
      if (!now) return stored ? null : translated
      return isSameText(now.sections, sections)
        ? withRendering(now, code, renderSections(sections, known))
        : null
    })
    return translated
  }

  #cached(meetingId: string, code: string): Map<string, string> {
    const languages = this.#cache.get(meetingId) ?? new Map<string, Map<string, string>>()
    const translations = languages.get(code) ?? new Map<string, string>()
    this.#cache.set(meetingId, languages.set(code, translations))
    return translations
  }
}

function liveNotes(meeting_id: string): Omit<MeetingNotes, 'sections'> {
  const generated_at = new Date().toISOString()
  return { version: 1, meeting_id, generated_at, source: 'live', primary_language: BASE_LANGUAGE }
}

function withRendering(notes: MeetingNotes, code: string, rendering: NotesSection[]): MeetingNotes {
  return { ...notes, renderings: { ...notes.renderings, [code]: rendering } }
}

function isSameText(a: readonly NotesSection[], b: readonly NotesSection[]): boolean {
  return JSON.stringify(noteItems(a)) === JSON.stringify(noteItems(b))
}
