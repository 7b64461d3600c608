import { jsonPost, providerRequest } from './provider-request.ts'

const TEMPORARY_KEY_SEC = 300

export class SpeechRelay {
  readonly #api: string
  readonly #key: string

  constructor(api: string, key: string) {
    this.#api = api
    this.#key = key
  }

  /** Any route of the provider's HTTP API, such as "/v1/files". */
  request(path: string, init: RequestInit = {}): Promise<Response> {
    return providerRequest(this.#api + path, { scheme: 'Bearer', key: this.#key }, init)
  }

  /** Opens live connections for a few minutes; the real key never reaches the application. */
  async temporaryKey(): Promise<string> {
    const body = { usage_type: 'transcribe_websocket', expires_in_seconds: TEMPORARY_KEY_SEC }
    const reply = await this.request('/v1/auth/temporary-api-key', jsonPost(body))
    return ((await reply.json()) as { api_key: string }).api_key
  }
}

export class BackupSpeechRelay {
  readonly #api: string
  readonly #key: string

  constructor(api: string, key: string) {
    this.#api = api
    this.#key = key
  }

  async grant(): Promise<{ token: string; url: string; scheme: string }> {
    const request = jsonPost({ ttl_seconds: TEMPORARY_KEY_SEC })
    const reply = await providerRequest(
      `${this.#api}/v1/auth/grant`,
      { scheme: 'Token', key: this.#key },
      request,
    )
    const { access_token } = (await reply.json()) as { access_token: string }
    return { token: access_token, url: `${this.#api.replace(/^http/, 'ws')}/v1/listen`, scheme: 'Bearer' }
  }
}
