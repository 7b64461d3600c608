/*
 * Has a model write the summary or the title of a meeting that the caller passes in. Both start
 * from the same transcript format and end in a cleaning step that can leave nothing. A summary is
 * asked for up to twice, stored and then returned; a title is asked for once and just returned.
 * Prompts and cleaning live in the prompt module, while this class picks models, limits and what
 * to do when no text is left.
 */
import { namedMoment } from '../../common/clock.ts'
import type { FailureCode } from '../../common/failure-codes.ts'
import type { MeetingMetadata, TranscriptFile } from '../../common/meeting.ts'
import { ownNameIn, withUserAsMe } from '../../common/speakers/speaker-labels.ts'
import { CodedError } from '../basics/requests.ts'
import type { SettingsStore } from '../settings/settings-store.ts'
import { mainText } from '../texts/main-text.ts'
import type { LlmGateway } from './llm-gateway.ts'
import { askAboutMeeting, type MeetingRequest } from './meeting-request.ts'
import {
  cleanTitle,
  formatTranscriptForLLM,
  summaryIn,
  summaryPrompt,
  titlePrompt,
} from './summary-prompt.ts'

type Lines = TranscriptFile['utterances']

interface SummaryGeneratorDeps {
  gateway: LlmGateway
  settings: Pick<SettingsStore, 'get'>
  library: { updateSummary: (meetingId: string, text: string) => Promise<void> }
  /** What the user is called. */
  selfNameProvider: () => string | null
}

/** Has a saved meeting's summary and title written. Only a summary that has text replaces the stored one. */
export class SummaryGenerator {
  readonly #deps: SummaryGeneratorDeps

  constructor(deps: SummaryGeneratorDeps) {
    this.#deps = deps
  }

  /** Stores and answers the summary; a meeting without words gets a text that says so, which isn't stored. */
  async generateSummary(meetingId: string, metadata: MeetingMetadata, utterances: Lines): Promise<string> {
    const { gateway, settings, library, selfNameProvider } = this.#deps
    // Without an own name the speakers stay as the metadata has them; with one, the user's lines
    // are labelled as the prompt expects.
    const selfName = ownNameIn(metadata, selfNameProvider())
    const speakers = selfName
      ? withUserAsMe(metadata.speakers ?? [], metadata, { name: selfName })
      : metadata.speakers
    const transcriptText = formatTranscriptForLLM(utterances, speakers)
    // Returned before a request is made, so a stored summary stays as it is.
    if (!transcriptText.trim()) return mainText('summary.noTranscript')

    const prompt = summaryPrompt({
      title: metadata.title,
      dateText: namedMoment(metadata.date),
      durationSeconds: metadata.duration_seconds,
      languages: metadata.languages_detected,
      transcriptText,
      customPrompt: settings.get('customSummaryPrompt'),
      summaryLanguage: settings.get('summaryLanguage') || 'auto',
      selfName,
      speakers,
    })
    // What both attempts have in common; only the reasoning differs. An empty model setting falls
    // back to the gateway's summary model.
    const request = {
      task: 'summary',
      ...prompt,
      model: settings.get('defaultLlmModel') || gateway.endpoints.modelSummary,
      max_tokens: 2500,
      temperature: 0.3,
    } as const
    // Cleaning is part of each attempt, so a refusal becomes an empty text and leads to the second
    // attempt just as an empty reply does. An error from the request itself is not retried here.
    const ask = async (reasoning: MeetingRequest['reasoning']) =>
      summaryIn(await askAboutMeeting(gateway, { ...request, reasoning }, { mayBeEmpty: true }))
    // a model can spend its whole budget on thinking
    const text = (await ask({ effort: 'high' })) || (await ask({ enabled: false }))
    // Thrown before the update below, so a failed run leaves the stored summary in place.
    if (!text)
      throw new CodedError('llm_incomplete' satisfies FailureCode, 'No summary content in LLM response')
    // The text is returned once it is stored; if storing fails, the caller gets that error and no
    // text.
    await library.updateSummary(meetingId, text)
    return text
  }

  /** A title for the meeting, or null when too little was said for one. Stores nothing. */
  async generateTitle(metadata: MeetingMetadata, utterances: Lines): Promise<string | null> {
    const { gateway } = this.#deps
    const transcriptText = formatTranscriptForLLM(utterances, metadata.speakers)
    // Timestamps and labels count towards the 20 characters: "[00:05] Me: Hello" has 17 and gives
    // no title.
    if (transcriptText.trim().length < 20) return null
    // Uses the gateway's chat model, not the model chosen for summaries. There is one attempt,
    // since a missing title is an allowed result.
    const text = await askAboutMeeting(
      gateway,
      {
        task: 'title',
        ...titlePrompt(transcriptText),
        model: gateway.endpoints.modelChat,
        max_tokens: 32,
        temperature: 0.4,
        reasoning: { effort: 'low' },
      },
      { background: true, mayBeEmpty: true },
    )
    // Null comes back here too when the reply is empty, a refusal or too short to be a title.
    return cleanTitle(text)
  }
}
