/**
 * Reduces an error text to a fixed code through the first rule whose patterns all match, so the
 * order matters: "handoff expired" fits the first two rules and must reach the narrower one first.
 */
const RULES: Array<[code: string, ...patterns: RegExp[]]> = [
  ['handoff_expired', /handoff/, /expired/],
  ['handoff_failed', /handoff/],
  ['cancelled', /cancel|access_denied/],
  ['invalid_credentials', /invalid login|invalid[ _]credentials/],
  ['email_taken', /already registered|already exists|user_already_exists/],
  ['rate_limited', /rate/, /limit/],
  ['weak_password', /password/, /short|weak|at least/],
  ['invalid_email', /email/, /valid/],
  ['network', /fetch|network|timeout|timed out|enotfound|econn/],
  ['not_configured', /not configured/],
]

/** The code that is reported in place of a sign-in error's text. */
export function classifyAuthError(text: string | null | undefined): string {
  if (!text) return 'unknown'
  // The patterns are written in lower case.
  const lower = text.toLowerCase()
  return RULES.find(([, ...patterns]) => patterns.every(pattern => pattern.test(lower)))?.[0] ?? 'other'
}
