import { isRecord } from '../../common/values.ts'
import type { Accounts } from '../accounts/accounts.ts'
import { needsModel } from '../language-model/stand-in-notice.ts'
import type { Relay } from '../relay/relay.ts'
import { json, type Route } from '../router.ts'
import type { FileTranscriber } from '../speech/files/transcribe-file.ts'
import { issueSpeechKey } from '../speech/speech-keys.ts'
import { CLEAN_PROMPT, COMMAND_PROMPT } from './prompts.ts'
import { isTidied, writtenText } from './written-text.ts'

/** No longer than the provider's temporary keys last. */
const KEY_LIFETIME_MS = 290_000

/** The backend's dictation routes. Without a model the application's own clean-up stands, and voice commands fail. */
export function dictationRoutes(accounts: Accounts, relay: Relay, transcribeFile: FileTranscriber): Route[] {
  const route = (method: Route['method'], name: string, answer: Route['answer']): Route => ({
    method,
    path: `/api/dictate/${name}`,
    answer: (request, context) => {
      accounts.requireAccount(request)
      return answer(request, context)
    },
  })
  return [
    route('GET', 'status', () => json({})),
    route('POST', 'token', async request =>
      json({
        key: await issueSpeechKey(accounts, relay, request),
        expiresAt: new Date(Date.now() + KEY_LIFETIME_MS),
      }),
    ),
    route('POST', 'clean', async request => {
      const body = await request.json()
      if (!isRecord(body)) return json({ error: 'invalid_request' }, 400)
      const isCommand = body.mode === 'command'
      if (!relay.model && isCommand) throw needsModel()
      if (!relay.model) return json({ text: body.text, fallback: true, reason: 'nomodel' })
      const reply = await relay.model.complete(
        isCommand ? COMMAND_PROMPT : CLEAN_PROMPT,
        JSON.stringify(body),
      )
      const given = String(isCommand ? body.selection : body.text)
      const text = writtenText(reply, given)
      return json(
        isCommand || isTidied(text, given) ? { text } : { text: given, fallback: true, reason: 'rewritten' },
      )
    }),
    route('POST', 'transcribe', async (request, { url }) => {
      const hints = url.searchParams.get('lang')?.split(',')
      const tokens = await transcribeFile(await request.bytes(), hints)
      return json({
        text: tokens
          .map(token => token.text)
          .join('')
          .trim(),
      })
    }),
    // nobody is billed here
    route('POST', 'usage', () => json({})),
  ]
}
