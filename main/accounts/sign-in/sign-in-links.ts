/** The links by which a browser comes back to the application, named by their host. */
type LinkKind = 'auth-callback' | 'auth-handoff' | 'open'

const KINDS: readonly string[] = ['auth-callback', 'auth-handoff', 'open'] satisfies LinkKind[]

/** Null for any other link of the scheme and for links of other schemes. */
export function linkKind(link: string, scheme: string): LinkKind | null {
  const url = URL.parse(link)
  return url?.protocol === `${scheme}:` && KINDS.includes(url.host) ? (url.host as LinkKind) : null
}
