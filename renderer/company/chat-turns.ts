import type { CompanyChatEvent, CompanyChatMessage } from '../../common/company/chat-events.ts'
import type { CompanyCitation } from '../../common/company/citations.ts'

export interface Answer {
  content: string
  pending?: boolean
  error?: string
  citations?: CompanyCitation[]
  sources?: unknown[]
  meetingsSearched?: number
  used?: number[]
}

export interface CompanyChatTurn extends Answer {
  role: 'user' | 'assistant'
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

export interface AgenticTurn extends Answer {
  question: string
  steps: AgenticStep[]
  maxSteps: number | null
}

const isUsable = (turn: Answer) => !turn.error && turn.content.trim() !== ''

export function historyOf(turns: readonly CompanyChatTurn[]): CompanyChatMessage[] {
  return turns.filter(isUsable).map(({ role, content }) => ({ role, content }))
}

export function agenticHistoryOf(turns: readonly AgenticTurn[]): CompanyChatMessage[] {
  return turns.filter(isUsable).flatMap((turn): CompanyChatMessage[] => [
    { role: 'user', content: turn.question },
    { role: 'assistant', content: turn.content },
  ])
}

export function withQuestion(turns: readonly CompanyChatTurn[], question: string): CompanyChatTurn[] {
  return [...turns, { role: 'user', content: question }, { role: 'assistant', content: '', pending: true }]
}

export const endsAnswer = (event: CompanyChatEvent) => event.type === 'end' || event.type === 'error'

export function changeLast<Turn>(turns: readonly Turn[], change: (last: Turn) => Turn): Turn[] {
  return turns.map((turn, index) => (index === turns.length - 1 ? change(turn) : turn))
}

export function foldAnswerEvent<Turn extends Answer>(turn: Turn, event: CompanyChatEvent): Turn {
  switch (event.type) {
    case 'sources':
      return {
        ...turn,
        citations: event.citations,
        sources: event.sources,
        meetingsSearched: event.meetingsSearched,
      }
    case 'delta':
      return { ...turn, content: turn.content + event.text }
    case 'done':
      return { ...turn, used: event.used }
    case 'error':
      return { ...turn, error: event.error, pending: false }
    case 'end':
      return { ...turn, pending: false }
    default:
      return turn
  }
}

export function foldAgenticTurn(turn: AgenticTurn, event: CompanyChatEvent): AgenticTurn {
  if (event.type === 'start') return { ...turn, maxSteps: event.maxSteps }
  return { ...foldAnswerEvent(turn, event), steps: foldAgenticEvent(turn.steps, event) }
}

export function foldAgenticEvent(steps: AgenticStep[], event: CompanyChatEvent): AgenticStep[] {
  if (!('step' in event)) return steps
  const before = steps.find(({ step }) => step === event.step) ?? {
    step: event.step,
    thinking: '',
    calls: [],
  }
  const after = { ...before, calls: [...before.calls] }
  if (event.type === 'step') after.thinking = event.thinking
  else if (event.type === 'tool_call') {
    after.calls.push({ tool: event.tool, args: event.args, done: false, count: null, summary: '' })
  } else {
    const { type: _type, step: _step, ...result } = event
    const open = after.calls.findLastIndex(call => call.tool === event.tool && !call.done)
    after.calls[open < 0 ? after.calls.length : open] = {
      args: after.calls[open]?.args ?? {},
      ...result,
      done: true,
    }
  }
  return [...steps.filter(step => step !== before), after].sort((a, b) => a.step - b.step)
}

/** Asks the question of the answer at `index` again, as if neither had been there. */
export function askAgain(
  turns: readonly CompanyChatTurn[],
  index: number,
  ask: (question: string, after: CompanyChatTurn[]) => void,
): void {
  const question = turns[index - 1]
  if (question?.role === 'user') ask(question.content, turns.slice(0, index - 1))
}
