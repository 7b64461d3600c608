const HEADING = '## Tavrine Meetings'

/** Only ever adds one line, the newest first: the rest of the note is the user's. */
export function addPersonMeetingLink(
  existing: string | null,
  name: string,
  link: string,
  meta: string,
): string {
  const entry = `- ${link} — ${meta}`
  if (existing === null) return `# ${name}\n\n${HEADING}\n\n${entry}\n`
  if (existing.includes(link)) return existing
  const lines = existing.split('\n')
  const heading = lines.findIndex(line => line.trim() === HEADING)
  if (heading < 0) return `${existing}${existing.endsWith('\n') ? '' : '\n'}\n${HEADING}\n\n${entry}\n`
  return lines.toSpliced(heading + (lines[heading + 1]?.trim() === '' ? 2 : 1), 0, entry).join('\n')
}
