const SHARED_MEETING = /\/m\/([\da-f]{8}-[\da-f]{4}-[\da-f]{4}-[\da-f]{4}-[\da-f]{12})/i

/** The shared meeting that a text links to. */
export function parseShareLink(text: string): { id: string; url: string } | null {
  const url = text.trim()
  const id = SHARED_MEETING.exec(url)?.[1]
  return id ? { id: id.toLowerCase(), url } : null
}
