import { unhurried } from '../../platform/unhurried.ts'
import { HttpError } from '../router.ts'

/**
 * Sends a request to a real provider. A refusal is thrown with the provider's status and text, which the router
 * passes on to the application; the key is taken out of that text.
 */
export async function providerRequest(
  url: string,
  credentials: { scheme: string; key: string | undefined },
  init: RequestInit,
): Promise<Response> {
  const { scheme, key } = credentials
  const headers = new Headers(init.headers)
  if (key) headers.set('Authorization', `${scheme} ${key}`)
  const reply = await fetch(url, { ...init, headers, ...unhurried }).catch(() => {
    throw new HttpError(502, { error: `${new URL(url).host} can't be reached.` })
  })
  if (reply.ok) return reply
  const text = await reply.text()
  throw new HttpError(reply.status, key ? text.replaceAll(key, '…') : text)
}

export function jsonPost(body: unknown, signal?: AbortSignal): RequestInit {
  return {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(body),
    signal,
  }
}
