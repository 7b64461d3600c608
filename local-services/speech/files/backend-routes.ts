import type { Accounts } from '../../accounts/accounts.ts'
import type { Relay } from '../../relay/relay.ts'
import { HttpError, json, type Route } from '../../router.ts'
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
  const hear = async (request: Request, maxBytes = MAX_CHUNK_BYTES) => {
    const audio = await request.bytes()
    if (audio.length > maxBytes)
      throw new HttpError(413, JSON.stringify({ error: 'The chunk is too large.' }))
    return transcribeFile(audio, new URL(request.url).searchParams.get('language_hints')?.split(','))
  }
  const route = (path: string, answer: (request: Request) => Promise<unknown>): Route => ({
    method: 'POST',
    path,
    answer: async request => {
      accounts.requireAccount(request)
      return json(await answer(request))
    },
  })
  return [
    route('/api/diarize/soniox', async request => ({ tokens: await hear(request) })),
    route('/api/transcribe', async request => ({
      utterances: linesOf(await hear(request, Number.POSITIVE_INFINITY)),
    })),
    route('/api/ultra-diarize', async request => {
      const utterances = linesOf(await hear(request)).map(({ speaker, transcript, ...line }) => ({
        ...line,
        text: transcript,
        lane: String(speaker + 1),
      }))
      return { engines: [{ id: 'stt-1', utterances }] }
    }),
    route('/api/ultra-diarize/attribute', async request => ({
      result: await attributionPass(await request.json().catch(() => null), relay.model),
    })),
  ]
}
