/*
 * Runs recordings from signed-in users through the transcriber and shapes the tokens for each
 * route: raw, as utterances, or as the lines of a single engine. The attribution route takes JSON
 * instead of sound and passes it to `attributionPass`.
 */
import type { Accounts } from '../../accounts/accounts.ts'
import type { Relay } from '../../relay/relay.ts'
import { HttpError, json, type Route, signedInRoutes } from '../../router.ts'
import { attributionPass } from './attribution.ts'
import { linesOf } from './lines.ts'
import type { FileTranscriber } from './transcribe-file.ts'

const MAX_CHUNK_BYTES = 4 * 2 ** 20

/** The backend's routes for whole recordings. The multi-pass run has only one engine here. */
export function transcriptionRoutes(
  accounts: Accounts,
  transcribeFile: FileTranscriber,
  relay: Pick<Relay, 'model'>,
): Route[] {
  // `language_hints=en,ja` becomes `['en', 'ja']`, and without the parameter the hints are
  // undefined. The limit of 4 MiB holds unless a route passes its own.
  const hear = async (request: Request, maxBytes = MAX_CHUNK_BYTES) => {
    const audio = await request.bytes()
    if (audio.length > maxBytes) throw new HttpError(413, { error: 'The chunk is too large.' })
    return transcribeFile(audio, new URL(request.url).searchParams.get('language_hints')?.split(','))
  }
  return signedInRoutes(accounts, {
    'POST /api/diarize/soniox': async request => json({ tokens: await hear(request) }),
    'POST /api/transcribe': async request =>
      json({ utterances: linesOf(await hear(request, Number.POSITIVE_INFINITY)) }),
    'POST /api/ultra-diarize': async request => {
      // Lanes are text and count from 1, so speaker 0 becomes lane `1`.
      const utterances = linesOf(await hear(request)).map(({ speaker, transcript, ...line }) => ({
        ...line,
        text: transcript,
        lane: String(speaker + 1),
      }))
      return json({ engines: [{ id: 'stt-1', utterances }] })
    },
    'POST /api/ultra-diarize/attribute': async request =>
      json({ result: await attributionPass(await request.json().catch(() => null), relay.model) }),
  })
}
