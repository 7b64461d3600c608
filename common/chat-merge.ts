import type { ChatMessage } from './meeting.ts'

/** `chat` with those of the others that it lacks. */
export function withMissingMessages(chat: ChatMessage[], others: ChatMessage[]): ChatMessage[] {
  return [...chat, ...withoutMessages(others, chat)]
}

/** Keeps what came into the stored chat after the writer of `messages` had read it as `read`. */
export function withNewMessages(
  messages: ChatMessage[],
  stored: ChatMessage[],
  read: ChatMessage[],
): ChatMessage[] {
  return withMissingMessages(messages, withoutMessages(stored, read))
}

/** One for one: the same question may be asked twice. */
function withoutMessages(messages: ChatMessage[], others: ChatMessage[]): ChatMessage[] {
  const [keys, unmet] = [messageKeys(messages), messageKeys(others)]
  return messages.filter((_, i) => {
    const at = unmet.indexOf(keys[i]!)
    if (at >= 0) unmet.splice(at, 1)
    return at < 0
  })
}

/** A question and its answer stay together, since either may come again. What comes with an answer may change later. */
function messageKeys(messages: ChatMessage[]): string[] {
  const keys = messages.map(
    ({ research, role, at, content }) => research?.taskId ?? JSON.stringify([role, at, content]),
  )
  return messages.map(({ role, research }, i) => {
    if (research) return keys[i]!
    if (role === 'assistant') return `${keys[i - 1]} ${keys[i]}`
    return messages[i + 1]?.role === 'assistant' ? `${keys[i]} ${keys[i + 1]}` : keys[i]!
  })
}
