/** A chat request as the reply forms see it. */
export interface ModelRequest {
  stream: boolean
  /** The texts of all system messages. */
  system: string
  /** The last message: the question. */
  user: string
  /** The first user message, which a conversation of several steps began with. */
  opening?: string
}

interface Message {
  role: string
  content: string
  cache?: boolean
}

export interface ChatBody {
  model: string
  stream: boolean
  messages: Message[]
}

/** Null when it isn't a chat request. */
export async function readChatBody(request: Request): Promise<ChatBody | null> {
  const body = (await request.json().catch(() => null)) as Partial<ChatBody> | null
  const messages = body?.messages
  if (typeof body?.model !== 'string' || !Array.isArray(messages) || messages.length === 0) return null
  // refused rather than ignored
  if (['tools', 'n', 'response_format'].some(field => field in body)) return null
  if (!messages.every(message => typeof message?.content === 'string')) return null
  return { model: body.model, stream: body.stream === true, messages }
}

export function modelRequest({ stream, messages }: ChatBody): ModelRequest {
  const system = messages.filter(({ role }) => role === 'system').map(({ content }) => content)
  const opening = messages.find(({ role }) => role === 'user')?.content ?? ''
  return { stream, opening, system: system.join('\n\n'), user: messages.at(-1)?.content ?? '' }
}

export function usageFigures(messages: Message[], answer: string) {
  const prompt = tokens(messages)
  const completion = Math.ceil(answer.length / 4)
  return {
    prompt_tokens: prompt,
    completion_tokens: completion,
    total_tokens: prompt + completion,
    // nobody bills for a stand-in
    cost: 0,
    prompt_tokens_details: { cached_tokens: tokens(messages.filter(({ cache }) => cache)) },
  }
}

function tokens(messages: Message[]): number {
  return messages.reduce((sum, { content }) => sum + Math.ceil(content.length / 4), 0)
}
