import type { FailureCode } from '../../common/failure-codes.ts'
import { splitSseLines } from '../../common/sse.ts'
import { parseJson } from '../../common/values.ts'
import { CodedError } from '../basics/requests.ts'
import { normalizeUsage, type ProviderUsage } from './llm-usage.ts'

export interface Answer {
  text: string
  usage: ProviderUsage | null
}

export interface StreamedAnswer extends Answer {
  /** When the first words came; null when none did. */
  firstPieceAt: number | null
}

interface Reply {
  choices?: Array<{ message?: { content?: unknown }; delta?: { content?: unknown } }>
  usage?: unknown
  error?: unknown
}

export async function readAnswer(reply: Response): Promise<Answer> {
  const content = (await reply.json()) as Reply | null
  return {
    text: textOf(content?.choices?.[0]?.message?.content),
    usage: normalizeUsage(content?.usage),
  }
}

/** Hands on each piece of a streamed answer as it arrives. What can't be read as an event is passed over. */
export async function readAnswerStream(
  body: ReadableStream<Uint8Array>,
  onDelta: (text: string) => void,
  { now = Date.now, signal }: { now?: () => number; signal?: AbortSignal } = {},
): Promise<StreamedAnswer> {
  const answer: StreamedAnswer = { text: '', usage: null, firstPieceAt: null }
  const decoder = new TextDecoder()
  let unfinished = ''
  for await (const bytes of body) {
    const { payloads, rest } = splitSseLines(unfinished + decoder.decode(bytes, { stream: true }))
    unfinished = rest
    for (const payload of payloads) {
      // the closing "[DONE]" is no JSON either
      const event = parseJson(payload) as Reply | null | undefined
      if (!event) continue
      signal?.throwIfAborted()
      // the status was sent long ago, so this is the only sign that the text so far is not the whole answer
      if (event.error) throw new CodedError('llm_unavailable' satisfies FailureCode, 'The answer broke off.')
      answer.usage = normalizeUsage(event.usage) ?? answer.usage
      const piece = textOf(event.choices?.[0]?.delta?.content)
      if (!piece) continue
      answer.firstPieceAt ??= now()
      answer.text += piece
      onDelta(piece)
    }
  }
  return answer
}

function textOf(content: unknown): string {
  return typeof content === 'string' ? content : ''
}
