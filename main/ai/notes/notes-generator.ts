/*
 * Has a chat model write meeting notes in two ways. A rolling update sends the notes and lines
 * that the caller passes in, and hands back the raw reply without storing anything. The other
 * entry points go through one shared pass, which loads the stored notes and the meeting, asks for
 * notes on the whole transcript, saves them and then reports them as written. Passes run under a
 * lock keyed by meeting id, and the check whether notes are still wanted is made inside that lock.
 */
import type { RollingNotesRequest } from '../../../bridge/notes.ts'
import type { FailureCode } from '../../../common/failure-codes.ts'
import type { MeetingData, MeetingNotes } from '../../../common/meeting.ts'
import { areUnfinished, lacksFinalNotes } from '../../../common/meeting-notes/final-notes.ts'
import {
  languageMix,
  languageShares,
  notesLanguage,
  notesLanguageName,
} from '../../../common/meeting-notes/language-mix.ts'
import { applyNotesReply } from '../../../common/meeting-notes/merge.ts'
import { NOTES_LIMITS, parseNotesReply } from '../../../common/meeting-notes/reply.ts'
import { ownNameIn, withUserAsMe } from '../../../common/speakers/speaker-labels.ts'
import { messageOf } from '../../../common/values.ts'
import type { AccountScope } from '../../basics/account-scope.ts'
import { KeyedLock } from '../../basics/keyed-lock.ts'
import { CodedError } from '../../basics/requests.ts'
import type { RecordingService } from '../../library/recording-service.ts'
import type { SettingsStore } from '../../settings/settings-store.ts'
import { mainText } from '../../texts/main-text.ts'
import { LlmReplyError } from '../llm-gateway.ts'
import type { AskChatModel } from '../meeting-request.ts'
import { finalNotesPrompt, rollingNotesPrompt } from './notes-prompts.ts'

/** An older one is finished when it is opened. */
const RECENT_MEETINGS = 20

interface NotesGeneratorDeps {
  ask: AskChatModel
  settings: Pick<SettingsStore, 'get'>
  library: Pick<
    RecordingService,
    'loadNotes' | 'saveNotes' | 'getMeetingData' | 'getMeetingsList' | 'findMeeting'
  >
  account: () => AccountScope
  selfName: () => string | null
  /** Final notes have been stored. */
  onWritten: (meetingId: string) => void
}

/** Has a meeting's notes written. Stored notes are only ever replaced by a reply that could be read. */
export class MeetingNotesGenerator {
  readonly #deps: NotesGeneratorDeps
  /** They take turns: one that was asked for later may have other lines to read. */
  readonly #passes = new KeyedLock()

  constructor(deps: NotesGeneratorDeps) {
    this.#deps = deps
  }

  async rollingUpdate(request: RollingNotesRequest): Promise<{ text: string; selfName: string | null }> {
    const selfName = this.#deps.selfName()
    try {
      const text = await this.#deps.ask(
        {
          task: 'notes',
          ...rollingNotesPrompt(request, selfName),
          max_tokens: NOTES_LIMITS.UPDATE_MAX_TOKENS,
          reasoning: { effort: 'low', exclude: true },
        },
        { background: true },
      )
      // The name goes back with the text, so the caller can read the reply with the name the
      // prompt used, even if it changes meanwhile.
      return { text, selfName }
    } catch (error) {
      // A model error keeps its failure code and carries its status in the message; other errors
      // pass through unchanged.
      throw error instanceof LlmReplyError
        ? new CodedError(error.code, `notes update failed (${error.status})`)
        : error
    }
  }

  /** After a meeting is saved; a short one without notes is left alone. */
  async finalize(meetingId: string): Promise<void> {
    // The check is handed over as a function, so it sees notes that a pass ahead in the queue has
    // just stored.
    await this.#passes.run(meetingId, () => this.#pass(meetingId, lacksFinalNotes))
  }

  /** For meetings whose final pass failed, or was cut off by the end of the application. */
  async finishRecent(): Promise<void> {
    const { library, account } = this.#deps
    const { signal } = account()
    for (const { id } of (await library.getMeetingsList()).slice(0, RECENT_MEETINGS)) {
      const notes = await library.loadNotes(id)
      // An abort ends the whole loop before another request is started, not just the turn of this
      // meeting.
      if (signal.aborted) return
      if (!areUnfinished(notes)) continue
      // Waiting here handles the meetings one at a time, and catching here lets the rest go on
      // after one fails.
      await this.finalize(id).catch(error => console.warn('[Notes] still unfinished:', messageOf(error)))
    }
  }

  async generate(meetingId: string, { force = false } = {}): Promise<MeetingNotes> {
    // Without force, finished notes that have sections come back as stored and no model is asked.
    const isWanted = (notes: MeetingNotes | null) => force || !notes?.sections.length || areUnfinished(notes)
    const notes = await this.#passes.run(meetingId, () => this.#pass(meetingId, isWanted))
    // Null means that nothing was stored and nothing could be written. A forced pass that writes
    // nothing still answers with the stored notes.
    if (!notes) throw new Error(mainText('errors.notesNotEnough'))
    return notes
  }

  /**
   * Answers the new notes, or the stored ones wherever it stops early without an error.
   */
  async #pass(meetingId: string, isWanted: typeof lacksFinalNotes): Promise<MeetingNotes | null> {
    const { library, settings, account, onWritten } = this.#deps
    const { signal } = account()
    const existing = await library.loadNotes(meetingId)
    const meeting = await library.getMeetingData(meetingId)
    if (!meeting || !isWanted(existing, meeting.utterances)) return existing

    const mix = languageMix(meeting.utterances, meeting.metadata.languages_detected)
    const language = notesLanguage(settings.get('notesLanguage'), mix[0]?.code)
    const written = await this.#consolidate(meeting, language)
    // The request may take long, so the abort is checked again before anything is saved.
    signal.throwIfAborted()
    // of a meeting that was deleted meanwhile nothing may come back
    if (!written || !(await library.findMeeting(meetingId))) return existing
    // Sections are replaced whole, while a reply without a headline keeps the stored one. Stored
    // notes that have sections make the source 'consolidated'; missing or empty ones make it
    // 'backfill'.
    const notes: MeetingNotes = {
      version: 1,
      meeting_id: meetingId,
      generated_at: new Date().toISOString(),
      source: existing?.sections.length ? 'consolidated' : 'backfill',
      primary_language: language,
      headline: written.headline ?? existing?.headline ?? null,
      sections: written.sections,
      language_mix: languageShares(mix),
    }
    // Saving comes first, so a listener that loads the notes finds the new ones, and a failed save
    // reports nothing.
    await library.saveNotes(meetingId, notes)
    onWritten(meetingId)
    return notes
  }

  async #consolidate({ metadata, utterances }: MeetingData, language: string) {
    // A line without is_final counts as final. The model cites positions in this filtered list: if
    // the second of three utterances is blank, the third is cited as [2].
    const lines = utterances.filter(line => line.is_final !== false && line.text?.trim())
    if (lines.length === 0) return null
    const { title, duration_seconds = 0 } = metadata
    const selfName = ownNameIn(metadata, this.#deps.selfName())
    const speakers = withUserAsMe(metadata.speakers ?? [], metadata, { name: selfName })
    const prompt = finalNotesPrompt(
      { lines, speakers, title, language: notesLanguageName(language), minutes: duration_seconds / 60 },
      selfName,
    )
    // a model can spend its whole budget on thinking
    for (const reasoning of [{ effort: 'medium', exclude: true }, { enabled: false }] as const) {
      // Both attempts get the same token limit; the second turns reasoning off, which leaves the
      // limit to the answer.
      const options = {
        task: 'notes',
        max_tokens: NOTES_LIMITS.FINAL_MAX_TOKENS,
        temperature: 0.3,
        reasoning,
      } as const
      const text = await this.#deps.ask({ ...prompt, ...options }, { mayBeEmpty: true })
      // The parser gets the same speakers and own name as the prompt, so names in the reply can be
      // matched to what the model was shown.
      const reply = parseNotesReply(text, speakers, selfName)
      // Applied to an empty note, so the result holds what this reply says and nothing of the
      // stored sections.
      const written = reply && applyNotesReply([], null, reply, Date.now())
      if (written?.sections.length) return written
    }
    // Throwing keeps this apart from the null for a meeting without lines, and leaves the stored
    // notes untouched.
    throw new CodedError('llm_incomplete' satisfies FailureCode, 'The reply held no notes.')
  }
}
