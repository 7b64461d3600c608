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
    text: textOf(content),
    finish: typeof finish_reason === 'string' && finish_reason ? endOf(finish_reason) : null,
    error: reply.error ?? error ?? (finish_reason === 'error' ? 'The answer broke off.' : null),
    usage: reply.usage,
  }
}

/** Some servers send the content in parts, of which those of type "thinking" aren't the answer. */
function textOf(content: unknown): string {
  if (typeof content === 'string') return content
  return [content]
    .flat()
    .map(part => (isRecord(part) && part.type === 'text' && typeof part.text === 'string' ? part.text : ''))
    .join('')
}

const TAGS = '(?:think|thinking|thoughts?|reasoning)'
/** What may still become an opening tag. */
const BEGINNING = /^\s*(?:<[a-z]{0,9})?$/i
const THOUGHTS = new RegExp(`^\\s*<${TAGS}>[\\s\\S]*?(?:</${TAGS}>\\s*|$)`, 'i')
/** The opening tag may have been part of the prompt that the server made. */
const NEVER_OPENED = new RegExp(`^(?:(?!<${TAGS}>)[\\s\\S])*?(?<=^|\\n)[ \\t]*</${TAGS}>\\s*`, 'i')

/** Takes out the thoughts that some models write in front of their answer: "<think>…</think>". */
export function thoughtsFilter() {
  let written = ''
  let hasBegun = false
  return {
    /** What of a further piece belongs to the answer. */
    push(piece: string): string {
      if (hasBegun) return piece
      written += piece
      const answer = BEGINNING.test(written) ? '' : written.replace(THOUGHTS, '')
      hasBegun = answer !== ''
      return answer
    },
    /** What was held back of an answer that has ended. */
    end: () => (BEGINNING.test(written) ? written : ''),
  }
}

export function withoutThoughts(text: string): string {
  const filter = thoughtsFilter()
  return (filter.push(text) + filter.end()).replace(NEVER_OPENED, '')
}
