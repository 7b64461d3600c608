/** Counts a use of the application. Returns at once and never fails. */
export type Track = (
  metric: string,
  options?: { properties?: Record<string, unknown>; once?: 'account' | 'device' },
) => void
