import { createStore } from 'zustand'
import type { Pellwyn } from '../../bridge/pellwyn.ts'
import type { NotesSection } from '../../common/meeting.ts'
import type { MeetingChatContext } from '../../common/meeting-chat.ts'
import { BASE_LANGUAGE, notesLanguageName } from '../../common/meeting-notes/language-mix.ts'
import { applyNotesReply } from '../../common/meeting-notes/merge.ts'
import { parseNotesReply } from '../../common/meeting-notes/reply.ts'
import { withTimeout } from '../../common/timers.ts'
import { messageOf } from '../../common/values.ts'
import { dataOf, resultOf } from '../bridge/result.ts'
import { countSpokenWords, shouldUpdateLiveNotes } from './schedule.ts'

const UPDATE_TIMEOUT_MS = 45_000
const FAILURES_BEFORE_FALLBACK = 3

/** "fallback": updates keep failing, and the last good notes stay. "disabled": switched off in the settings. */
export type LiveNotesMode = 'live' | 'fallback' | 'disabled'

interface RollingNotesState {
  sections: NotesSection[]
  headline: string | null
  /** The one that they were last written in. */
  language: string
  generating: boolean
  mode: LiveNotesMode
}

interface RollingNotesDeps {
  notes: Pick<Pellwyn['notes'], 'rolling' | 'savePartial'> | undefined
  getContext: () => MeetingChatContext
}

/** The notes of a running meeting. One update runs at a time, and one that fails changes nothing. */
export class RollingNotes {
  readonly state = createStore<RollingNotesState>(() => ({
    sections: [],
    headline: null,
    language: BASE_LANGUAGE,
    generating: false,
    mode: 'live',
  }))
  readonly #deps: RollingNotesDeps
  readonly #startedAt = Date.now()
  #lastUpdateAt = this.#startedAt
  #linesCovered = 0
  #updatesDone = 0
  #failures = 0
  #forceNext = false

  constructor(deps: RollingNotesDeps) {
    this.#deps = deps
  }

  readonly retry = (): void => {
    this.#failures = 0
    this.#forceNext = true
    this.state.setState({ mode: 'live' })
  }

  /** Updates the notes when that is due. After `signal`, a late reply is dropped: final notes may exist by then. */
  async tick(paused: boolean, language: () => string, signal: AbortSignal): Promise<void> {
    const { generating, mode, sections } = this.state.getState()
    if (generating || mode === 'disabled') return
    const context = this.#deps.getContext()
    const unread = [...context.utterances.slice(this.#linesCovered), ...(context.livePartial ?? [])]
    const newWords = unread.reduce((sum, { text }) => sum + countSpokenWords(text), 0)
    const isDue = shouldUpdateLiveNotes({
      elapsedSec: Math.max(context.duration_seconds, (Date.now() - this.#startedAt) / 1000),
      sinceLastUpdateSec: (Date.now() - this.#lastUpdateAt) / 1000,
      updatesDone: this.#updatesDone,
      failures: this.#failures,
      noteEmpty: sections.length === 0,
      newWords,
      paused,
    })
    if (!isDue && !(this.#forceNext && newWords > 0)) return

    this.#forceNext = false
    this.state.setState({ generating: true })
    try {
      // topics that a reply doesn't mention stay as they are, so another language would mix with theirs
      await this.#update(context, sections.length > 0 ? this.state.getState().language : language(), signal)
      this.#failures = 0
    } catch (error) {
      console.warn('[LiveNotes] update failed:', messageOf(error))
      this.#failures += 1
    }
    this.#lastUpdateAt = Date.now()
    this.state.setState({
      generating: false,
      mode: this.#failures >= FAILURES_BEFORE_FALLBACK ? 'fallback' : 'live',
    })
  }

  async #update(context: MeetingChatContext, language: string, signal: AbortSignal): Promise<void> {
    const { notes } = this.#deps
    const { sections, headline } = this.state.getState()
    const { meetingId, utterances, livePartial = [], speakers, duration_seconds } = context
    const request = notes?.rolling({
      sections,
      headline,
      lines: utterances,
      from: Math.min(this.#linesCovered, utterances.length),
      partial: livePartial,
      speakers,
      language: notesLanguageName(language),
      minutes: Math.max(1, duration_seconds / 60),
    })
    const { text, selfName } = await withTimeout(UPDATE_TIMEOUT_MS, dataOf(request), 'timed out')
    if (signal.aborted) return
    const reply = parseNotesReply(text, speakers, selfName)
    // not the reply itself: logs are exported, and it holds what was said
    if (!reply) throw new Error(`reply did not parse (${text.length} characters)`)
    const merged = applyNotesReply(sections, headline, reply, Date.now())
    this.state.setState({ ...merged, ...(!reply.noChange && { language }) })
    this.#linesCovered = utterances.length
    this.#updatesDone += 1
    if (reply.noChange || !meetingId) return
    void resultOf(
      notes?.savePartial(meetingId, {
        version: 1,
        meeting_id: meetingId,
        generated_at: new Date().toISOString(),
        source: 'live',
        primary_language: language,
        ...merged,
      }),
    )
  }
}
