/*
 * Shows a research task as a turn of a chat, drawn from one of two sources. Once the chat's marker
 * is settled, the marker and the message's content supply everything. Until then the task comes
 * from the memory store, is fetched if the store lacks it, and is reported through `onMissing` if
 * the fetch finds none. When the status is done, the answer is drawn with its citations, which
 * open from the text and from the row below it.
 */
import { CircleAlert } from 'lucide-react'
import { type ReactNode, useEffect, useEffectEvent, useState } from 'react'
import { type Citation, citationTarget, passageKeysInOrder } from '../../common/answers/citations.ts'
import type { ResearchChatMarker } from '../../common/meeting.ts'
import type { ResearchTask } from '../../common/memory/research.ts'
import { CitationRow } from '../answers/CitationRow.tsx'
import { MarkdownText } from '../answers/MarkdownText.tsx'
import { PassagePreview } from '../answers/PassagePreview.tsx'
import { citationTooltip } from '../answers/passage-preview.ts'
import layout from '../kit/layout.module.css'
import { Spinner } from '../kit/Spinner.tsx'
import type { Passages } from '../markdown/MarkdownView.tsx'
import { ResearchApi } from '../memory/client/api.ts'
import { isTaskActive, isTaskSettled } from '../memory/client/research-status.ts'
import { ResearchBadge } from '../memory/display/Badges.tsx'
import { MutedNote } from '../memory/display/Sections.tsx'
import {
  coverageMessage,
  formatTurnElapsed,
  researchFailureText,
  researchProgressPercent,
  researchStatusText,
} from '../memory/display/texts.ts'
import { useMemoryStore } from '../memory/memory-store.ts'
import { useMeetingStore } from '../store/meeting-store.ts'
import { useLanguage, useTranslate } from '../texts/language.tsx'
import { Elapsed, ResearchProgress } from './ResearchProgress.tsx'

interface AnswerOptions {
  /** Whether a cited passage opens in the preview or on the review page. */
  citationMode: 'preview' | 'navigate'
  /** As the chat draws its own answers. */
  renderAnswer?: (text: string, passages: Passages) => ReactNode
}

interface ResearchTurnProps extends AnswerOptions {
  marker: ResearchChatMarker
  /**
   * Counts as the answer only once the marker is settled; before that the task's own answer is
   * used.
   */
  content: string
  /**
   * Called when the lookup succeeds but finds no task. A failed lookup doesn't call it.
   */
  onMissing: (taskId: string) => void
}

/** A research task inside a chat: its progress while it runs, then its answer. */
export function ResearchTurn({ marker, content, onMissing, ...options }: ResearchTurnProps) {
  const t = useTranslate()
  const settled = isTaskSettled(marker)
  // A null id turns the lookup off, so a settled turn needs neither the store nor a request.
  const task = useTask(settled ? null : marker.taskId, onMissing)
  // While the store lacks the task, during the fetch or after a failed one, the turn reads as
  // queued.
  const status = (settled ? marker.status : task?.status) ?? 'queued'
  const outcome = settled ? { ...marker, answer: content } : task
  const failure = status === 'failed' && researchFailureText(outcome?.error, t)
  return (
    <div className={layout.list} data-testid="research-turn">
      <div className={layout.fields}>
        <ResearchBadge />
        {status !== 'done' && (
          <p role="status" className={layout.status}>
            {isTaskActive(task) ? (
              <Spinner size={14} />
            ) : (
              status !== 'missing' && status !== 'queued' && <CircleAlert size={14} aria-hidden />
            )}
            {status === 'missing'
              ? t('memory.research.missing')
              : task
                ? researchStatusText(task, t)
                : t(`memory.research.status.${status}`)}
          </p>
        )}
        {task && isTaskActive(task) && (
          <span className={layout.status}>
            <Elapsed task={task} format={formatTurnElapsed} />
          </span>
        )}
      </div>
      {task && isTaskActive(task) && (
        <ResearchProgress taskId={task.id} percent={researchProgressPercent(task)} />
      )}
      {failure && <MutedNote>{failure}</MutedNote>}
      {status === 'done' &&
        (outcome?.answer ? (
          <ResearchAnswer {...outcome} answer={outcome.answer} {...options} />
        ) : (
          <MutedNote>{t('memory.research.noAnswer')}</MutedNote>
        ))}
    </div>
  )
}

/** The store's copy of a task; one that it lacks is fetched. */
function useTask(taskId: string | null, onMissing: (taskId: string) => void): ResearchTask | undefined {
  const task = useMemoryStore(store => (taskId ? store.tasks[taskId] : undefined))
  // Calls the latest callback without making it a dependency; a parent passing a new function on
  // each render would otherwise restart the fetch.
  const reportMissing = useEffectEvent(onMissing)
  // Null as soon as the store has the task, so the effect depends on the id alone and progress
  // updates don't run it again.
  const unknownId = task ? null : taskId
  useEffect(() => {
    if (!unknownId) return
    let isWanted = true
    void ResearchApi.get(unknownId).then(result => {
      // A failed request says nothing about whether the task exists, so it must not mark the task
      // as missing.
      if (!isWanted || !result.success) return
      // Storing the task makes the selector above return it, which sets `unknownId` to null and
      // ends the lookup.
      if (result.data) useMemoryStore.getState().upsertTask(result.data)
      else reportMissing(unknownId)
    })
    return () => {
      isWanted = false
    }
  }, [unknownId])
  return task
}

/**
 * What a settled marker and a task have in common, so that either can be spread into the answer.
 */
type Outcome = Pick<ResearchChatMarker, 'citations' | 'coverage' | 'resultStatus'> & { answer: string }

export function ResearchAnswer(props: Outcome & AnswerOptions) {
  const {
    answer,
    citations = [],
    coverage,
    resultStatus,
    citationMode,
    renderAnswer = (text, passages) => <MarkdownText text={text} {...passages} />,
  } = props
  const t = useTranslate()
  const { lang } = useLanguage()
  const [preview, setPreview] = useState<Citation | null>(null)
  const cited = (key: string) => citations.find(citation => citation.key === key)
  const open = (citation: Citation | undefined) => {
    // The text may hold a passage key that has no citation; clicking it does nothing.
    if (!citation) return
    if (citationMode === 'preview') setPreview(citation)
    else useMeetingStore.getState().openReviewAt(citationTarget(citation))
  }
  const searched = coverageMessage(coverage, resultStatus)
  return (
    <>
      {renderAnswer(answer, {
        // The text hands over a bare key, whereas the row below passes the citation itself, so
        // only the key has to be looked up.
        onPassage: key => open(cited(key)),
        passageTitle: key => {
          const citation = cited(key)
          return citation && citationTooltip(citation, lang)
        },
      })}
      <CitationRow citations={citations} order={passageKeysInOrder(answer)} onOpen={open} />
      {searched && <MutedNote>{t(searched.key, searched.params)}</MutedNote>}
      {preview && <PassagePreview source={preview} onClose={() => setPreview(null)} />}
    </>
  )
}
