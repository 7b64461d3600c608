import { fieldsOf, isRecord } from '../values.ts'

/** A whole reply of a language model, or one event of a stream. */
interface Completion {
  text: string
  /** How the answer ended; null while it goes on. */
  finish: string | null
  /** The provider's error: it may fail after it has sent the status 200. */
  error: unknown
  usage: unknown
}

/** Servers other than the gateway also say "max_tokens", "MAX_TOKENS" or "model_length". */
function endOf(reason: string): string {
  return /length|max_tokens/i.test(reason) ? 'length' : reason
}

export function readCompletion(reply: Record<string, unknown>): Completion {
  const choice = [reply.choices].flat()[0]
  const { finish_reason, message, delta, error } = fieldsOf(choice)
  const { content } = isRecord(delta) ? delta : fieldsOf(message)
  return {
    text: typeof content === 'string' ? content : '',
    finish: typeof finish_reason === 'string' && finish_reason ? endOf(finish_reason) : null,
    error: reply.error ?? error ?? (finish_reason === 'error' ? 'The answer broke off.' : null),
    usage: reply.usage,
  }
}
