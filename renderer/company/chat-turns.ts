/*
 * Describes a turn, which is a question with its growing answer, and the pure functions over lists
 * of turns. Incoming events pass through `foldChatEvent`, which hands those of a search's steps on
 * to `foldAgenticEvent`, while `changeLast` aims the change at the newest turn. In the other
 * direction `historyOf` makes the messages that are sent with the next question. Inputs are copied
 * and not changed, so a store can set the results as new state.
 */
import type { CompanyChatEvent, CompanyChatMessage } from '../../common/company/chat-events.ts'
import type { CompanyCitation } from '../../common/company/citations.ts'

export interface ChatTurn {
  question: string
  /** The answer so far. */
  content: string
  pending?: boolean
  error?: string
  citations?: CompanyCitation[]
  meetingsSearched?: number
  /**
   * Comes with the `done` event, so it stays missing when an answer is stopped or fails before
   * that.
   */
  used?: number[]
  /** Of an agentic search. */
  steps?: AgenticStep[]
}

export interface AgenticCall {
  tool: string
  args: Record<string, unknown>
  done: boolean
  count: number | null
  summary: string
  error?: string
}

export interface AgenticStep {
  step: number
  thinking: string
  calls: AgenticCall[]
}

/** `answeredOnly` leaves out the questions that got no answer too. */
export function historyOf(turns: readonly ChatTurn[], answeredOnly = false): CompanyChatMessage[] {
  // The partial text of a failed answer is never sent, while a stopped answer that has some text
  // counts as answered.
  return turns.flatMap(({ question, content, error }): CompanyChatMessage[] => {
    const asked = { role: 'user', content: question } as const
    if (!error && content.trim()) return [asked, { role: 'assistant', content }]
    return answeredOnly ? [] : [asked]
  })
}

/** Drops the failed answers and keeps their questions. */
export function withoutFailed(turns: readonly ChatTurn[]): ChatTurn[] {
  return turns.map(turn => (turn.error ? { question: turn.question, content: '' } : turn))
}

export const endsAnswer = (event: CompanyChatEvent) => event.type === 'end' || event.type === 'error'

export function changeLast(turns: readonly ChatTurn[], change: (last: ChatTurn) => ChatTurn): ChatTurn[] {
  return turns.map((turn, index) => (index === turns.length - 1 ? change(turn) : turn))
}

export function foldChatEvent(turn: ChatTurn, event: CompanyChatEvent): ChatTurn {
  switch (event.type) {
    case 'sources':
      return { ...turn, citations: event.citations, meetingsSearched: event.meetingsSearched }
    case 'delta':
      return { ...turn, content: turn.content + event.text }
    case 'done':
      return { ...turn, used: event.used }
    case 'error':
      return { ...turn, error: event.error, pending: false }
    case 'end':
      return { ...turn, pending: false }
    default:
      return { ...turn, steps: foldAgenticEvent(turn.steps ?? [], event) }
  }
}

export function foldAgenticEvent(steps: AgenticStep[], event: CompanyChatEvent): AgenticStep[] {
  // An event without a `step` leaves the list as it is. Otherwise whichever event names a step
  // first creates it, so a result may come before its call.
  if (!('step' in event)) return steps
  const before = steps.find(({ step }) => step === event.step) ?? {
    step: event.step,
    thinking: '',
    calls: [],
  }
  // The calls are copied too, because the push and the assignment below would otherwise change the
  // previous state.
  const after = { ...before, calls: [...before.calls] }
  if (event.type === 'step') after.thinking = event.thinking
  else if (event.type === 'tool_call') {
    after.calls.push({ tool: event.tool, args: event.args, done: false, count: null, summary: '' })
  } else {
    const { type: _type, step: _step, ...result } = event
    // Calls are matched by tool name from the end. Without an open one the index is -1, and the
    // result is appended as a finished call with empty `args`.
    const open = after.calls.findLastIndex(call => call.tool === event.tool && !call.done)
    after.calls[open < 0 ? after.calls.length : open] = {
      args: after.calls[open]?.args ?? {},
      ...result,
      done: true,
    }
  }
  // `before` is removed by identity, which removes nothing if it was just created.
  return [...steps.filter(step => step !== before), after].sort((a, b) => a.step - b.step)
}
