import type { FailureCode } from '../../common/failure-codes.ts'
import {
  readCompletion,
  thoughtsFilter,
  withoutThoughts,
} from '../../common/language-model/chat-completion.ts'
import type { LlmTask } from '../../common/language-model/llm-task.ts'
import { splitSseLines } from '../../common/language-model/sse.ts'
import { isRecord, parseJson } from '../../common/values.ts'
import { CodedError } from '../basics/requests.ts'
import { mainText } from '../texts/main-text.ts'
import { type LlmGateway, type LlmPost, LlmReplyError, withoutSecret } from './llm-gateway.ts'
import { LLM_TASK_TIERS } from './llm-tasks.ts'
import { addUsage, type LlmUsage, normalizeUsage, type ProviderUsage, usageOf } from './llm-usage.ts'

/** Room for an answer whose first try was cut: models think within the same limit. */
const LEAST_SECOND_TOKENS = 4_000
const MOST_SECOND_TOKENS = 32_000

interface ChatPost extends LlmPost {
  task: LlmTask
  /** What the call is about, for the record of its cost. */
  ref?: string | null
  /** A provider that is asked directly names the cost only if it is told to. */
  byo: boolean
  body: { stream: boolean; max_tokens: number; [field: string]: unknown }
}

interface AskOptions {
  /** Hands on each piece of a streamed answer as it arrives. */
  onDelta?: (text: string) => void
  /** For callers that do something of their own about an empty answer. */
  mayBeEmpty?: boolean
}

interface Answer {
  text: string
  usage: ProviderUsage | null
  /** When the first streamed words came; null when none did. */
  firstPieceAt: number | null
  /** Whether the relay said which tier it served. */
  namesTier: boolean
  /** Ended by the limit on its length. */
  isCut: boolean
}

/**
 * Every answer of a language model comes through here, and so does its cost.
 *
 * Only a whole answer is returned. One that was cut by its limit, or is empty, is asked for once more with more room.
 * What a reader has watched so far stays and says that it was cut.
 */
export async function askModel(
  gateway: LlmGateway,
  post: ChatPost,
  options: AskOptions = {},
): Promise<{ text: string; usage: LlmUsage }> {
  const isUsable = ({ isCut, text }: Answer) => !isCut && (options.mayBeEmpty || text.trim())
  const wasWatched = ({ firstPieceAt, text }: Answer) =>
    options.onDelta && firstPieceAt !== null && text.trim()
  const start = Date.now()
  let answer = await read(gateway, post, options)
  if (!isUsable(answer) && !wasWatched(answer)) {
    const room = Math.min(MOST_SECOND_TOKENS, Math.max(LEAST_SECOND_TOKENS, post.body.max_tokens * 4))
    const second = await read(gateway, { ...post, body: { ...post.body, max_tokens: room } }, options).catch(
      unlessTooMuch,
    )
    if (second) answer = { ...second, usage: addUsage(answer.usage, second.usage) }
  }

  const { task, ref = null, byo } = post
  const { text, isCut, firstPieceAt, namesTier } = answer
  const usage = usageOf(answer.usage, {
    ttftMs: firstPieceAt === null ? null : firstPieceAt - start,
    totalMs: Math.max(0, Date.now() - start),
    tier: byo || namesTier ? LLM_TASK_TIERS[task] : 'legacy',
  })
  // one that is of no use costs as much
  gateway.used.tell({ task, ref, usage })

  // a model that spent all of its room on thinking has said nothing, which some callers know how to mend
  if (isUsable(answer) || (options.mayBeEmpty && !text.trim())) return { text, usage }
  if (wasWatched(answer)) return { text: markedAsCut(text), usage }
  throw incomplete(isCut ? 'The answer reached its limit.' : 'No content in LLM response')
}

/** A small model refuses more room than it has. Then the first answer tells what is wrong. */
function unlessTooMuch(error: unknown): null {
  if (error instanceof LlmReplyError && error.status === 400) return null
  throw error
}

async function read(gateway: LlmGateway, post: ChatPost, options: AskOptions): Promise<Answer> {
  const body = { ...post.body, ...(post.byo ? { usage: { include: true } } : {}) }
  const reply = await gateway.post({ ...post, body })
  const answer: Answer = {
    text: '',
    usage: null,
    firstPieceAt: null,
    namesTier: reply.headers.has('X-Tavrine-Tier-Served'),
    isCut: false,
  }
  let hasEnded = false
  const answerOf = thoughtsFilter()

  const take = (event: unknown): string => {
    if (!isRecord(event)) return ''
    const { text, finish, error, usage } = readCompletion(event)
    if (error) throw replyError(error, post.token)
    if (finish === 'content_filter') throw incomplete('The answer was filtered.')
    answer.isCut ||= finish === 'length'
    hasEnded ||= finish !== null
    answer.usage = normalizeUsage(usage) ?? answer.usage
    const piece = answerOf.push(text)
    answer.text += piece
    return piece
  }
  const whole = (): Answer => ({ ...answer, text: withoutThoughts(answer.text + answerOf.end()) })

  // a proxy may answer a request for a stream with a whole reply
  if (!post.body.stream || /\bjson\b/.test(reply.headers.get('Content-Type') ?? '')) {
    const event = parseJson(await reply.text())
    if (!isRecord(event)) throw incomplete('The reply is no JSON.')
    take(event)
    return whole()
  }

  const takeLine = (payload: string) => {
    post.signal?.throwIfAborted()
    hasEnded ||= payload === '[DONE]'
    const piece = take(parseJson(payload))
    if (!piece) return
    answer.firstPieceAt ??= Date.now()
    options.onDelta?.(piece)
  }
  const decoder = new TextDecoder()
  let unfinished = ''
  for await (const bytes of reply.body ?? []) {
    const { payloads, rest } = splitSseLines(unfinished + decoder.decode(bytes, { stream: true }))
    unfinished = rest
    payloads.forEach(takeLine)
  }
  // the last line may lack its end, unless the connection was lost within it
  if (!hasEnded) splitSseLines(`${unfinished}\n`).payloads.forEach(takeLine)
  if (!hasEnded) throw incomplete('The answer broke off.')
  return whole()
}

/** The status was sent before the provider failed, so its error stands in the reply. */
function replyError(error: unknown, token: string): LlmReplyError {
  const code = isRecord(error) ? Number(error.code) : Number.NaN
  const status = code >= 400 && code < 600 ? code : 502
  return new LlmReplyError(status, null, withoutSecret(JSON.stringify(error), token))
}

export function incomplete(message: string): CodedError {
  return new CodedError('llm_incomplete' satisfies FailureCode, message)
}

const REFUSAL =
  /^(?:I['’]m (?:sorry|unable)|sorry,|I (?:can['’]?t|cannot|am unable|won['’]t)|as an AI\b|申し訳|すみません|es tut mir leid|je suis désolé|lo siento)/i
const LONGEST_REFUSAL = 400

/**
 * For texts that are stored; a refusal in a chat is the answer. A summary that the user wants in the first person may
 * begin with "I can't make it on Friday", but goes on.
 */
export function isRefusal(text: string): boolean {
  const written = text.trim()
  return written.length <= LONGEST_REFUSAL && !/^(?:#|[-*] )/m.test(written) && REFUSAL.test(written)
}

function markedAsCut(text: string): string {
  const isInFence = text.split('```').length % 2 === 0
  return `${text.trimEnd()}${isInFence ? '\n```' : '…'}\n\n(${mainText('answers.cut')})`
}
