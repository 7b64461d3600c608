/*
 * Turns the payloads of a streamed chat answer into typed events, and cuts the earlier messages to
 * size. `parseCompanySseLine` reads the plain answer stream; `parseAgenticSseLine` tries the
 * progress events of a stepwise answer first and hands the rest to it. Null means that a payload
 * yields no event, not that the stream has ended. No state is kept between payloads.
 */
import { isRecord, parseJson } from '../values.ts'
import { type CompanyCitation, readCitation } from './citations.ts'
import { count, list, text } from './readers.ts'

export interface CompanyChatMessage {
  role: 'user' | 'assistant'
  content: string
}

export type CompanyChatEvent =
  | {
      type: 'sources'
      method: string
      meetingsSearched: number
      filters: string[]
      sources: unknown[]
      citations: CompanyCitation[]
    }
  | { type: 'delta'; text: string }
  | { type: 'done'; used: number[]; meetingsCited: string[] }
  /** Inside a stream the code is the backend's own, which may be none of the known ones. */
  | { type: 'error'; error: string; status?: number }
  | { type: 'end' }
  | { type: 'start'; maxSteps: number | null }
  | { type: 'step'; step: number; thinking: string }
  | { type: 'tool_call'; step: number; tool: string; args: Record<string, unknown> }
  | { type: 'tool_result'; step: number; tool: string; count: number | null; summary: string; error?: string }

export interface CompanyChatPush {
  requestId: string
  event: CompanyChatEvent
}

const isFiniteNumber = (value: unknown): value is number => Number.isFinite(value)
const asList = list(item => item)

export function parseCompanySseLine(payload: string): CompanyChatEvent | null {
  // The end mark isn't JSON, so it has to be caught before parsing.
  if (payload.trim() === '[DONE]') return { type: 'end' }
  const message = parseJson(payload)
  if (!isRecord(message)) return null
  // An object here settles the line: with an unknown type the result is null, and `choices` isn't
  // looked at.
  if (isRecord(message.tavrine)) return answerEvent(message.tavrine)
  if (typeof message.error === 'string') return { type: 'error', error: message.error }
  // a failure of the model, as its provider words it
  if (isRecord(message.error)) return { type: 'error', error: 'llm_unavailable' }
  const [choice] = asList(message.choices)
  const piece = isRecord(choice) && isRecord(choice.delta) ? choice.delta.content : undefined
  // A chunk with empty or no content, such as one that only names the role, gives no event.
  return typeof piece === 'string' && piece ? { type: 'delta', text: piece } : null
}

export function parseAgenticSseLine(payload: string): CompanyChatEvent | null {
  const message = parseJson(payload)
  // The two sets of types don't overlap: 'sources', 'done' and 'error' get null from
  // `progressEvent` and fall through to the second parse.
  return (
    (isRecord(message) && isRecord(message.tavrine) && progressEvent(message.tavrine)) ||
    parseCompanySseLine(payload)
  )
}

function answerEvent(event: Record<string, unknown>): CompanyChatEvent | null {
  switch (event.type) {
    case 'sources':
      return {
        type: 'sources',
        method: text(event.method),
        meetingsSearched: count(event.meetingsSearched),
        filters: list(text)(event.filters),
        sources: asList(event.sources),
        citations: list(readCitation)(event.citations),
      }
    case 'done':
      return {
        type: 'done',
        used: asList(event.used).filter(isFiniteNumber),
        meetingsCited: list(text)(event.meetingsCited),
      }
    case 'error':
      return { type: 'error', error: text(event.error) || 'llm_unavailable' }
    default:
      return null
  }
}

function progressEvent(event: Record<string, unknown>): CompanyChatEvent | null {
  const step = count(event.step)
  const tool = text(event.tool)
  switch (event.type) {
    case 'start':
      // A maximum of zero or less becomes null, so a number here is above zero.
      return { type: 'start', maxSteps: count(event.maxSteps) > 0 ? count(event.maxSteps) : null }
    case 'step':
      return { type: 'step', step, thinking: text(event.thinking) }
    case 'tool_call':
      return { type: 'tool_call', step, tool, args: isRecord(event.args) ? event.args : {} }
    case 'tool_result':
      // `count` is null without a finite number: '3' as text gives null, while 0 stays 0. An empty
      // `error` leaves the key out.
      return {
        type: 'tool_result',
        step,
        tool,
        count: isFiniteNumber(event.count) ? event.count : null,
        summary: text(event.summary),
        ...(event.error ? { error: String(event.error) } : {}),
      }
    default:
      return null
  }
}

const MAX_MESSAGE_LENGTH = 8000

/** The last `limit` questions and answers, each cut to what the backend takes. */
export function recentMessages(messages: unknown, limit: number): CompanyChatMessage[] {
  // Other roles and contents that aren't text are dropped before the last `limit` are taken, so
  // they don't use up places: of a user, a system and an assistant message with a limit of 2, the
  // first and the third remain.
  return asList(messages)
    .filter(isRecord)
    .flatMap(({ role, content }): CompanyChatMessage[] =>
      (role === 'user' || role === 'assistant') && typeof content === 'string'
        ? [{ role, content: content.slice(0, MAX_MESSAGE_LENGTH) }]
        : [],
    )
    .slice(-limit)
}
