/*
 * Prepares citations for display. A history passage is first brought into the Citation shape, the
 * names shown on screen are then swapped in, and the tooltip puts the result into two lines.
 * Inputs are left as they are, since each step builds a new value.
 */
import type { Citation, HistoryPassage } from '../../common/answers/citations.ts'
import { formatClock } from '../../common/clock.ts'
import type { UiLanguage } from '../../common/text-lookup.ts'
import { shownName } from '../speakers/shown-name.ts'
import { formatShortDate } from '../texts/short-date.ts'
import { shownTitle } from '../texts/shown-title.ts'

/** With the names that the screen shows. */
export function shownCitation(citation: Citation): Citation {
  // The label may hold several names joined by ", ", so it is split and each name is looked up by
  // itself.
  const { meetingTitle, speakerLabel, quote } = citation
  return {
    ...citation,
    meetingTitle: shownTitle(meetingTitle),
    speakerLabel: speakerLabel?.split(', ').map(shownName).join(', ') ?? null,
    quote: shownName(quote),
  }
}

/**
 * Without speakers the joined text is empty and becomes null, so the tooltip shows the quote
 * alone.
 */
export function passageCitation(passage: HistoryPassage): Citation {
  const { key, meetingId, meetingTitle, meetingDate, utteranceId, startSec, speakerLabels, text } = passage
  const place = { key, meetingId, meetingTitle, meetingDate, utteranceId, startSec }
  return { ...place, speakerLabel: speakerLabels.join(', ') || null, quote: text }
}

/** Joins the parts that are there with middle dots. */
export function dotted(...parts: Array<string | null>): string {
  // Drops empty strings as well as null.
  return parts.filter(Boolean).join(' · ')
}

export function citationTooltip(citation: Citation, language: UiLanguage): string {
  const { meetingTitle, meetingDate, startSec, speakerLabel, quote } = shownCitation(citation)
  const place = dotted(meetingTitle, formatShortDate(meetingDate, language), formatClock(startSec))
  return `${place}\n${speakerLabel ? `${speakerLabel}: ` : ''}${quote}`
}
