import { json, routesOf } from '../router.ts'

/** What a test wants answered once in place of the next reply. */
export interface ScriptedReply {
  /** A reply form's name, a task of the relay or "embedding"; the next request of any kind without it. */
  for?: string
  text?: string
  /** With a status of its own the request is refused: 402 with "X-Tavrine-Limit" is a used-up limit. */
  status?: number
  headers?: Record<string, string>
  finish?: 'stop' | 'length' | 'content_filter'
  /** The provider fails after it has sent the status 200, and in a stream after the text. */
  error?: { code: number | string; message: string }
  /** The embedding model's name. */
  model?: string
  /** Between two pieces of a streamed answer. */
  pieceMs?: number
  /** The reply waits for a POST to "/control/model-replies/release". */
  held?: boolean
}

export function scriptedReplies() {
  const waiting: ScriptedReply[] = []
  let hold = Promise.withResolvers<void>()
  return {
    released: () => hold.promise,
    /** Takes the first reply that was ordered for one of these names. */
    take: (...names: string[]) => {
      const index = waiting.findIndex(reply => !reply.for || names.includes(reply.for))
      return index < 0 ? undefined : waiting.splice(index, 1)[0]
    },
    routes: routesOf({
      'POST /control/model-replies': async request => {
        waiting.push((await request.json()) as ScriptedReply)
        return json({})
      },
      'POST /control/model-replies/release': () => {
        // also those that nobody has asked for yet
        for (const reply of waiting) reply.held = false
        hold.resolve()
        hold = Promise.withResolvers()
        return json({})
      },
    }),
  }
}
