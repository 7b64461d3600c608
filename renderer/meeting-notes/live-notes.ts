/*
 * Ties the note keeper of a running meeting to React. Once the settings have been read, a timer
 * ticks it every second, and its store feeds the view; leaving the view aborts a signal that stops
 * both the timer and late replies. With live notes switched off no timer starts, and sections
 * built from the transcript take the place of the model's.
 */
import { useEffect, useEffectEvent, useMemo, useState } from 'react'
import { useStore } from 'zustand'
import type { Utterance } from '../../common/meeting.ts'
import type { MeetingChatContext } from '../../common/meeting-chat.ts'
import { notesLanguage } from '../../common/meeting-notes/language-mix.ts'
import { bridge } from '../bridge/pellwyn.ts'
import { readSetting } from '../bridge/setting.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { buildFallbackSections, type RangeLabel } from './highlights.ts'
import { RollingNotes } from './rolling-notes.ts'

const TICK_MS = 1000

interface LiveNotesOptions {
  getContext: () => MeetingChatContext
  /**
   * Read by no calculation: a change of it makes the highlights be built again.
   */
  transcriptLength: number
  paused: boolean
  rangeLabel: RangeLabel
}

/** Keeps notes on the running meeting for as long as the calling view is shown. */
export function useLiveNotes({ getContext, transcriptLength, paused, rangeLabel }: LiveNotesOptions) {
  // The initialiser runs once per mount, so the notes and their counters survive redraws.
  const [rolling] = useState(() => new RollingNotes({ notes: bridge()?.notes, getContext }))
  const { sections, headline, language, generating, mode } = useStore(rolling.state)

  // As an effect event it sees the current `paused` without the timer being restarted.
  const tick = useEffectEvent((setting: string | undefined, signal: AbortSignal) => {
    // Passed as a function because the count over all utterances is needed only when an update is
    // due and there are no notes yet.
    const language = () => notesLanguage(setting, mostWrittenLanguage(useMeetingStore.getState().utterances))
    void rolling.tick(paused, language, signal)
  })
  useEffect(() => {
    const left = new AbortController()
    // nothing is sent before the settings have answered: the user may have switched live notes off
    void readSettings().then(({ enabled, language }) => {
      if (left.signal.aborted) return
      if (!enabled) return rolling.state.setState({ mode: 'disabled' })
      const timer = setInterval(() => tick(language, left.signal), TICK_MS)
      left.signal.addEventListener('abort', () => clearInterval(timer))
    })
    // Covers both cases: before the settings answer, the check above prevents the timer, and
    // afterwards the listener clears it.
    return () => left.abort()
  }, [rolling])
  useEffect(() => useMeetingStore.getState().setLiveHeadline(headline), [headline])

  const highlights = useMemo(() => {
    if (mode !== 'disabled') return null
    const { utterances, duration_seconds } = getContext()
    return buildFallbackSections(utterances, duration_seconds, rangeLabel)
  }, [mode, getContext, transcriptLength, rangeLabel])

  return { sections: highlights ?? sections, headline, language, generating, mode, retry: rolling.retry }
}

async function readSettings() {
  const [enabled, language] = await Promise.all([
    readSetting('liveNotesEnabled'),
    readSetting('notesLanguage'),
  ])
  // Live notes are on unless the setting is exactly `false`, so an unset value leaves them on.
  return {
    enabled: enabled !== false,
    language: typeof language === 'string' ? language : undefined,
  }
}

function mostWrittenLanguage(lines: readonly Utterance[]): string | undefined {
  const characters = new Map<string, number>()
  // also unfinished ones: the first notes may be due before any line is final, and later ones keep their language
  for (const { language, text } of lines) {
    if (language) characters.set(language, (characters.get(language) ?? 0) + text.length)
  }
  // Undefined when no line has a language. The sort is stable, so on a tie the language seen first
  // wins.
  return [...characters].sort((a, b) => b[1] - a[1])[0]?.[0]
}
