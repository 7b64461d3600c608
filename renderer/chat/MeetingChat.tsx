/*
 * Puts the chat of one meeting together as a drawer or a pane and holds what its parts share: the
 * typed question, whether the drawer is open and whether research is on. Questions from the field,
 * the starter questions and the coaching chips all go through `ask` to `askChat`. The exchange
 * comes back through the thread, which the messages and the composer read for themselves. A
 * pressed citation goes the other way, through `showLine` to the parent.
 */
import { ChevronDown, ChevronUp, Maximize2, MessageSquare, Minimize2 } from 'lucide-react'
import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import type { MeetingChatContext } from '../../common/meeting-chat.ts'
import { IconButton } from '../kit/IconButton.tsx'
import layout from '../kit/layout.module.css'
import { useMemoryStore } from '../memory/memory-store.ts'
import { ChatThread, useShownChat } from '../research/chat-thread.ts'
import { useKeptState } from '../store/kept-state.ts'
import { useTranslate } from '../texts/language.tsx'
import { askChat } from './ask-chat.ts'
import { ChatComposer } from './ChatComposer.tsx'
import { ChatMessages } from './ChatMessages.tsx'
import { citableLines } from './citable-lines.ts'
import { CoachingChips } from './coaching/CoachingChips.tsx'
import { useCoaching } from './coaching/use-coaching.ts'
import { useDrawerSize } from './drawer-size.ts'
import styles from './MeetingChat.module.css'

interface MeetingChatProps {
  meetingId: string
  live: boolean
  /** Called at the moment of use. It and `onCitationClick` should keep their identity between renders. */
  getContext: () => MeetingChatContext
  onCitationClick: (line: number) => void
  transcriptLength: number
  /** Changes when the speakers do. */
  contextKey: unknown
  /** A drawer docks at the bottom of its parent, a positioned flex column; a pane is always open. */
  variant?: 'drawer' | 'pane'
}

/** The chat about one meeting, saved or running. */
export function MeetingChat(props: MeetingChatProps) {
  const t = useTranslate()
  const {
    meetingId,
    live,
    getContext,
    onCitationClick,
    transcriptLength,
    contextKey,
    variant = 'drawer',
  } = props
  const thread = ChatThread.of({ kind: 'meeting', meetingId })
  useShownChat(thread)
  // Only the count is picked, which doesn't change while text streams into an entry.
  const count = thread.useState(state => state.entries.length)
  const [input, setInput] = useKeptState(`question about ${meetingId}`, '')
  const panel = useRef<HTMLElement>(null)
  const field = useRef<HTMLTextAreaElement>(null)
  const [opened, setOpened] = useState(false)
  const [researchOn, setResearchOn] = useState(false)
  const isDrawer = variant === 'drawer'
  const drawer = useDrawerSize(panel, isDrawer && opened)
  const coaching = useCoaching(live, transcriptLength, getContext)
  // `getContext` keeps its identity while what it returns changes, so the length, the speakers'
  // key and the opening tell when to start afresh. A new object is needed because `citableLines`
  // keeps the first context it has read.
  const lines = useMemo(
    () => citableLines(getContext, t),
    [getContext, t, transcriptLength, contextKey, opened],
  )

  const { setExpanded } = drawer
  // Goes to the memoised turns, so it must stay the same function between renders.
  const showLine = useCallback(
    (line: number) => {
      // an expanded drawer would hide the line
      if (isDrawer) setExpanded(false)
      onCitationClick(line)
    },
    [isDrawer, setExpanded, onCitationClick],
  )

  const isRequested = useMemoryStore(store => store.chatOpenRequest === meetingId)
  // The store can ask for this chat to be opened. The request is cleared once taken, so that a
  // later one for the same meeting is a change again and opens a drawer closed in between.
  useEffect(() => {
    if (!isRequested) return
    setOpened(true)
    useMemoryStore.getState().requestChatOpen(null)
  }, [isRequested])

  // Opens the drawer first, because a coaching chip can be pressed while only the bar is shown.
  async function ask(text: string) {
    setOpened(true)
    const question = text.trim()
    // One question at a time: while another runs this one is dropped here, and the typed text
    // stays in the field.
    if (!question || thread.state.requestId) return
    // Emptied before the wait, so the next question can be typed while the answer comes.
    setInput('')
    // The switch goes off once a question has become a task; after a plain answer or a failure it
    // stays as it was.
    if (await askChat(thread, question, getContext(), researchOn)) setResearchOn(false)
    // The error is read from the thread after the wait, not from this render. The failed question
    // returns only to an empty field: if "And who" was typed meanwhile, that stays.
    if (thread.state.error) setInput(typed => typed || question)
  }
  const coachingChips = live && <CoachingChips coaching={coaching} onAsk={ask} />

  // Only a drawer can be closed to a bar; a pane ignores `opened`.
  if (isDrawer && !opened) {
    return (
      <aside ref={panel} aria-label={t('chat.chat')} className={styles.chat} data-form="bar">
        {coachingChips}
        <button
          type="button"
          className={styles.bar}
          onClick={() => {
            // The field doesn't exist while the bar is shown. Without rendering at once, the ref
            // would still be null on the next line and nothing would get the focus.
            flushSync(() => setOpened(true))
            field.current?.focus()
          }}
        >
          <MessageSquare size={16} aria-hidden />
          <span>{t(live ? 'chat.askLive' : 'chat.askMeeting')}</span>
          {count > 0 && <span className={layout.small}>{t('chat.messages', { n: count })}</span>}
          <ChevronUp size={16} aria-hidden />
        </button>
      </aside>
    )
  }

  // Only the form 'drawer' gets the dragged height and the handle; an expanded drawer and a pane
  // leave their size to the style sheet.
  const form = isDrawer && drawer.expanded ? 'expanded' : variant
  return (
    <aside
      ref={panel}
      aria-label={t('chat.chat')}
      className={styles.chat}
      data-form={form}
      style={form === 'drawer' ? { height: drawer.size } : undefined}
    >
      {form === 'drawer' && (
        // biome-ignore lint/a11y/noStaticElementInteractions: keyboard users have the expand button
        <div
          className={styles.handle}
          title={t('chat.chat')}
          data-dragging={drawer.dragging || undefined}
          onPointerDown={drawer.onHandlePointerDown}
          onDoubleClick={drawer.onHandleDoubleClick}
        />
      )}
      <header className={styles.header}>
        <MessageSquare size={16} aria-hidden />
        <h2>{t('chat.chat')}</h2>
        {live && <span className={layout.small}>{t('chat.liveBadge', { n: transcriptLength })}</span>}
        {isDrawer && (
          <>
            <IconButton
              icon={drawer.expanded ? Minimize2 : Maximize2}
              label={t(drawer.expanded ? 'chat.restoreSize' : 'chat.expand')}
              onClick={() => setExpanded(!drawer.expanded)}
            />
            <IconButton icon={ChevronDown} label={t('chat.collapse')} onClick={() => setOpened(false)} />
          </>
        )}
      </header>
      {!isDrawer && coachingChips}
      <ChatMessages
        meetingId={meetingId}
        thread={thread}
        live={live}
        getContext={getContext}
        onCitation={showLine}
        lines={lines}
        onAsk={ask}
      />
      {isDrawer && coachingChips}
      <ChatComposer
        thread={thread}
        input={input}
        onInput={setInput}
        fieldRef={field}
        researchOn={researchOn}
        onToggleResearch={() => setResearchOn(!researchOn)}
        onAsk={ask}
      />
    </aside>
  )
}
