export interface TrackOptions {
  properties?: Record<string, unknown>
  /** With a marker, the metric is counted once for the account. */
  once?: string
  value?: number
  valueCurrency?: string
}

/** Counts a use of the application. Returns at once and never fails. */
export type Track = (metric: string, options?: TrackOptions) => void

/** Resolves true when the backend accepted the report; never rejects. */
export type PostReport = (
  path: string,
  body: object,
  timeoutMs: number,
  headers?: Record<string, string>,
) => Promise<boolean>

export function reportPoster(webBase: string): PostReport {
  return (path, body, timeoutMs, headers) =>
    fetch(webBase + path, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', ...headers },
      body: JSON.stringify(body),
      signal: AbortSignal.timeout(timeoutMs),
    }).then(isAccepted, () => false)
}

export async function isAccepted(response: Response): Promise<boolean> {
  await response.body?.cancel().catch(() => {})
  return response.ok
}
