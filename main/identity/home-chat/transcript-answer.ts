/*
 * A question is answered in rounds: meetings are chosen, their transcripts put into a system
 * prompt, and the model's reply streamed. If the reply asks to open meetings, those are loaded,
 * the prompt is built again and the model is asked once more. Retrieval runs once per question,
 * and its chunks serve both the choice of meetings and the excerpts in each round. The meetings
 * used last are remembered for the conversation, so that a follow-up question starts from them.
 */
import { namedDay } from '../../../common/clock.ts'
import type { VaultAskRequest } from '../../../common/home-chat.ts'
import type { VaultStore } from '../../../common/identity/vault-store.ts'
import { distinctById, distinctValues } from '../../../common/values.ts'
import { meetingSelectionPrompt, parseMeetingSelection, scoreMeetingRelevance } from '../meeting-selection.ts'
import {
  meetingSummaries,
  newestFirst,
  transcriptText,
  type VaultMeetingSummary,
} from '../meeting-summaries.ts'
import { mentionedEntities } from '../people/person-brief.ts'
import type { VaultContext } from '../vault-context.ts'
import { conversationKey, HISTORY_LENGTH, lastTurns, queryText } from './conversation.ts'
import { matchOpenRequests, openRequestHolder, parseOpenRequest } from './open-request.ts'
import { RetrievalIndex, type RetrievedChunk } from './retrieval-index.ts'
import { homeChatSystemPrompt, type OpenedMeeting } from './transcript-prompt.ts'

const RETRIEVED_CHUNKS = 40
const CHOSEN_MEETINGS = 20
/**
 * Leaves room for the 20 chosen meetings and the six that one request can name, so the first
 * opening pushes none out.
 */
const CHOSEN_AFTER_OPENING = 26
const TRANSCRIPT_CHARS = 80_000
const EXCERPT_CHARS = 8_000
/**
 * Shared by all transcripts of a prompt: five of the full 80,000 characters use it up.
 */
const PROMPT_CHARS = 400_000
/**
 * Requests in the first two replies can load meetings. One in the third only gets the order to
 * stop, and the fourth reply is final whatever it says.
 */
const OPENING_REPLIES = 2
const MOST_REPLIES = 4

const STOP_ASKING =
  'The meetings you asked to open are already loaded above, or do not exist. Do not ask to open meetings again. Answer now from the transcripts you have.'

/** Answers the home chat from whole transcripts, for the time when the memory database isn't ready. */
export class TranscriptAnswers {
  readonly #context: VaultContext
  readonly #index = new RetrievalIndex()
  /** By conversation: the meetings of its last prompt, which a follow-up question keeps. */
  readonly #sticky = new Map<string, string[]>()

  constructor(context: VaultContext) {
    this.#context = context
  }

  async answer(
    request: VaultAskRequest,
    onDelta: (text: string) => void,
    signal: AbortSignal,
    store: VaultStore,
  ): Promise<{ full: string; material: string }> {
    const { library, model, vault } = this.#context
    const index = await meetingSummaries(library, store.excludedMeetingIds)
    const chunks = await this.#retrieve(expandQuery(queryText(request), store), store)
    let chosen = await this.#choose(request, index, chunks, signal)
    let meetings = await this.#load(chosen, [], chunks)
    // A function because it reads `meetings` at the time of the call: it has to be called again
    // after each load, or the model would see the old transcripts.
    const prompt = () => homeChatSystemPrompt({ store, meetings, index, today: namedDay(vault.nowIso()) })
    const history = lastTurns(request.messages, HISTORY_LENGTH)

    let system = prompt()
    let reply = ''
    for (let replies = 1; replies <= MOST_REPLIES; replies++) {
      // Each reply needs a new holder, as it keeps the held text and whether anything was shown.
      const holder = openRequestHolder(onDelta)
      reply = await model.stream({
        system,
        history,
        question: request.question,
        onDelta: holder.push,
        signal,
      })
      const items = parseOpenRequest(reply)
      holder.end(items !== null)
      if (!items) break
      // A meeting that is there only as an excerpt doesn't count as open, so the model may ask for
      // it in full.
      const isOpen = ({ id }: VaultMeetingSummary) =>
        meetings.some(open => open.id === id && open.transcript && !open.excerpt)
      const requested = matchOpenRequests(items, index).filter(meeting => !isOpen(meeting))
      if (replies > OPENING_REPLIES || requested.length === 0) {
        system += `\n\n${STOP_ASKING}`
        continue
      }
      // Requested meetings go first, so they survive the cut and draw on the character budget
      // before the others.
      chosen = distinctById([...requested, ...chosen]).slice(0, CHOSEN_AFTER_OPENING)
      meetings = await this.#load(chosen, requested, chunks)
      system = prompt()
    }
    const used = meetings.filter(({ transcript }) => transcript).map(({ id }) => id)
    // Meetings that got no text are left out, so only those the model could read carry over.
    this.#sticky.set(conversationKey(request), used.slice(0, CHOSEN_MEETINGS))
    // The text that was in the last prompt goes along for checking operations against it.
    return { full: reply, material: meetings.map(({ transcript }) => transcript).join('\n') }
  }

  async #retrieve(query: string, { excludedMeetingIds = [] }: VaultStore): Promise<RetrievedChunk[]> {
    try {
      const entries = (await this.#context.library.getMeetingsList()).filter(
        ({ id }) => !excludedMeetingIds.includes(id),
      )
      return await this.#index.search(entries, query, RETRIEVED_CHUNKS)
    } catch (error) {
      // Retrieval only adds to the choice, so a failure costs excerpts and hints but not the
      // answer.
      console.warn('[Vault] lexical retrieval failed (continuing without it):', error)
      return []
    }
  }

  async #choose(
    request: VaultAskRequest,
    index: VaultMeetingSummary[],
    chunks: RetrievedChunk[],
    signal: AbortSignal,
  ): Promise<VaultMeetingSummary[]> {
    const query = queryText(request)
    const selection = await this.#context.model
      .complete(
        meetingSelectionPrompt(index, query, CHOSEN_MEETINGS),
        'Return the JSON array of relevant meeting ids now.',
        signal,
        'home_answer',
      )
      .catch(error => {
        // A cancelled request must end here and not pass for a failed choice, which would go on
        // with the heuristic.
        signal.throwIfAborted()
        console.warn('[Vault] retrieval pass failed, using heuristic selection:', error)
        return ''
      })
    const withIds = (ids: string[] = []) =>
      distinctValues(ids.map(id => index.find(meeting => meeting.id === id)))
    // The order is the priority: the model's choice, the last prompt's meetings, word matches,
    // then the heuristic. The cut takes from the end.
    return distinctById([
      ...parseMeetingSelection(selection, index, CHOSEN_MEETINGS),
      ...withIds(this.#sticky.get(conversationKey(request))),
      ...withIds(chunks.map(({ meetingId }) => meetingId)),
      ...scoreMeetingRelevance(index, query, CHOSEN_MEETINGS),
    ]).slice(0, CHOSEN_MEETINGS)
  }

  /** The requested, the first and the newest meetings come whole, the others as excerpts, while the budget lasts. */
  async #load(
    chosen: VaultMeetingSummary[],
    requested: VaultMeetingSummary[],
    chunks: RetrievedChunk[],
  ): Promise<OpenedMeeting[]> {
    // Membership goes by object, not by id, so the lists have to share the same summary objects.
    const inFull = new Set([...requested, ...chosen.slice(0, 8), ...newestFirst(chosen).slice(0, 3)])
    const opened: OpenedMeeting[] = []
    let budget = PROMPT_CHARS
    for (const meeting of chosen) {
      const text = inFull.has(meeting) ? await this.#transcript(meeting.id) : excerptOf(meeting.id, chunks)
      // Once the budget is spent the slice is empty and becomes null. The meeting stays in the
      // list, so its title and summary still reach the prompt.
      const transcript = text.slice(0, budget) || null
      budget -= transcript?.length ?? 0
      opened.push({ ...meeting, transcript, excerpt: transcript !== null && !inFull.has(meeting) })
    }
    return opened
  }

  async #transcript(meetingId: string): Promise<string> {
    const meeting = await this.#context.library.getMeetingData(meetingId)
    return meeting ? transcriptText(meeting, TRANSCRIPT_CHARS) : ''
  }
}

/** Adds every name of the entities that the text mentions, since transcripts may use another one. */
function expandQuery(text: string, store: VaultStore): string {
  return [text, ...mentionedEntities(text, store).flatMap(({ name, aliases }) => [name, ...aliases])].join(
    '\n',
  )
}

function excerptOf(meetingId: string, chunks: RetrievedChunk[]): string {
  // The chunks come best first, so the three that are kept are the best matches of this meeting,
  // not its earliest passages.
  const texts = chunks.filter(chunk => chunk.meetingId === meetingId).map(({ text }) => text)
  return texts.slice(0, 3).join('\n[…]\n').slice(0, EXCERPT_CHARS)
}
