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
const OPENING = new RegExp(`^\\s*<${TAGS}>`, 'i')
const CLOSING = new RegExp(`</${TAGS}>\\s*`, 'i')
/** The opening tag may have been part of the prompt that the server made. */
const NEVER_OPENED = new RegExp(`^(?:(?!<${TAGS}>)[\\s\\S])*?(?<=^|\\n)[ \\t]*</${TAGS}>\\s*`, 'i')
const LONGEST_TAG = '</reasoning>'.length

/** Takes out the thoughts that some models write in front of their answer: "<think>…</think>". */
export function thoughtsFilter() {
  let state: 'start' | 'thinking' | 'thought' | 'answer' = 'start'
  let held = ''
  return {
    /** What of a further piece belongs to the answer. */
    push(piece: string): string {
      if (state === 'answer') return piece
      if (state === 'thought') {
        // the blank lines in front of the answer
        const text = piece.trimStart()
        if (text) state = 'answer'
        return text
      }
      held += piece
      if (state === 'start') {
        if (OPENING.test(held)) state = 'thinking'
        else if (/^\s*(?:<[a-z]{0,9})?$/i.test(held)) return ''
      }
      const closing = state === 'thinking' ? CLOSING.exec(held) : null
      if (state === 'thinking' && !closing) {
        held = held.slice(-LONGEST_TAG)
        return ''
      }
      const text = closing ? held.slice(closing.index + closing[0].length) : held
      state = text ? 'answer' : 'thought'
      return text
    },
    /** What was held back of an answer that has ended. */
    end: () => (state === 'start' ? held : ''),
  }
}

export function withoutThoughts(text: string): string {
  const filter = thoughtsFilter()
  return (filter.push(text) + filter.end()).replace(NEVER_OPENED, '')
}
