import { atCurrentPort } from '../../../common/local-service-hosts.ts'
import { isRecord, parseJson } from '../../../common/values.ts'
import { timeoutSignal } from '../../basics/timeout-signal.ts'
import type { ServiceHosts } from '../../settings/service-hosts.ts'
import { mainText } from '../../texts/main-text.ts'
import { PartBody } from './part-body.ts'

const PART_BYTES = 8 * 1024 * 1024
const PIECE_BYTES = 1024 * 1024
const PARTS_IN_FLIGHT = 2
const GRANT_TIMEOUT_MS = 30_000
const PART_TIMEOUT_MS = 600_000
/** A download is given up when nothing arrives for this long. */
const STALL_TIMEOUT_MS = 60_000

type ByteSource = AsyncIterable<Uint8Array> | Iterable<Uint8Array>

interface BlobUpload {
  /** The backend's route that grants it, such as "/api/share/upload". */
  tokenRoute: string
  accessToken: string
  pathname: string
  contentType?: string
  /** The upload takes the chunks over: they aren't copied, and may be emptied once they are sent. */
  body: ByteSource
  signal?: AbortSignal
}

/** Streams objects to and from the blob store; only a few parts of one are in memory at a time. */
export class BlobClient {
  readonly #hosts: Pick<ServiceHosts, 'webBase' | 'blobStore' | 'blobApi'>

  constructor(hosts: Pick<ServiceHosts, 'webBase' | 'blobStore' | 'blobApi'>) {
    this.#hosts = hosts
  }

  /** Only these are ever fetched: an address in a row or a share is outside input. */
  isAppBlobUrl(url: unknown): url is string {
    return typeof url === 'string' && this.#ownAddress(url) !== null
  }

  #ownAddress(url: string): URL | null {
    const { blobStore } = this.#hosts
    const address = URL.parse(atCurrentPort(url, blobStore))
    return address?.origin === new URL(blobStore).origin ? address : null
  }

  /** Returns the object's public URL. */
  async upload(upload: BlobUpload): Promise<string> {
    const { pathname, body, signal, contentType = 'application/octet-stream' } = upload
    const token = await this.#clientToken(upload)
    // the store's client takes these from the environment only
    process.env.VERCEL_BLOB_API_URL = this.#hosts.blobApi
    process.env.VERCEL_BLOB_RETRIES ??= '2'
    const store = await import('@vercel/blob/client')
    const options = () => ({
      access: 'public' as const,
      token,
      contentType,
      abortSignal: timeoutSignal(PART_TIMEOUT_MS, signal),
    })
    // its one-call upload reads 128 MB ahead, so the parts are cut here
    const started = await store.createMultipartUpload(pathname, options())
    const parts: Array<ReturnType<typeof store.uploadPart>> = []
    for await (const bytes of inParts(body)) {
      const part = store.uploadPart(pathname, bytes, {
        ...options(),
        ...started,
        partNumber: parts.length + 1,
      })
      // its failure is met when it is awaited
      part.then(() => bytes.free()).catch(() => {})
      parts.push(part)
      await parts.at(-PARTS_IN_FLIGHT)
    }
    const done = await store.completeMultipartUpload(pathname, await Promise.all(parts), {
      ...options(),
      ...started,
    })
    return done.url
  }

  async *download(url: string, signal?: AbortSignal): AsyncGenerator<Uint8Array> {
    const address = this.#ownAddress(url)
    if (!address) throw new Error('not an app storage URL')
    const stalled = new AbortController()
    const timer = setTimeout(() => stalled.abort(new Error('the download stalled')), STALL_TIMEOUT_MS)
    try {
      const signals = signal ? [signal, stalled.signal] : [stalled.signal]
      const response = await fetch(address, { redirect: 'error', signal: AbortSignal.any(signals) })
      if (!response.ok) throw new Error(`download failed (${response.status})`)
      for await (const chunk of response.body ?? []) {
        timer.refresh()
        yield chunk
      }
    } finally {
      clearTimeout(timer)
      stalled.abort()
    }
  }

  /** The object's size, for the price of one byte; null when it can't be learnt. */
  async cloudObjectBytes(url: string): Promise<number | null> {
    const address = this.#ownAddress(url)
    if (!address) return null
    try {
      const headers = { Range: 'bytes=0-0', 'Cache-Control': 'no-cache' }
      const response = await fetch(address, {
        headers,
        redirect: 'error',
        signal: timeoutSignal(GRANT_TIMEOUT_MS),
      })
      await response.body?.cancel()
      return response.status === 206 ? contentRangeTotal(response.headers.get('content-range')) : null
    } catch {
      return null
    }
  }

  async #clientToken({ tokenRoute, accessToken, pathname, signal }: BlobUpload): Promise<string> {
    const payload = { pathname, clientPayload: JSON.stringify({ jwt: accessToken }), multipart: true }
    const response = await fetch(this.#hosts.webBase + tokenRoute, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ type: 'blob.generate-client-token', payload }),
      signal: timeoutSignal(GRANT_TIMEOUT_MS, signal),
    })
    const answer = parseJson(await response.text())
    if (response.ok && isRecord(answer) && typeof answer.clientToken === 'string') return answer.clientToken
    throw new Error(
      response.status === 401 ? mainText('errors.signInEnded') : `Upload refused (${response.status})`,
    )
  }
}

function contentRangeTotal(header: string | null): number | null {
  const total = Number(/^bytes\s+\d+-\d+\/(\d+)$/i.exec(header?.trim() ?? '')?.[1])
  return Number.isSafeInteger(total) && total > 0 ? total : null
}

async function* inParts(source: ByteSource): AsyncGenerator<PartBody> {
  let pieces: Uint8Array[] = []
  let size = 0
  let isEmpty = true
  for await (const chunk of source) {
    for (let at = 0; at < chunk.length; ) {
      const piece = chunk.subarray(at, at + Math.min(PIECE_BYTES, PART_BYTES - size))
      pieces.push(piece)
      at += piece.length
      size += piece.length
      isEmpty = false
      if (size === PART_BYTES) {
        yield new PartBody(pieces)
        pieces = []
        size = 0
      }
    }
  }
  if (isEmpty) throw new Error('empty file')
  if (size > 0) yield new PartBody(pieces)
}
