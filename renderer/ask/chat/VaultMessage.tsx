/*
 * Draws one entry of the chat: a question as it was typed, an answer by the first case that fits.
 * A research marker wins over text, and text over the thinking dots, which need `busy`. Below that
 * come the chips that carry the conversation on, one asking about another person and one starting
 * research. `CitedAnswer` draws ordinary answers and connects the passage keys in their text with
 * the meetings and notes behind them.
 */
import { NotebookText, UserSearch } from 'lucide-react'
import { memo } from 'react'
import { citationTarget, passageKeysInOrder } from '../../../common/answers/citations.ts'
import type { AnswerExtras } from '../../../common/memory/answer-extras.ts'
import { CitationRow } from '../../answers/CitationRow.tsx'
import { citationTooltip, dotted } from '../../answers/passage-preview.ts'
import { ChatQuestion, ThinkingDots } from '../../kit/ChatLog.tsx'
import { Chip } from '../../kit/Chip.tsx'
import layout from '../../kit/layout.module.css'
import { MarkdownView } from '../../markdown/MarkdownView.tsx'
import { MutedNote } from '../../memory/display/Sections.tsx'
import { coverageMessage } from '../../memory/display/texts.ts'
import type { ChatEntry, ChatThread } from '../../research/chat-thread.ts'
import { ResearchOfferChip } from '../../research/ResearchOffer.tsx'
import { ResearchTurn } from '../../research/ResearchTurn.tsx'
import { useMeetingStore } from '../../store/meeting-store.ts'
import { useLanguage, useTranslate } from '../../texts/language.tsx'
import { shownAnswer, streamedAnswer } from './answer-text.ts'
import styles from './chat.module.css'

interface VaultMessageProps {
  thread: ChatThread
  entry: ChatEntry
  streaming: boolean
  /**
   * An answer without text shows the dots only while this is true; otherwise its place stays
   * empty. It also disables the chip that asks about another person.
   */
  busy: boolean
  onAsk: (question: string) => void
}

/**
 * The memo compares props by identity. `onAsk` has to stay the same function and a changed entry
 * has to be a new object: a new function would redraw every message at each streamed piece, and a
 * change inside the old entry would not show.
 */
export const VaultMessage = memo(function VaultMessage({
  thread,
  entry,
  streaming,
  busy,
  onAsk,
}: VaultMessageProps) {
  const t = useTranslate()
  const { message } = entry
  if (message.role === 'user') return <ChatQuestion text={message.content} className={styles.text} />
  const text = streaming ? streamedAnswer(message.content) : shownAnswer(message.content)
  // The default covers a message saved without extras, so that the chips and the spread below need
  // no check of their own.
  const { extras = {} } = message
  const { otherPerson, researchSuggestion } = extras
  return (
    <div className={styles.answer} data-testid="vault-answer">
      {message.research ? (
        <ResearchTurn
          marker={message.research}
          content={message.content}
          citationMode="navigate"
          renderAnswer={(answer, passages) => (
            <MarkdownView source={answer} className={styles.text} {...passages} />
          )}
          onMissing={taskId => thread.reportMissingResearch(taskId)}
        />
      ) : text ? (
        <CitedAnswer {...extras} text={text} isStreaming={streaming} />
      ) : (
        busy && (
          <p role="status" aria-label={t('chat.thinking')}>
            <ThinkingDots />
          </p>
        )
      )}
      {otherPerson && (
        <Chip
          icon={UserSearch}
          title={otherPerson.detail ?? undefined}
          disabled={busy}
          onClick={() => onAsk(otherPerson.question)}
        >
          {t('memory.identity.askOther', { name: otherPerson.name })}
        </Chip>
      )}
      {researchSuggestion && (
        <ResearchOfferChip
          getRequest={() => ({ question: researchSuggestion, origin: 'home' })}
          onStarted={task => {
            // Removing the suggestion takes the chip away, so the same offer can't be started a
            // second time from this answer.
            thread.update(entry.id, () => ({
              message: { ...message, extras: { ...extras, researchSuggestion: null } },
            }))
            // The research gets an entry of its own, so the answer that offered it stays in the
            // chat.
            thread.add(thread.awaitResearch(task.id))
          }}
        />
      )}
    </div>
  )
})

/**
 * Takes the extras of an answer apart and shows each beside the text; missing lists count as
 * empty, so an answer without sources is plain text.
 */
function CitedAnswer({
  text,
  isStreaming,
  citations = [],
  noteCitations = [],
  coverage,
  resultStatus,
}: AnswerExtras & { text: string; isStreaming: boolean }) {
  const t = useTranslate()
  const { lang } = useLanguage()
  // Read without subscribing: only the actions are needed, and changes in the meeting store should
  // not redraw answers.
  const { openNote, openReviewAt } = useMeetingStore.getState()
  // One map for both kinds of source, so a key in the text finds its tooltip and its action
  // without knowing which kind it is. While it is empty, the text gets no passage handler at all.
  const sources = new Map<string, { title: string; open: () => void }>()
  for (const citation of citations)
    sources.set(citation.key, {
      title: citationTooltip(citation, lang),
      open: () => openReviewAt(citationTarget(citation)),
    })
  // Entered after the meetings, so a key that stood in both lists would open the note.
  for (const { key, title, noteId } of noteCitations)
    sources.set(key, { title: t('vault.noteCitation', { title }), open: () => openNote(noteId) })
  const searched = coverageMessage(coverage, resultStatus)
  return (
    <>
      <MarkdownView
        source={text}
        isStreaming={isStreaming}
        className={styles.text}
        onPassage={sources.size > 0 ? key => sources.get(key)?.open() : undefined}
        passageTitle={key => sources.get(key)?.title}
      />
      {noteCitations.length > 0 && (
        <div className={layout.wrap}>
          {noteCitations.map(({ key, title, quote, noteId }) => (
            <Chip key={key} icon={NotebookText} title={quote} onClick={() => openNote(noteId)}>
              {dotted(key, t('vault.noteCitation', { title }))}
            </Chip>
          ))}
        </div>
      )}
      <CitationRow citations={citations} order={passageKeysInOrder(text)} />
      {searched && <MutedNote>{t(searched.key, searched.params)}</MutedNote>}
    </>
  )
}
