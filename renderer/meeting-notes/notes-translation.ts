/*
 * Decides which second language to offer for the notes, and fetches and refreshes the translation
 * once the user picks it. The offer comes from the shares of the languages spoken; a choice leads
 * to a fetched or stored rendering, or to a request if none fits. During a live meeting the
 * rendering is renewed as the notes grow, while the old one stays in view.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { MeetingNotes, NotesSection } from '../../common/meeting.ts'
import {
  BASE_LANGUAGE,
  type LanguageShare,
  secondaryLanguage,
} from '../../common/meeting-notes/language-mix.ts'
import { untranslatedItems } from '../../common/meeting-notes/renderings.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { resultOf } from '../bridge/result.ts'

/** The first seconds of a meeting say little about its languages. */
const MIN_LIVE_TALK_SEC = 60
/**
 * The least time from the start of one request to that of the next refresh.
 */
const LIVE_REFRESH_MS = 25_000

interface NotesTranslationOptions {
  meetingId: string | null
  sections: NotesSection[]
  /** The language that the notes are written in. */
  primary?: string
  mix: readonly LanguageShare[]
  stored?: MeetingNotes['renderings']
  live: boolean
}

export type NotesTranslation = ReturnType<typeof useNotesTranslation>

/** Offers the notes in a second language. Its caller is mounted anew for each meeting. */
export function useNotesTranslation(options: NotesTranslationOptions) {
  const { meetingId, sections, primary = BASE_LANGUAGE, mix, stored, live } = options
  const [chosen, setChosen] = useState<string | null>(null)
  const [fetched, setFetched] = useState<{ language: string; sections: NotesSection[] }>()
  const [status, setStatus] = useState<'idle' | 'translating' | 'failed'>('idle')
  const requestedAt = useRef(0)

  // once offered it stays, or the switch would come and go with the shares
  const [offered, setOffered] = useState<string | null>(null)
  const hasEnoughTalk = !live || mix.reduce((sum, { seconds }) => sum + seconds, 0) >= MIN_LIVE_TALK_SEC
  // If the talk suggests no second language, notes written in another language than the base one
  // are still offered in the base language.
  const candidate = hasEnoughTalk
    ? (secondaryLanguage(mix, primary) ?? (primary === BASE_LANGUAGE ? null : BASE_LANGUAGE))
    : null
  // The offer is dropped when the notes themselves turn out to be in that language.
  const secondary = offered === primary ? candidate : (offered ?? candidate)
  // Setting state during render makes React render again at once; it settles because the offer
  // then equals `secondary`.
  if (secondary !== offered) setOffered(secondary)

  // saved notes may have been written anew since they were translated
  const fits = (each?: NotesSection[]) =>
    each?.length && (live || untranslatedItems(sections, each).length === 0)
  // The fetched rendering comes first, as it is newer than the stored one that was passed in.
  const rendering = [
    fetched?.language === secondary ? fetched?.sections : undefined,
    stored?.[secondary ?? ''],
  ].find(fits)
  // A choice that no longer matches the offer counts as none.
  const language = chosen === secondary && secondary ? secondary : primary
  const isShown = language !== primary

  const request = useEffectEvent(async () => {
    if (!meetingId) return
    requestedAt.current = Date.now()
    setStatus('translating')
    const result = await resultOf(bridge()?.notes.translate(meetingId, language, live ? sections : undefined))
    const translated = result.success ? result.data?.renderings?.[language] : undefined
    setStatus(translated?.length ? 'idle' : 'failed')
    // A failure returns the view to the primary language, while the status stays "failed" so that
    // the message remains.
    if (translated?.length) setFetched({ language, sections: translated })
    else setChosen(null)
  })
  const isMissing = isShown && !rendering
  // This arises in live meetings: a saved rendering with gaps doesn't fit, so it counts as missing
  // instead.
  const isBehind = isShown && rendering !== undefined && untranslatedItems(sections, rendering).length > 0
  useEffect(() => {
    if (isMissing) void request()
  }, [isMissing, sections])
  useEffect(() => {
    if (!isBehind || status !== 'idle') return
    // If a request began 5 seconds ago, the next waits 20 more; a time already past gives a
    // negative delay, which fires at once.
    const timer = setTimeout(() => void request(), requestedAt.current + LIVE_REFRESH_MS - Date.now())
    return () => clearTimeout(timer)
  }, [isBehind, status])

  // `view` keeps showing the primary notes until a rendering is there, so the panel isn't blank
  // during a translation.
  return {
    language,
    primary,
    secondary,
    offer: secondary !== null,
    view: (isShown && rendering) || sections,
    translating: status === 'translating',
    error: status === 'failed',
    // Any new choice clears an old failure but leaves a running translation marked as such.
    setLanguage(code: string) {
      setChosen(code)
      setStatus(now => (now === 'failed' ? 'idle' : now))
    },
  }
}
