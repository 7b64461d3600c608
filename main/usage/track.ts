export interface TrackOptions {
  properties?: Record<string, unknown>
  /** With a marker, the metric is counted once for the account. */
  once?: string
  value?: number
  valueCurrency?: string
}

/** Counts a use of the application. Returns at once and never fails. */
export type Track = (metric: string, options?: TrackOptions) => void

export async function isAccepted(response: Response): Promise<boolean> {
  await response.body?.cancel().catch(() => {})
  return response.ok
}
