export type ReleaseNotes = string | Array<{ note?: string } | null> | null

function releaseNotesText(notes: unknown): string {
  if (typeof notes === 'string') return notes
  return Array.isArray(notes) ? notes.map(entry => entry?.note ?? '').join('\n') : ''
}

export function isRequiredUpdate(info: { releaseNotes?: unknown } | null): boolean {
  return releaseNotesText(info?.releaseNotes).toLowerCase().includes('[required]')
}

/** Failures that pass by themselves, and that the user can do nothing about. */
export function isNetworkErrorMessage(message: string): boolean {
  return /ERR_NAME_NOT_RESOLVED|ERR_INTERNET_DISCONNECTED|ERR_CONNECTION|ERR_NETWORK|ENOTFOUND|EAI_AGAIN|ECONNREFUSED|ECONNRESET|ETIMEDOUT|ENETUNREACH|EHOSTUNREACH|getaddrinfo|net::|socket hang up|network error/i.test(
    message,
  )
}

/** Negative when `a` is the older one. A missing part counts as 0. */
export function compareVersions(a: string, b: string): number {
  const [left = [], right = []] = [a, b].map(version =>
    version.split('.').map(part => Number.parseInt(part, 10) || 0),
  )
  for (let i = 0; i < Math.max(left.length, right.length); i++) {
    const difference = (left[i] ?? 0) - (right[i] ?? 0)
    if (difference) return difference
  }
  return 0
}
