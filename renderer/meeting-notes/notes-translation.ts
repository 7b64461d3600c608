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
const LIVE_REFRESH_MS = 25_000

interface NotesTranslationOptions {
  meetingId: string | null
  sections: NotesSection[]
  mix: readonly LanguageShare[]
  stored?: MeetingNotes['renderings']
  live: boolean
}

export type NotesTranslation = ReturnType<typeof useNotesTranslation>

/** Offers the notes in the meeting's second language. Its caller is mounted anew for each meeting. */
export function useNotesTranslation({ meetingId, sections, mix, stored, live }: NotesTranslationOptions) {
  const [language, setShown] = useState(BASE_LANGUAGE)
  const [fetched, setFetched] = useState<NotesSection[]>()
  const [status, setStatus] = useState<'idle' | 'translating' | 'failed'>('idle')
  const requestedAt = useRef(0)

  // once offered it stays, or the switch would come and go with the shares
  const [secondary, setSecondary] = useState<string | null>(null)
  const hasEnoughTalk = !live || mix.reduce((sum, { seconds }) => sum + seconds, 0) >= MIN_LIVE_TALK_SEC
  const candidate = hasEnoughTalk ? secondaryLanguage(mix) : null
  if (candidate && !secondary) setSecondary(candidate)

  // saved notes may have been written anew since they were translated
  const fits = (each?: NotesSection[]) =>
    each?.length && (live || untranslatedItems(sections, each).length === 0)
  const rendering = [fetched, stored?.[secondary ?? '']].find(fits)
  const isShown = language !== BASE_LANGUAGE

  const request = useEffectEvent(async () => {
    if (!meetingId) return
    requestedAt.current = Date.now()
    setStatus('translating')
    const result = await resultOf(bridge()?.notes.translate(meetingId, language, live ? sections : undefined))
    const translated = result.success ? result.data?.renderings?.[language] : undefined
    setStatus(translated?.length ? 'idle' : 'failed')
    if (translated?.length) setFetched(translated)
    else setShown(BASE_LANGUAGE)
  })
  const isMissing = isShown && !rendering
  const isBehind = isShown && rendering !== undefined && untranslatedItems(sections, rendering).length > 0
  useEffect(() => {
    if (isMissing) void request()
  }, [isMissing, sections])
  useEffect(() => {
    if (!isBehind || status !== 'idle') return
    const timer = setTimeout(() => void request(), requestedAt.current + LIVE_REFRESH_MS - Date.now())
    return () => clearTimeout(timer)
  }, [isBehind, status])

  return {
    language,
    secondary,
    offer: secondary !== null,
    view: (isShown && rendering) || sections,
    translating: status === 'translating',
    error: status === 'failed',
    setLanguage(code: string) {
      setShown(code)
      setStatus(now => (now === 'failed' ? 'idle' : now))
    },
  }
}
