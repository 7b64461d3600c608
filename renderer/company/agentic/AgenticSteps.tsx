/*
 * Shows how an answer is being worked out: each step with its thinking and its calls, and below
 * them a line for what is going on now. Everything is derived from the turn, so nothing is kept in
 * state, and the turn's pending flag is passed down to the calls.
 */
import { Check, CircleAlert } from 'lucide-react'
import { Card } from '../../kit/Card.tsx'
import layout from '../../kit/layout.module.css'
import { Spinner } from '../../kit/Spinner.tsx'
import { type Translate, useTranslate } from '../../texts/language.tsx'
import type { AgenticCall, AgenticStep, ChatTurn } from '../chat-turns.ts'
import { Facts, Progress } from '../controls/Blocks.tsx'
import { dotted, textIfKnown } from '../controls/texts.ts'
import { summarizeFields } from './summarize-fields.ts'

export function AgenticSteps({ turn: { steps = [], pending, content } }: { turn: ChatTurn }) {
  const t = useTranslate()
  // A finished turn without steps gets no card at all. While pending, the card says planning until
  // the first step arrives, then writing until there is content.
  if (steps.length === 0 && !pending) return null
  return (
    <Card className={layout.lines}>
      <p className={layout.small}>{t('company.agentic.steps')}</p>
      {steps.map(step => (
        <AgenticStepRow key={step.step} step={step} pending={pending} />
      ))}
      {pending && steps.length === 0 && <Progress>{t('company.agentic.planning')}</Progress>}
      {pending && steps.length > 0 && !content && <Progress>{t('company.agentic.writing')}</Progress>}
    </Card>
  )
}

/**
 * An error outranks done in the icon, as it does in resultText, so the two agree. A call with
 * neither gets a spinner only while the turn is pending; otherwise it would turn forever.
 */
function AgenticStepRow({ step, pending }: { step: AgenticStep; pending?: boolean }) {
  const t = useTranslate()
  return (
    <>
      <p className={layout.wrap}>
        <span className={layout.strong}>{t('company.agentic.stepN', { n: step.step })}</span>
        <span className={layout.soft}>{step.thinking}</span>
      </p>
      {step.calls.map((call, index) => (
        <p key={index} className={layout.wrap}>
          {call.error ? (
            <CircleAlert size={14} aria-hidden className={layout.warning} />
          ) : call.done ? (
            <Check size={14} aria-hidden />
          ) : (
            pending && <Spinner size={14} />
          )}
          {textIfKnown(t, `company.agentic.tools.${call.tool}`) ?? t('company.agentic.tools.other')}
          <Facts>{dotted(summarizeFields(call.args), resultText(t, call, pending))}</Facts>
        </p>
      ))}
    </>
  )
}

function resultText(t: Translate, { error, done, count, summary }: AgenticCall, pending?: boolean): string {
  if (error) return t('company.agentic.failed')
  // the search may have ended before this call did
  if (!done) return pending ? t('company.agentic.running') : ''
  // A null count means there is no number to put into a sentence, so the call's own summary is
  // used. This must come before the choice below, where null would fall through to "found".
  if (count === null) return summary
  // Counts of 0 and 1 have texts of their own; 5 takes "found" with n as 5.
  return t(`company.agentic.${count === 0 ? 'noneFound' : count === 1 ? 'foundOne' : 'found'}`, { n: count })
}
