/*
 * Answers chat and embedding requests under two sets of addresses, the backend's own and those of
 * a gateway. The backend routes ask the relay's model if there is one. Otherwise a chat request is
 * matched to a reply form, a scripted reply for it is used up if one waits, and the form's rules
 * write what the script leaves open. The result goes out as one JSON object or as an event stream.
 * Both sets share one queue of scripted replies.
 */
import { randomUUID } from 'node:crypto'
import { setTimeout } from 'node:timers/promises'
import type { Relay } from '../relay/relay.ts'
import { HttpError, json, type Route, routesOf, signedInRoutes } from '../router.ts'
import { EMBEDDING_MODEL, embed } from './embeddings.ts'
import { type ChatBody, modelRequest, readChatBody, usageFigures } from './model-request.ts'
import { replyForms } from './reply-forms.ts'
import { type ScriptedReply, scriptedReplies } from './scripted-replies.ts'
import { needsModel, withStandInNotice } from './stand-in-notice.ts'

const PIECE_MS = 10

/**
 * The backend's language model routes ("/api/llm/…"): passed on to `relay`, else answered by rules. With `control`,
 * "/models/…" plays the gateway of an own key, and tests may order replies at "/control/model-replies".
 */
export function languageModelRoutes(
  control: boolean | undefined,
  relay: Pick<Relay, 'model'>,
  accounts: { accountOf: (request: Request) => unknown },
): Route[] {
  const scripted = scriptedReplies()

  async function chat(request: Request, headers: Record<string, string> = {}): Promise<Response> {
    const body = await readChatBody(request)
    if (!body) return json({ error: 'This is no chat request.' }, 400)
    const asked = modelRequest(body)
    // There is always a match, because the last form in the list accepts everything.
    const form = replyForms.find(each => each.asks(asked))!
    // Taking removes the script from the queue, so it serves one request. It may be ordered by the
    // form's name or by the task in the header.
    const script = scripted.take(form.name, request.headers.get('X-Tavrine-Task') ?? '')
    // The wait comes before the status check, so a refusal can be held back as well.
    if (script?.held) await scripted.released()
    if (script?.status) return refusal(script)
    if (form.needsModel && !control) throw needsModel()
    // A function, so that the rules run only if the script brings no text. A scripted text gets no
    // notice.
    const reply = () => (form.isProse?.(asked) ? withStandInNotice(form.reply(asked)) : form.reply(asked))
    return chatAnswer(body, script?.text ?? reply(), script ?? {}, { ...headers, ...script?.headers })
  }

  function embedByRules(input: unknown) {
    const script = scripted.take('embedding')
    if (script?.status) throw new HttpError(script.status, script.text ?? '{"error":"refused"}')
    const vectors = textsOf(input).map(embed)
    const usage = { prompt_tokens: vectors.length * 20, total_tokens: vectors.length * 20 }
    return { model: script?.model, vectors, usage }
  }

  const backend = signedInRoutes(accounts, {
    'POST /api/llm/chat': async (request, { signal }) => {
      const tier = request.headers.get('X-Tavrine-Tier')
      const headers: Record<string, string> = tier ? { 'X-Tavrine-Tier-Served': tier } : {}
      // Looked up for each request and not once at the start, since main.ts changes the relay
      // object in place when keys arrive.
      if (!relay.model) return chat(request, headers)
      const reply = await relay.model.chat((await request.json()) as ChatBody, tier ?? '', signal)
      const type = reply.headers.get('Content-Type') ?? 'application/json'
      // The body is handed on unread, so a streamed answer reaches the client piece by piece.
      return new Response(reply.body, { headers: { ...headers, 'Content-Type': type } })
    },
    'POST /api/llm/embed': async request => {
      const { inputs } = (await request.json()) as { inputs?: unknown }
      const {
        model = EMBEDDING_MODEL,
        vectors,
        usage,
      } = relay.model ? await relay.model.embed(textsOf(inputs)) : embedByRules(inputs)
      // An empty list of inputs gives no vectors, and `dims` is then 0.
      return json({ model, dims: vectors[0]?.length ?? 0, vectors: vectors.map(asBase64), usage })
    },
  })
  const gateway = routesOf({
    'POST /models/api/v1/chat/completions': withAnyKey(request => chat(request)),
    'POST /models/api/v1/embeddings': withAnyKey(async request => {
      const body = (await request.json()) as { model?: string; input?: unknown; encoding_format?: string }
      if ('dimensions' in body) return json({ error: 'The dimensions are fixed.' }, 400)
      // The model's name comes from the script if it has one, else the request's own name is
      // returned.
      const { model = body.model, vectors, usage } = embedByRules(body.input)
      const data = vectors.map((vector, index) => ({
        object: 'embedding',
        index,
        embedding: body.encoding_format === 'base64' ? asBase64(vector) : vector,
      }))
      return json({ object: 'list', model, data, usage })
    }),
  })
  // Without `control` no address exists for ordering replies, so the queue stays empty and the
  // rules or the relay answer.
  return control ? [...backend, ...gateway, ...scripted.routes] : backend
}

function textsOf(input: unknown): string[] {
  // One text and a list of texts both become a list: "a" gives ["a"]. A missing input becomes
  // [undefined] and is refused with 400.
  const texts = [input].flat()
  if (texts.every(text => typeof text === 'string')) return texts
  throw new HttpError(400, { error: 'Only texts can be embedded.' })
}

/**
 * Each number takes four bytes as a 32-bit float, so 3 numbers make 12 bytes and 16 base64
 * characters. Readers must decode the same width.
 */
function asBase64(vector: number[]): string {
  return Buffer.from(Float32Array.from(vector).buffer).toString('base64')
}

function withAnyKey(answer: Route['answer']): Route['answer'] {
  return (request, context) =>
    /^Bearer \S/.test(request.headers.get('Authorization') ?? '')
      ? answer(request, context)
      : json({ error: 'The key is missing.' }, 401)
}

function refusal({ status, headers, text }: ScriptedReply): Response {
  return new Response(text ?? '{"error":"refused"}', { status, headers })
}

function chatAnswer(
  { model, stream, messages }: ChatBody,
  text: string,
  { pieceMs = PIECE_MS, finish = 'stop', error }: Partial<ScriptedReply>,
  headers: Record<string, string>,
): Response {
  const usage = usageFigures(messages, text)
  // Made once per answer, so that all chunks of a stream carry the same id and time.
  const about = { id: `chatcmpl-${randomUUID()}`, created: Math.floor(Date.now() / 1000), model }
  if (!stream) {
    // The failure stands in the body under status 200, so a client must look there and not at the
    // status.
    if (error) return json({ error }, 200, headers)
    const choices = [{ index: 0, message: { role: 'assistant', content: text }, finish_reason: finish }]
    return json({ ...about, object: 'chat.completion', choices, usage }, 200, headers)
  }
  const chunk = (fields: object) =>
    `data: ${JSON.stringify({ ...about, object: 'chat.completion.chunk', ...fields })}\n\n`
  async function* events() {
    // A line that starts with a colon is a comment in an event stream. It sends something before
    // the first pause, and clients skip it.
    yield ': the answer follows\n\n'
    // Pieces hold up to 12 visible characters with the white space before them:
    // "internationalization works" gives "internationa", "lization" and " works". The second
    // alternative keeps white space at the end, so the pieces joined are exactly the text.
    for (const content of text.match(/\s*\S{1,12}|\s+$/g) ?? []) {
      await setTimeout(pieceMs)
      yield chunk({ choices: [{ index: 0, delta: { role: 'assistant', content }, finish_reason: null }] })
    }
    if (error) {
      yield chunk({ error, choices: [{ index: 0, delta: { content: '' }, finish_reason: 'error' }] })
      // After an error neither usage nor [DONE] follows.
      return
    }
    yield chunk({ choices: [{ index: 0, delta: { role: 'assistant' }, finish_reason: finish }] })
    // Usage has a chunk of its own without choices, after the one with the finish reason, so
    // readers must not expect `choices[0]` in every chunk.
    yield chunk({ choices: [], usage })
    yield 'data: [DONE]\n\n'
  }
  return new Response(ReadableStream.from(events()).pipeThrough(new TextEncoderStream()), {
    headers: { 'Content-Type': 'text/event-stream', ...headers },
  })
}
