/*
 * Switches the transcript between original and translation, and requests a translation when lines
 * lack one. A press or a change in the number of missing lines leads to translateMissing, which
 * picks a language, has the library translate, loads the meeting again and only then turns the
 * translated view on. The parent holds the choice; this component keeps just the progress and the
 * last error.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import { baseLanguage } from '../../../common/languages.ts'
import type { MeetingData } from '../../../common/meeting.ts'
import {
  isTranslated,
  lacksTranslation,
  translationLanguage,
} from '../../../common/transcript/translation-language.ts'
import { bridge } from '../../bridge/pellwyn.ts'
import { resultOf } from '../../bridge/result.ts'
import { Spinner } from '../../kit/Spinner.tsx'
import { ToggleButtons } from '../../kit/ToggleButtons.tsx'
import { useLanguage, useTranslate } from '../../texts/language.tsx'
import { refusalText } from '../../texts/refusal.ts'
import { loadReviewMeeting } from '../reviewed-meeting.ts'
import styles from './TranscriptTab.module.css'

interface TranslationSwitchProps {
  meeting: MeetingData
  translated: boolean
  onChange: (translated: boolean) => void
}

/** Shows the lines' translations, and has those written that are still missing. */
export function TranslationSwitch({
  meeting: { metadata, utterances },
  translated,
  onChange,
}: TranslationSwitchProps) {
  const t = useTranslate()
  const { lang } = useLanguage()
  const [translating, setTranslating] = useState(false)
  const [error, setError] = useState<string | null>(null)

  // Blank lines are left out, as they would otherwise count as missing forever. The count is also
  // what makes the effect below run again.
  const missing = utterances.filter(line => !line.translation && line.text?.trim()).length

  async function translateMissing() {
    setError(null)
    const chosen = await resultOf(bridge()?.settings.get('translationTargetLanguage'))
    // The interface language steps in if the setting can't be read or yields no language.
    const wanted = (chosen.success && baseLanguage(chosen.data)) || lang
    const language = translationLanguage(utterances, wanted)
    // With nothing left to translate, the view switches without a request or a spinner.
    if (!utterances.some(lacksTranslation(utterances, language))) return onChange(true)
    setTranslating(true)
    const result = await resultOf(bridge()?.notes.translateTranscript(metadata.meeting_id, language))
    if (result.success) {
      // read again rather than taken from the result, which may predate a correction
      await loadReviewMeeting(metadata.meeting_id)
      onChange(true)
    } else setError(refusalText('failures.translate', result))
    setTranslating(false)
  }
  // As an effect event it sees the current lines without being a dependency. While the original is
  // shown it does nothing. After a refusal neither dependency has changed, so the effect doesn't
  // repeat the request by itself.
  const translateShown = useEffectEvent(() => {
    if (translated && missing > 0) void translateMissing()
  })
  // also after a correction, which takes a line's translation away
  useEffect(() => translateShown(), [translated, missing])

  return (
    <div className={styles.translation}>
      <ToggleButtons
        data-testid="review-translate"
        label={t('meeting.translated')}
        disabled={translating}
        value={translated ? 'translated' : 'original'}
        options={[
          { value: 'original', label: t('meeting.original') },
          { value: 'translated', label: t('meeting.translated') },
        ]}
        onChange={value => {
          // Where isTranslated holds, the view switches at once and the effect fills any gaps.
          // Otherwise the original stays until translateMissing succeeds.
          if (value === 'original' || isTranslated(utterances)) onChange(value === 'translated')
          else void translateMissing()
        }}
      />
      {translating && (
        <p role="status">
          <Spinner size={14} />
          {t('review.translating')}
        </p>
      )}
      {error && <p role="alert">{error}</p>}
    </div>
  )
}
