import { jsonPost, providerRequest } from './provider-request.ts'

const TEMPORARY_KEY_SEC = 300

export interface SpeechServer {
  api: string
  key: string
}

export class SpeechRelay {
  readonly #server: SpeechServer

  constructor(server: SpeechServer) {
    this.#server = server
  }

  /** Any route of the provider's HTTP API, such as "/v1/files". */
  request(path: string, init: RequestInit = {}): Promise<Response> {
    const { api, key } = this.#server
    return providerRequest(api + path, { scheme: 'Bearer', key }, init)
  }

  /** Opens live connections for a few minutes; the real key never reaches the application. */
  async temporaryKey(): Promise<string> {
    const body = { usage_type: 'transcribe_websocket', expires_in_seconds: TEMPORARY_KEY_SEC }
    const reply = await this.request('/v1/auth/temporary-api-key', jsonPost(body))
    return ((await reply.json()) as { api_key: string }).api_key
  }
}

/** Likewise for the backup service. */
export async function grantBackupSpeech({ api, key }: SpeechServer) {
  const request = jsonPost({ ttl_seconds: TEMPORARY_KEY_SEC })
  const reply = await providerRequest(`${api}/v1/auth/grant`, { scheme: 'Token', key }, request)
  const { access_token } = (await reply.json()) as { access_token: string }
  return { token: access_token, url: `${api.replace(/^http/, 'ws')}/v1/listen`, scheme: 'Bearer' }
}
