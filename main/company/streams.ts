/*
 * Sends chat and agentic questions to the backend and pushes the answers as events while they
 * arrive. `start` registers an AbortController under the request id and returns at once; `stream`
 * then opens the request, and `readEvents` turns its body into events up to the closing one.
 * Cancelling, idling and the end of the account all abort the request, which closes the stream
 * with an end instead of an error. The running controllers and the last probe's result are shared
 * between calls.
 */
import {
  type CompanyChatEvent,
  parseAgenticSseLine,
  parseCompanySseLine,
  recentMessages,
} from '../../common/company/chat-events.ts'
import { normalizeChatScope } from '../../common/company/ids.ts'
import { splitSseLines } from '../../common/language-model/sse.ts'
import type { Push } from '../basics/push.ts'
import { requestIdOf } from './arguments.ts'
import type { CompanyContext, CompanyOperations } from './context.ts'

const COMPANY_STREAM_IDLE_MS = 120_000
const MAX_MESSAGES = 20
const PROBE_TIMEOUT_MS = 10_000
const PROBE_AGAIN_MS = 5 * 60_000

type OnEvent = (event: CompanyChatEvent) => void

interface StreamRequest {
  path: string
  /**
   * Null for a payload that yields no event; `readEvents` skips it.
   */
  parse: (payload: string) => CompanyChatEvent | null
  messages: unknown
  /** More fields of the body. */
  fields?: object
}

/** The company chat and the agentic search. Every started stream ends with an end or an error event. */
export function streamOperations({ api, identity, scope }: CompanyContext, push: Push) {
  const chats = new Map<string, AbortController>()
  let agenticProbe: { at: number; ok: boolean } | undefined

  async function agenticAvailable(): Promise<boolean> {
    if (!(await identity.getMe()).enterprise) return false
    // A route that was found is not probed again, while a failed probe counts for five minutes:
    // after a 404, a call four minutes later returns false without a request.
    if (agenticProbe && (agenticProbe.ok || Date.now() - agenticProbe.at < PROBE_AGAIN_MS))
      return agenticProbe.ok
    const answer = await api.open('/agentic', {}, AbortSignal.timeout(PROBE_TIMEOUT_MS))
    // Only the status matters, so the unread body is dropped, and a failure to do so must not
    // become an unhandled rejection.
    if (answer.ok) void answer.data.body?.cancel().catch(() => {})
    // a refusal still shows that the route is there
    const ok = answer.ok || (answer.status !== undefined && answer.status !== 404 && answer.status < 500)
    agenticProbe = { at: Date.now(), ok }
    return ok
  }

  async function stream(
    request: StreamRequest,
    controller: AbortController,
    onEvent: OnEvent,
  ): Promise<void> {
    const messages = recentMessages(request.messages, MAX_MESSAGES)
    // Checked before the timer is set, so that returning here leaves nothing to clear.
    if (messages.at(-1)?.role !== 'user')
      return onEvent({ type: 'error', error: 'invalid_question', status: 400 })

    // Runs from before the request is opened and starts again with each chunk. An answer may
    // therefore take longer than two minutes in all, but not pause for that long.
    const idle = setTimeout(() => controller.abort(), COMPANY_STREAM_IDLE_MS)
    // The account's signal is checked too, because its end can stop the request without aborting
    // this controller.
    const broken = (): CompanyChatEvent =>
      controller.signal.aborted || scope.signal.aborted
        ? { type: 'end' }
        : { type: 'error', error: 'network' }
    const body = { messages, ...request.fields }
    try {
      const opened = await api.open(request.path, { method: 'POST', body }, controller.signal, {
        Accept: 'text/event-stream',
      })
      if (!opened.ok) {
        const { error, status } = opened
        // `api.open` doesn't throw on an abort but reports it as 'network', so that error must go
        // through `broken` to tell a stopped stream from a lost connection.
        onEvent(error === 'network' ? broken() : { type: 'error', error, ...(status && { status }) })
      } else if (!opened.data.body)
        onEvent({ type: 'error', error: 'unavailable', status: opened.data.status })
      else await readEvents(opened.data.body, request.parse, onEvent, () => idle.refresh())
    } catch {
      onEvent(broken())
    } finally {
      clearTimeout(idle)
    }
  }

  /** The request can be cancelled from the first moment, also while the probe or the token is awaited. */
  function start(
    channel: 'company:chatEvent' | 'company:agenticEvent',
    givenId: string,
    run: (controller: AbortController, onEvent: OnEvent) => Promise<void>,
  ): boolean {
    const requestId = requestIdOf(givenId)
    if (!requestId) return false
    const controller = new AbortController()
    chats.set(requestId, controller)
    void run(controller, event => push(channel, { requestId, event })).finally(() => {
      // A later start with the same id may have replaced the entry. Deleting it unchecked would
      // leave the newer stream impossible to cancel.
      if (chats.get(requestId) === controller) chats.delete(requestId)
    })
    return true
  }

  return {
    agenticAvailable,
    chatStart: (requestId, messages, givenScope) => {
      const subject = normalizeChatScope(givenScope)
      // The scope { kind: 'person', id: 'p1' } adds person_id: 'p1' to the body; without a subject
      // nothing is added.
      const fields = subject ? { [`${subject.kind}_id`]: subject.id } : {}
      return start('company:chatEvent', requestId, (controller, onEvent) =>
        stream({ path: '/chat', parse: parseCompanySseLine, messages, fields }, controller, onEvent),
      )
    },
    agenticStart: (requestId, messages) =>
      start('company:agenticEvent', requestId, async (controller, onEvent) =>
        (await agenticAvailable())
          ? stream({ path: '/agentic', parse: parseAgenticSseLine, messages }, controller, onEvent)
          : onEvent({ type: 'error', error: 'unavailable' }),
      ),
    // Only aborts: the stream itself then pushes its end and leaves the map. An unknown id does
    // nothing.
    chatCancel: requestId => chats.get(requestIdOf(requestId))?.abort(),
  } satisfies CompanyOperations
}

/**
 * Returns after the first end or error event, which also cancels the rest of the body, or else
 * when the body closes. A failing read rejects, and `stream` turns that into the closing event.
 */
async function readEvents(
  body: NonNullable<Response['body']>,
  parse: StreamRequest['parse'],
  onEvent: OnEvent,
  onChunk: () => void,
): Promise<void> {
  let unfinished = ''
  // Only a delta counts as an answer, so a stream that ends without one closes with
  // 'llm_unavailable'.
  let isAnswered = false
  const ending = (): CompanyChatEvent =>
    isAnswered ? { type: 'end' } : { type: 'error', error: 'llm_unavailable' }
  const endsWith = (piece: string): boolean => {
    const { payloads, rest } = splitSseLines(unfinished + piece)
    // A line cut off by the chunk's end waits here for its remainder.
    unfinished = rest
    const events = payloads.map(parse).filter(event => event !== null)
    for (const event of events) {
      isAnswered ||= event.type === 'delta'
      onEvent(event.type === 'end' ? ending() : event)
    }
    return events.some(({ type }) => type === 'end' || type === 'error')
  }
  // One decoder for the whole body, since it holds back the first bytes of a character that is
  // split between chunks.
  const decoder = new TextDecoder()
  for await (const chunk of body) {
    onChunk()
    if (endsWith(decoder.decode(chunk, { stream: true }))) return
  }
  // The added newline completes a last line that came without one. If that line closes the stream
  // itself, no second closing event is sent.
  if (!endsWith('\n')) onEvent(ending())
}
