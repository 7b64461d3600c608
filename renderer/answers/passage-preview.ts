import type { Citation, HistoryPassage } from '../../common/answers/citations.ts'
import { formatClock } from '../../common/clock.ts'
import type { UiLanguage } from '../../common/text-lookup.ts'
import { shownName } from '../speakers/shown-name.ts'
import { formatShortDate } from '../texts/short-date.ts'
import { shownTitle } from '../texts/shown-title.ts'

export interface PassagePreviewItem {
  key: string
  meetingId: string
  meetingTitle: string
  meetingDate: string
  utteranceId: string | null
  startSec: number | null
  speaker: string | null
  text: string
}

export function citationPreview({
  speakerLabel,
  quote,
  meetingTitle,
  ...place
}: Citation): PassagePreviewItem {
  return {
    ...place,
    meetingTitle: shownTitle(meetingTitle),
    speaker: speakerLabel?.split(', ').map(shownName).join(', ') ?? null,
    text: shownName(quote),
  }
}

export function passageCitation(passage: HistoryPassage): Citation {
  const { key, meetingId, meetingTitle, meetingDate, utteranceId, startSec, speakerLabels, text } = passage
  const place = { key, meetingId, meetingTitle, meetingDate, utteranceId, startSec }
  return { ...place, speakerLabel: speakerLabels.join(', ') || null, quote: text }
}

/** Joins the parts that are there with middle dots. */
export function dotted(...parts: Array<string | null>): string {
  return parts.filter(Boolean).join(' · ')
}

export function citationTooltip(citation: Citation, language: UiLanguage): string {
  const { meetingTitle, meetingDate, startSec, speaker, text } = citationPreview(citation)
  const place = dotted(meetingTitle, formatShortDate(meetingDate, language), formatClock(startSec))
  return `${place}\n${speaker ? `${speaker}: ` : ''}${text}`
}
