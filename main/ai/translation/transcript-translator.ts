import type { MeetingData, StoredLine } from '../../../common/meeting.ts'
import { lacksTranslation, spokenLanguage } from '../../../common/transcript/translation-language.ts'
import type { AccountScope } from '../../basics/account-scope.ts'
import { SingleFlight } from '../../basics/single-flight.ts'
import type { RecordingService } from '../../library/recording-service.ts'
import { mainText } from '../../texts/main-text.ts'
import type { AskChatModel } from '../meeting-request.ts'
import { translateItems } from './translation-items.ts'

interface TranscriptTranslatorDeps {
  ask: AskChatModel
  library: Pick<RecordingService, 'getMeetingData' | 'updateTranscript' | 'withCorrectionLock'>
  account: () => AccountScope
}

/** Translates the lines of a saved meeting that have no translation yet. A failure stores nothing. */
export class TranscriptTranslator {
  readonly #deps: TranscriptTranslatorDeps
  readonly #runs = new SingleFlight<StoredLine[]>()

  constructor(deps: TranscriptTranslatorDeps) {
    this.#deps = deps
  }

  translate(meetingId: string, language: string): Promise<StoredLine[]> {
    return this.#runs.run(`${meetingId}::${language}`, () => this.#run(meetingId, language))
  }

  async #run(meetingId: string, language: string): Promise<StoredLine[]> {
    const { ask, library, account } = this.#deps
    const { signal } = account()
    // a correction that is being stored takes its line's translation away
    const { utterances, metadata } = await library.withCorrectionLock(meetingId, () => this.#load(meetingId))
    const isMissing = lacksTranslation(utterances, language)
    if (!utterances.some(isMissing)) return utterances
    // a single mark is no proof: a German line that begins with "Okay" has the English one
    const areOwnTranslations = utterances.every(line => spokenLanguage(line) === language)
    const items = utterances.flatMap((line, i) =>
      isMissing(line) && !areOwnTranslations ? { id: `${i}`, text: line.text } : [],
    )
    const received = new Map<string, string>()
    const speakerLabels = (metadata.speakers ?? []).map(({ label }) => label)
    await translateItems(ask, { items, language, speakerLabels }, received, signal)
    if (items.length > 0 && received.size === 0) throw new Error(mainText('errors.translationUnusable'))

    // the user may have corrected lines meanwhile: a translation goes only to the words it was made from
    const keyOf = ({ start, text }: StoredLine) => `${start} ${text}`
    const translations = new Map(utterances.map((line, i) => [keyOf(line), received.get(`${i}`)]))
    return library.withCorrectionLock(meetingId, async () => {
      const now = await this.#load(meetingId)
      const lines = now.utterances.map(line => {
        if (!isMissing(line)) return line
        const translation = areOwnTranslations ? line.text.trim() : translations.get(keyOf(line))
        return translation ? { ...line, translation } : line
      })
      await library.updateTranscript(
        meetingId,
        lines,
        now.metadata.speakers,
        {},
        { isAutomatic: true, read: now },
      )
      return lines
    })
  }

  async #load(meetingId: string): Promise<MeetingData> {
    const meeting = await this.#deps.library.getMeetingData(meetingId)
    if (!meeting) throw new Error(mainText('errors.meetingNotFound'))
    return meeting
  }
}
