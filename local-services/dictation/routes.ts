/*
 * Serves dictation to signed-in accounts: a temporary speech key, the clean-up of dictated text,
 * spoken edits of a selection, and the transcription of a whole recording. Clean-up sends the body
 * to the relay's model, strips the wrapping with `writtenText` and, for dictation, falls back to
 * the given text if `isTidied` finds too few of its words.
 */
import { isRecord } from '../../common/values.ts'
import type { Accounts } from '../accounts/accounts.ts'
import { needsModel } from '../language-model/stand-in-notice.ts'
import type { Relay } from '../relay/relay.ts'
import { json, type Route, signedInRoutes } from '../router.ts'
import type { FileTranscriber } from '../speech/files/transcribe-file.ts'
import { textOf } from '../speech/recognition.ts'
import { issueSpeechKey } from '../speech/speech-keys.ts'
import { CLEAN_PROMPT, COMMAND_PROMPT } from './prompts.ts'
import { isTidied, writtenText } from './written-text.ts'

/** No longer than the provider's temporary keys last. */
const KEY_LIFETIME_MS = 290_000

/** The backend's dictation routes. Without a model the application's own clean-up stands, and voice commands fail. */
export function dictationRoutes(accounts: Accounts, relay: Relay, transcribeFile: FileTranscriber): Route[] {
  return signedInRoutes(accounts, {
    'GET /api/dictate/status': () => json({}),
    'POST /api/dictate/token': async (_, { account }) =>
      json({
        key: await issueSpeechKey(accounts, relay, account),
        expiresAt: new Date(Date.now() + KEY_LIFETIME_MS),
      }),
    'POST /api/dictate/clean': async (request, { signal }) => {
      const body = await request.json()
      if (!isRecord(body)) return json({ error: 'invalid_request' }, 400)
      const isCommand = body.mode === 'command'
      // A command has no result without a model, so it fails, while dictated text can go back as
      // it came, marked as a fallback.
      if (!relay.model && isCommand) throw needsModel()
      if (!relay.model) return json({ text: body.text, fallback: true, reason: 'nomodel' })
      const prompt = isCommand ? COMMAND_PROMPT : CLEAN_PROMPT
      const reply = await relay.model.complete(prompt, JSON.stringify(body), signal)
      const given = String(isCommand ? body.selection : body.text)
      const text = writtenText(reply, given)
      // For "um what is the capital of france" a reply of "Paris." keeps none of the spoken words,
      // so the question itself is returned with the reason `rewritten`.
      return json(
        isCommand || isTidied(text, given) ? { text } : { text: given, fallback: true, reason: 'rewritten' },
      )
    },
    'POST /api/dictate/transcribe': async (request, { url }) => {
      // `lang=ja,en` becomes two hints; without the parameter there are none.
      const hints = url.searchParams.get('lang')?.split(',')
      const tokens = await transcribeFile(await request.bytes(), hints)
      // Tokens without a language are dropped, and each language is listed once, in order of
      // appearance.
      const languages = new Set(tokens.flatMap(({ language }) => language || []))
      return json({ text: textOf(tokens), languages: [...languages] })
    },
    // nobody is billed here
    'POST /api/dictate/usage': () => json({}),
  })
}
