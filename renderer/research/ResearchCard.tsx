/*
 * Shows one research task as a collapsible card whose body depends on the task's state. An active
 * task gets a progress bar with a cancel button; one that has ended gets its answer or failure
 * text and the actions to inspect, pin or delete it. Actions go straight to the memory store, and
 * the changed task comes back through the props. A task that began in a chat links back there,
 * while a finished one without a chat can be continued by a follow-up question.
 */
import { CircleAlert, CircleCheck, MessageSquare, Pin, Trash2 } from 'lucide-react'
import { memo, useEffect, useState } from 'react'
import type { ResearchTask } from '../../common/memory/research.ts'
import { Button } from '../kit/Button.tsx'
import { useBusy } from '../kit/busy.ts'
import { Form } from '../kit/Form.tsx'
import { inputClass } from '../kit/fields.ts'
import { IconButton } from '../kit/IconButton.tsx'
import layout from '../kit/layout.module.css'
import { Spinner } from '../kit/Spinner.tsx'
import { researchOriginOf } from '../memory/client/research-origins.ts'
import { isTaskActive } from '../memory/client/research-status.ts'
import { useIsLiveMeetingOnScreen } from '../memory/display/live-context.ts'
import { MutedNote } from '../memory/display/Sections.tsx'
import {
  formatResearchElapsed,
  formatUsd,
  researchFailureText,
  researchStatusText,
} from '../memory/display/texts.ts'
import { useMemoryStore } from '../memory/memory-store.ts'
import { useLanguage, useTranslate } from '../texts/language.tsx'
import { openResearchOrigin } from './open-origin.ts'
import styles from './ResearchCard.module.css'
import { Elapsed, ResearchProgress } from './ResearchProgress.tsx'
import { ResearchAnswer } from './ResearchTurn.tsx'

interface ResearchCardProps {
  task: ResearchTask
  defaultOpen?: boolean
}

/**
 * memo compares the task by reference, so an update has to arrive as a new object; a task changed
 * in place would not redraw the card.
 */
export const ResearchCard = memo(function ResearchCard({ task, defaultOpen = false }: ResearchCardProps) {
  const t = useTranslate()
  const active = isTaskActive(task)
  // Only the first render reads this value: a card mounted while its task runs starts open and
  // stays open when the task ends.
  const [open, setOpen] = useState(defaultOpen || active)
  // Opens a card that gains the focus after it was mounted. Losing the focus does not close it, so
  // what the user has open stays open.
  useEffect(() => {
    if (defaultOpen) setOpen(true)
  }, [defaultOpen])
  // Used only once the task is no longer active, so every end other than 'done' gets the alert
  // icon.
  const Icon = task.status === 'done' ? CircleCheck : CircleAlert
  return (
    <article className={styles.card} data-status={task.status}>
      <button type="button" className={styles.header} aria-expanded={open} onClick={() => setOpen(!open)}>
        {active ? <Spinner /> : <Icon size={16} aria-hidden />}
        <span className={layout.grow}>
          <span className={layout.twoLines}>{task.title || task.question}</span>
          <span className={layout.meta}>
            <span>{researchStatusText(task, t)}</span>
            <Elapsed task={task} format={formatResearchElapsed} />
          </span>
        </span>
        {task.pinned && <Pin size={14} aria-label={t('memory.live.pinned')} />}
      </button>
      {open && <CardBody task={task} />}
    </article>
  )
})

function CardBody({ task }: { task: ResearchTask }) {
  const t = useTranslate()
  const live = useIsLiveMeetingOnScreen()
  const failure = task.status === 'failed' && researchFailureText(task.error, t)
  const { id, status, title, question, answer, progress } = task
  // Three of 12 meetings give 25, and a count above the total is held at 100. With a total of 0
  // the result is null instead of a division by zero, and ResearchProgress then leaves the bar
  // out.
  const searched =
    progress.meetingsTotal > 0
      ? Math.min(100, (progress.meetingsSearched / progress.meetingsTotal) * 100)
      : null
  return (
    <div className={`${layout.list} ${styles.body}`}>
      {title && title !== question && <MutedNote>{question}</MutedNote>}
      {status === 'done' && answer && (
        <ResearchAnswer {...task} answer={answer} citationMode={live ? 'preview' : 'navigate'} />
      )}
      {task.redacted && <MutedNote>{t('memory.research.redacted')}</MutedNote>}
      {failure && <p className={layout.warning}>{failure}</p>}
      {isTaskActive(task) ? <ResearchProgress taskId={id} percent={searched} /> : <CardActions task={task} />}
    </div>
  )
}

/**
 * Rendered only for tasks that are not active, since a running one shows its cancel button in this
 * place.
 */
function CardActions({ task }: { task: ResearchTask }) {
  const t = useTranslate()
  const [detailsOpen, setDetailsOpen] = useState(false)
  // Read without subscribing, because only the functions are needed here; the pinned state shown
  // comes from the task prop.
  const { pinResearch, removeResearch } = useMemoryStore.getState()
  // Decides between the two ways to go on: with a chat origin the button leads back to it, and the
  // follow-up form appears only without one.
  const chat = researchOriginOf(task)
  return (
    <>
      <div className={styles.actions}>
        <Button
          variant="ghost"
          size="xs"
          aria-expanded={detailsOpen}
          onClick={() => setDetailsOpen(!detailsOpen)}
        >
          {t('memory.research.details')}
        </Button>
        <Button variant="ghost" size="xs" onClick={() => void pinResearch(task.id, !task.pinned)}>
          {t(task.pinned ? 'memory.research.unpin' : 'memory.research.pin')}
        </Button>
        <IconButton
          icon={Trash2}
          label={t('memory.research.delete')}
          className={layout.end}
          onClick={() => void removeResearch(task.id)}
        />
      </div>
      {detailsOpen && <Details task={task} />}
      {chat && (
        <Button variant="secondary" size="sm" onClick={() => openResearchOrigin(chat)}>
          <MessageSquare size={14} aria-hidden />
          {t('memory.research.openChat')}
        </Button>
      )}
      {!chat && task.status === 'done' && <FollowUp parent={task} />}
    </>
  )
}

function Details({ task: { cost, progress } }: { task: ResearchTask }) {
  const t = useTranslate()
  const { lang } = useLanguage()
  // Formats both counts for the interface language, so 12345 reads 12,345 in English. The empty
  // defaults cover the undefined that indexed access may have in the types.
  const [input = '', output = ''] = [cost.inputTokens, cost.outputTokens].map(count =>
    count.toLocaleString(lang),
  )
  // The passages line is left out when nothing was found. Its meeting count falls back to the
  // meetings searched when the number read is 0.
  return (
    <p className={layout.meta}>
      <span>{t('memory.research.cost', { usd: formatUsd(cost.usd) })}</span>
      <span>{t('memory.research.calls', { n: cost.calls })}</span>
      <span>{t('memory.research.tokens', { input, output })}</span>
      {progress.passagesFound > 0 && (
        <span>
          {t('memory.research.passages', {
            n: progress.passagesFound,
            m: progress.meetingsRead || progress.meetingsSearched,
          })}
        </span>
      )}
    </p>
  )
}

/**
 * Starts a new task linked to the finished one by parentTaskId. It inherits origin and
 * originMeetingId, so the follow-up keeps the same starting point as its parent.
 */
function FollowUp({ parent: { id, origin, originMeetingId } }: { parent: ResearchTask }) {
  const t = useTranslate()
  const [text, setText] = useState('')
  const [starting, run] = useBusy()
  // Trimmed before use, so text made of spaces alone leaves the button disabled.
  const question = text.trim()
  async function start() {
    const { startResearch, openDrawer } = useMemoryStore.getState()
    const task = await run(startResearch({ question, origin, originMeetingId, parentTaskId: id }))
    // Without a task the typed question stays in the field, ready for another try. Only after a
    // successful start is it cleared and the drawer opened on the new task.
    if (!task) return
    setText('')
    openDrawer(task.id)
  }
  return (
    <Form className={layout.fields} onSubmit={start}>
      <input
        className={inputClass}
        aria-label={t('memory.research.followUpPlaceholder')}
        placeholder={t('memory.research.followUpPlaceholder')}
        value={text}
        onChange={event => setText(event.target.value)}
      />
      <Button variant="secondary" disabled={!question || starting}>
        {t('memory.research.followUp')}
      </Button>
    </Form>
  )
}
