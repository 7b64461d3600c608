import { setTimeout } from 'node:timers/promises'
import { json, type Route } from '../router.ts'
import { embed } from './embeddings.ts'
import { type ChatBody, modelRequest, readChatBody, usageFigures } from './model-request.ts'
import { replyForms } from './reply-forms.ts'
import { type ScriptedReply, scriptedReplies } from './scripted-replies.ts'

const PIECE_MS = 10

/**
 * The language model, for users with a key of their own ("/models/…") and through the product's relay
 * ("/api/llm/…"). With `control`, tests may order replies at "/control/model-replies".
 */
export function languageModelRoutes(control = false): Route[] {
  const scripted = scriptedReplies()

  async function chat(request: Request, headers: Record<string, string> = {}): Promise<Response> {
    const body = await readChatBody(request)
    if (!body) return json({ error: 'This is no chat request.' }, 400)
    const task = request.headers.get('X-Tavrine-Task') ?? ''
    const asked = modelRequest(task, body)
    const form = replyForms.find(each => each.asks(asked))!
    const script = scripted.take(form.name, task)
    if (script?.status) return refusal(script)
    return chatAnswer(body, script?.text ?? form.reply(asked), script?.pieceMs, {
      ...headers,
      ...script?.headers,
    })
  }

  async function embedding(
    request: Request,
    answer: (vectors: number[][], model: string | undefined, body: EmbeddingBody) => unknown,
  ): Promise<Response> {
    const body = (await request.json()) as EmbeddingBody
    const texts = body.inputs ?? body.input
    if (!Array.isArray(texts)) return json({ error: 'This is no embeddings request.' }, 400)
    const script = scripted.take('embedding')
    if (script?.status) return refusal(script)
    return json(answer(texts.map(embed), script?.model, body))
  }

  return [
    {
      method: 'POST',
      path: '/models/api/v1/chat/completions',
      answer: signedIn(request => chat(request)),
    },
    {
      method: 'POST',
      path: '/api/llm/chat',
      answer: signedIn(request => {
        const tier = request.headers.get('X-Tavrine-Tier')
        return chat(request, tier ? { 'X-Tavrine-Tier-Served': tier } : {})
      }),
    },
    {
      method: 'POST',
      path: '/models/api/v1/embeddings',
      answer: signedIn(request =>
        embedding(request, (vectors, model, body) => ({
          model: model ?? body.model,
          data: vectors.map((vector, index) => ({ index, embedding: vector })),
          usage: { prompt_tokens: vectors.length * 20, total_tokens: vectors.length * 20 },
        })),
      ),
    },
    {
      method: 'POST',
      path: '/api/llm/embed',
      answer: signedIn(request =>
        embedding(request, (vectors, model = 'tvr-embed-1') => ({
          model,
          dims: vectors[0]?.length ?? 0,
          vectors: vectors.map(vector => Buffer.from(Float32Array.from(vector).buffer).toString('base64')),
          usage: { prompt_tokens: vectors.length * 20, total_tokens: vectors.length * 20 },
        })),
      ),
    },
    ...(control ? scripted.routes : []),
  ]
}

interface EmbeddingBody {
  model?: string
  /** The relay's field; `input` is the gateway's. */
  inputs?: string[]
  input?: string[]
}

function signedIn(answer: Route['answer']): Route['answer'] {
  return (request, context) =>
    /^Bearer \S/.test(request.headers.get('Authorization') ?? '')
      ? answer(request, context)
      : json({ error: 'Sign in or bring a key.' }, 401)
}

function refusal({ status, headers, text }: ScriptedReply): Response {
  return new Response(text ?? '{"error":"refused"}', { status, headers })
}

function chatAnswer(
  { model, stream, messages }: ChatBody,
  text: string,
  pieceMs = PIECE_MS,
  headers: Record<string, string>,
): Response {
  const usage = usageFigures(messages, text)
  if (!stream) {
    return json({ model, choices: [{ message: { role: 'assistant', content: text } }], usage }, 200, headers)
  }
  async function* events() {
    yield ': the answer follows\n\n'
    for (const content of text.match(/\s*\S{1,12}|\s+$/g) ?? []) {
      await setTimeout(pieceMs)
      yield `data: ${JSON.stringify({ model, choices: [{ delta: { content } }] })}\n\n`
    }
    yield `data: ${JSON.stringify({ model, choices: [], usage })}\n\n`
    yield 'data: [DONE]\n\n'
  }
  return new Response(ReadableStream.from(events()).pipeThrough(new TextEncoderStream()), {
    headers: { 'Content-Type': 'text/event-stream', ...headers },
  })
}
